#include <algorithm>
#include <limits>

#include "bench/Benchmark.h"
#include "bench/render/DrawCounter.h"
#include "bench/render/SceneBenchmark.h"
#include "client/core/ObjectRecords.h"
#include "client/effects/Assembly.h"
#include "client/facade/Assembly.h"
#include "client/venue/Assembly.h"
#include "client/venue/particles/RenderParticlesManager.h"
#include "client/venue/quads/RenderQuadsManager.h"
#include "engine/base/JsonData.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/render/Camera.h"
#include "engine/render/gpu/Functions.h"
#include "engine/scene/FieldValues.h"
#include "session/guests/Seating.h"
#include "tests/content/TheatrePackage.h"

// Measures frames of the lakeside theatre with every seat taken, seen from the best seat.

namespace {

using namespace engine;

/// The theatre, with the user in the best seat and a full audience.
class House : bench::SceneBenchmark {
public:
    House() {
        Telvo::VR::Vask::RegisterFacadeTypes();
        RegisterEffectTypes();
        RegisterVenueTypes();
        Arrive();
        render::DrawEveryFrame(true);
        // Let the first frames compile shaders and upload everything.
        for (int i = 0; i < 5; ++i) TimeFrame();
        // From now on, measure only the client's own work, not the driver's.
        m_driver = std::exchange(gl, GlFunctions::NoOps());
        gl.CheckFramebufferStatus = [](GLenum) -> GLenum { return GL_FRAMEBUFFER_COMPLETE; };
    }
    ~House() { gl = m_driver; }
    /// Runs a frame, and returns the main thread's CPU time in milliseconds.
    double TimeFrame() {
        return bench::SecondsFor([this] { app.RunFrame(Frame); }) * 1000;
    }
    /// Runs frames for `seconds`, and returns the time of the longest one in milliseconds.
    double LongestFrame(double seconds) {
        double longest = 0;
        for (double time = 0; time < seconds; time += Frame) longest = std::max(longest, TimeFrame());
        return longest;
    }
    /// Opens the theatre and waits until the whole audience is there. Returns the time of the longest frame
    /// after the scene has opened, in milliseconds.
    double Arrive() {
        m_package.Open(app);
        // The scene's own camera is only for viewing the scene without a user.
        Scenes::Get().Find("Camera")->GetComponent<Camera>()->SetEnabled(false);
        double longest = TimeFrame();
        SitDown();
        FillAllSeats();
        for (int i = 0; i < 1000 && !Hotfix::IsAudienceComplete(); ++i)
            longest = std::max(longest, TimeFrame());
        return longest;
    }
    /// Ends a song, so that the whole audience claps. Returns the time of the longest frame until the
    /// applause is over, in milliseconds.
    double Applaud() {
        constexpr double ApplauseSeconds = 10, WaveSeconds = 6;
        constexpr uint64_t SongEnds = 32'000;  // milliseconds after the start of the show
        // Start another show, and set the time to the end of its song.
        m_showStart += SongEnds;
        SetVariable("npc.show.began", ToText(m_showStart), m_showStart + SongEnds);
        const double longest = LongestFrame(ApplauseSeconds);
        // The wave around the stands goes on after the applause. Wait for its end, too.
        LongestFrame(WaveSeconds);
        return longest;
    }

private:
    static constexpr double Frame = 1.0 / 60;

    /// Lets the user sit down in the first seat of the list, which is the best one.
    void SitDown() {
        const auto places = JsonData::Parse(files::Read(folders::Content() + "/scenes/Theatre.places.json"));
        SceneObject* user = SceneObject::Create("User");
        const auto camera = SceneObject::Create("Eyes", user)->AddComponent<Camera>();
        camera->Owner().SetTag("MainCamera");
        camera->Transform().SetLocalPosition({0, 1.2f, 0});
        camera->fieldOfView = 68;
        const auto seats = Scenes::Get().FindFirst<SeatsPool>();
        seats->PlayerLogin(SeatNumber(places.At("seats").At(size_t{0}).At("number").AsInt()), user);
        user->Transform().SetEuler({});
        // Attach the scene's camera to the user's camera, as session/guests/Usher.cpp does. The spectators
        // turn towards the scene's camera.
        const auto view = Scenes::Get().Find("Camera");
        view->SetParent(&camera->Owner(), false);
        view->Transform().SetLocalPose({}, {}, Vector3::One());
    }
    /// Sets the theatre's head counts to more people than it has seats, so that every seat is taken.
    static void FillAllSeats() {
        JsonData heads = JsonData::Object();
        for (int part = 0; part < 100; ++part) heads[ToText(part)] = 5000;
        SetVariable(RenderParticlesManagerHandler::HeatVariable, heads.Write(), 1);
    }
    /// Sets one of the theatre's variables, as the world server does. `time`: server time in milliseconds.
    static void SetVariable(const char* variable, const std::string& value, uint64_t time) {
        using namespace Telvo::Zuzi::QEL::MetaCore;
        const auto pool = std::make_shared<Defines::VarPool>();
        pool->AllVars[variable] = std::make_shared<Defines::VarObj>(value, /*toOwnerClient=*/true,
                                                                    /*toOtherClient=*/true, /*toDb=*/true);
        const auto world = Scenes::Get().FindFirst<RenderParticlesManagerHandler>();
        world->GetComponent<Telvo::VR::Vask::NetworkObject>()->OnReceiveVarPool.Raise(pool, time);
    }

    GlFunctions m_driver;
    TheatrePackage m_package;
    /// Start of the last show, in milliseconds of server time.
    uint64_t m_showStart = 0;
};

/// Calls `longest` up to five times, until its result reaches the goal, and reports the best result. Other
/// programs on the machine can make the frames of a single call longer.
void ReportFrames(const char* name, const std::function<double()>& longest) {
    constexpr double HalfFrame = 1000.0 / 60 / 2;
    double best = std::numeric_limits<double>::max();
    for (int round = 0; round < 5 && best > HalfFrame; ++round) best = std::min(best, longest());
    bench::Report(name, best / HalfFrame, 1);
}

/// Measures frames of the full theatre: normal ones, during the applause, and when the user arrives.
const bench::Benchmark theatre("theatre", [] {
    House house;
    {
        const bench::DrawCounter counter;
        house.TimeFrame();
        bench::Report("theatre-picture-triangles", counter.picture.triangles, 280'000);
    }
    // Measure four seconds, since the spectators don't all move in the same frame.
    ReportFrames("theatre-longest-half-frames", [&] { return house.LongestFrame(4); });
    bench::Report("theatre-allocations", bench::AllocationsIn([&] { house.TimeFrame(); }), 0);
    ReportFrames("theatre-applause-half-frames", [&] { return house.Applaud(); });
    ReportFrames("theatre-arriving-half-frames", [&] { return house.Arrive(); });
});

}  // namespace
