#include <map>

#include "bench/Ratio.h"
#include "bench/render/Drawn.h"
#include "bench/render/Place.h"
#include "engine/assets/Catalog.h"
#include "engine/device/Folders.h"
#include "engine/render/Camera.h"
#include "engine/scene/FieldValues.h"
#include "outside/server/world/Residents.h"
#include "session/figure/Figure.h"
#include "tests/session/FigureTables.h"

// The square as one sees it on arrival, with all who live there: how much is drawn for a frame.

namespace {

using namespace engine;
namespace world = outside::world;

class Square : bench::Place {
public:
    Square() {
        ComponentType::Register<Hotfix::Figure>();
        LoadFigureTables(app);
        render::DrawEveryFrame(true);
        Open("Plaza");
        Arrive(m_town.places.at("Plaza").starts.front());
        for (const auto& [id, being] : m_town.beings) {
            if (being.role) m_figures[id] = MakeFigure(*being.role, "walk");
        }
        app.StepUntil([] {
            return std::ranges::all_of(Scenes::Get().FindAll<Hotfix::Figure>(), &Hotfix::Figure::IsDressed);
        });
    }

    /// At 20 frames a second, as many as the processor draws.
    void Step(int frames) {
        constexpr double FrameTime = 0.05;
        for (int i = 0; i < frames; ++i) {
            if (i % static_cast<int>(world::Residents::StepSeconds / FrameTime) == 0) Walk();
            app.Step(FrameTime);
        }
    }

private:
    static Vector3 ToVector(const world::Vector& v) { return {v[0], v[1], v[2]}; }

    /// A phone looks from behind the own figure's head.
    void Arrive(const world::Places::Start& start) {
        Transform* figure = MakeFigure(m_town.roles.begin()->second, "idle");
        figure->SetPosition(ToVector(start.position));
        figure->SetEuler({0, start.turn, 0});
        const auto camera = Camera::Main();
        camera->fieldOfView = 68;
        camera->Transform().SetEuler({10, start.turn, 0});
        camera->Transform().SetPosition(figure->Position() + Vector3{0, 1.6f, 0} -
                                        camera->Transform().Forward() * 4);
    }
    static Transform* MakeFigure(const world::Role& role, const char* clip) {
        const auto figure = SceneObject::Create(role.name)->AddComponent<Hotfix::Figure>();
        figure->woman = role.staticId == world::Role::Woman;
        figure->equipment = role.equipment;
        figure->surfaceEx = role.surface;
        figure->clip = clip;
        return &figure->Transform();
    }
    void Walk() {
        m_residents.Step();
        for (const auto& [id, figure] : m_figures) {
            figure->SetPosition(ToVector(m_town.beings[id].position));
            figure->SetEuler(ToVector(m_town.beings[id].direction));
        }
    }

    world::Town m_town{folders::Content()};
    world::Residents m_residents{m_town, world::SpaceWith("Plaza"), 12};
    std::map<uint64_t, Transform*> m_figures;
};

const bench::Benchmark square("square", [] {
    constexpr int Frames = 30;
    Square square;
    // Shaders are compiled, and everything is uploaded.
    square.Step(1);
    const bench::Drawn drawn;
    square.Step(Frames);
    bench::Report("square-picture-triangles", drawn.picture.triangles / Frames, 152'000);
    bench::Report("square-picture-calls", drawn.picture.calls / Frames, 345);
    bench::Report("square-shadow-triangles", drawn.shadows.triangles / Frames, 73'000);
    bench::Report("square-shadow-calls", drawn.shadows.calls / Frames, 180);
});

}  // namespace
