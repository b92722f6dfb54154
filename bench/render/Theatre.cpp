#include <algorithm>

#include "bench/Ratio.h"
#include "client/facade/Assembly.h"
#include "client/venue/Assembly.h"
#include "client/venue/pool/SeatsPool.h"
#include "client/venue/quads/RenderQuadsManager.h"
#include "engine/assets/Content.h"
#include "engine/base/JsonData.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"
#include "engine/render/Drawing.h"
#include "engine/render/animation/Animator.h"
#include "engine/render/gpu/Functions.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"

// The lakeside theatre with every seat taken, seen from the best one.

namespace {

using namespace engine;

class House {
public:
    House() {
        Settings& settings = Settings::Get();
        settings.headless = true;
        settings.width = 1280;
        settings.height = 720;
        app.clock.SetManual();
        assets::Start(app);
        physics::Start(app);
        animation::Start(app);
        render::Start(app);
        Telvo::VR::Vask::RegisterFacadeTypes();
        RegisterVenueTypes();
        render::DrawEveryFrame(true);
        const auto load = LoadScene("Theatre", SceneMode::Single);
        load->Wait();
        app.StepUntil([&] { return load->Done(); });
        app.Step(Frame);
        SitDown();
        const auto stands = RenderQuadsManager::instance();
        app.StepUntil([&] { return stands->ifInited; });
        const std::vector<int32_t> heads(static_cast<size_t>(stands->regionproc.length), 1000);
        stands->regionproc.receiveHeatmap(heads, std::vector<int32_t>(heads.size()));
        // Pictures arrive, shaders are compiled, and everything is uploaded.
        for (int i = 0; i < 60; ++i) app.Step(Frame);
        m_driver = std::exchange(gl, GlFunctions::Nothing());
    }
    ~House() {
        gl = m_driver;
        render::Stop();
    }
    /// Milliseconds of the main thread's own work.
    double Step() {
        return bench::SecondsFor([this] { app.Step(Frame); }) * 1000;
    }

private:
    static constexpr double Frame = 1.0 / 60;

    void SitDown() {
        const auto places = JsonData::Parse(files::Read(folders::Content() + "/scenes/theatre.places.json"));
        SceneObject* user = SceneObject::Create("User");
        const auto camera = SceneObject::Create("Eyes", user)->AddComponent<Camera>();
        camera->Owner().SetTag("MainCamera");
        camera->Transform().SetLocalPosition({0, 1.2f, 0});
        camera->fieldOfView = 68;
        const auto seats = Scenes::Get().FindFirst<SeatsPool>();
        seats->PlayerLogin(places.At("seats").At(size_t{0}).At("number").AsInt(), user);
        user->Transform().SetEuler({});
        if (const auto view = Scenes::Get().Find("Camera")) view->SetParent(&camera->Owner(), false);
    }

    Application app;
    GlFunctions m_driver;
};

const bench::Benchmark theatre("theatre", [] {
    constexpr double HalfFrame = 1000.0 / 60 / 2;
    House house;
    // Four seconds, in which every spectator moves on.
    std::vector<double> frames(240);
    for (double& frame : frames) frame = house.Step();
    bench::Report("theatre-longest-half-frames", std::ranges::max(frames) / HalfFrame, 1);
    bench::Report("theatre-allocations", bench::AllocationsIn([&] { house.Step(); }), 0);
});

}  // namespace
