#include <map>

#include "bench/Benchmark.h"
#include "bench/render/DrawCounter.h"
#include "bench/render/SceneBenchmark.h"
#include "engine/assets/Catalog.h"
#include "engine/device/Folders.h"
#include "engine/render/Camera.h"
#include "engine/scene/FieldValues.h"
#include "outside/server/world/Residents.h"
#include "session/figure/Figure.h"
#include "tests/session/FigureTables.h"

// Counts what is drawn in a frame of the town square, as users see it on arrival. All residents, the
// characters that the server controls, are there.

namespace {

using namespace engine;
namespace world = outside::world;

/// The town square with all residents, seen by a player who has just arrived.
class Square : bench::SceneBenchmark {
public:
    Square() {
        ComponentType::Register<Hotfix::Figure>();
        LoadFigureTables(app);
        render::DrawEveryFrame(true);
        Open("Plaza");
        Arrive(m_town.places.at("Plaza").starts.front());
        for (const auto& [id, being] : m_town.entities) {
            if (being.role) m_figures[id] = MakeFigure(*being.role, "walk");
        }
        app.RunUntil([] {
            return std::ranges::all_of(Scenes::Get().FindAll<Hotfix::Figure>(), &Hotfix::Figure::IsDressed);
        });
    }

    /// Runs frames of 50 ms, about the speed of software rendering.
    void Step(int frames) {
        constexpr double FrameTime = 0.05;
        for (int i = 0; i < frames; ++i) {
            // Move the residents as often as the server does.
            constexpr int FramesPerMove = static_cast<int>(world::Residents::StepSeconds / FrameTime);
            if (i % FramesPerMove == 0) MoveResidents();
            app.RunFrame(FrameTime);
        }
    }

private:
    static Vector3 ToVector(const world::Vector& v) { return {v[0], v[1], v[2]}; }

    /// Creates the local player, and puts the camera behind the player's head, as on phones.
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
    /// Creates a figure with the look of this role. `clip`: the animation that it plays.
    static Transform* MakeFigure(const world::Role& role, const char* clip) {
        const auto figure = SceneObject::Create(role.name)->AddComponent<Hotfix::Figure>();
        figure->woman = role.staticId == world::Role::Woman;
        figure->equipment = role.equipment;
        figure->surfaceEx = role.surface;
        figure->clip = clip;
        return &figure->Transform();
    }
    void MoveResidents() {
        m_residents.Update();
        for (const auto& [id, figure] : m_figures) {
            figure->SetPosition(ToVector(m_town.entities[id].position));
            figure->SetEuler(ToVector(m_town.entities[id].direction));
        }
    }

    world::Town m_town{folders::Content()};
    world::Residents m_residents{m_town, world::SpaceWithScene("Plaza"), 12};
    std::map<uint64_t, Transform*> m_figures;
};

/// Counts the triangles and draw calls of an average frame in the town square.
const bench::Benchmark square("square", [] {
    constexpr int Frames = 30;
    Square square;
    // Let the first frame compile shaders and upload everything.
    square.Step(1);
    const bench::DrawCounter counter;
    square.Step(Frames);
    bench::Report("square-picture-triangles", counter.picture.triangles / Frames, 152'000);
    bench::Report("square-picture-calls", counter.picture.calls / Frames, 345);
    bench::Report("square-shadow-triangles", counter.shadows.triangles / Frames, 73'000);
    bench::Report("square-shadow-calls", counter.shadows.calls / Frames, 180);
});

}  // namespace
