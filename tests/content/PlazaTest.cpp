#include <algorithm>
#include <cmath>

#include "engine/base/JsonMapping.h"
#include "engine/device/Files.h"
#include "engine/render/Camera.h"
#include "engine/render/Renderer.h"
#include "tests/content/ContentFixture.h"

namespace {

using namespace engine;

class PlazaTest : public ContentTest {
protected:
    PlazaTest() {
        const auto load = LoadScene("Plaza", SceneMode::Single);
        load->Wait();
        app.StepUntil([&] { return load->Done(); });
        app.Step(0.02);
        places = JsonData::Parse(files::Read(BUILD_FOLDER "/content/scenes/plaza.places.json"));
    }

    static uint32_t Layer(const char* name) { return 1u << layers::ByName(name); }
    static float GroundBelow(Vector3 place) {
        RayHit hit;
        const bool found =
            physics::Raycast({place + Vector3{0, 0.5f, 0}, {0, -1, 0}}, hit, 2, Layer("Ground"));
        return found ? hit.point.y : -100;
    }

    static constexpr float Heights[] = {0.4f, 1.1f};
    JsonData places;
};

TEST_F(PlazaTest, PeopleCanStandAtEveryStartAndWalkEveryPath) {
    const auto clear = [](Vector3 from, Vector3 to) {
        const Vector3 way = to - from;
        RayHit hit;
        // Neither the knees nor the chest meet anything.
        return std::none_of(std::begin(Heights), std::end(Heights), [&](float height) {
            return physics::SphereCast({from + Vector3{0, height, 0}, way.Normalised()}, 0.3f, hit,
                                       way.Length(), Layer("Wall"));
        });
    };
    ASSERT_GE(places.At("starts").Count(), 8u);
    for (const JsonData& start : places.At("starts").Elements()) {
        const auto place = FromJson<Vector3>(start.At("position"));
        EXPECT_NEAR(GroundBelow(place), place.y, 0.02f);
        EXPECT_TRUE(clear(place, place + Vector3{0.5f, 0, 0.5f}));
    }
    std::vector<Vector3> stops;
    for (const JsonData& place : places.At("places").Elements()) stops.push_back(FromJson<Vector3>(place));
    std::vector<bool> reached(stops.size());
    reached[0] = true;
    for (size_t round = 0; round < stops.size(); ++round) {
        for (const JsonData& path : places.At("paths").Elements()) {
            const size_t a = path.At(size_t{0}).AsUnsigned(), b = path.At(size_t{1}).AsUnsigned();
            if (reached.at(a) || reached.at(b)) reached[a] = reached[b] = true;
            if (round > 0) continue;
            EXPECT_TRUE(clear(stops[a], stops[b])) << a << " to " << b;
            for (int i = 0; i <= 8; ++i) {
                const Vector3 place = Lerp(stops[a], stops[b], i / 8.0f);
                EXPECT_NEAR(GroundBelow(place), place.y, 0.25f) << a << " to " << b;
            }
        }
    }
    EXPECT_THAT(reached, testing::Each(true)) << "some places can't be reached";
}

TEST_F(PlazaTest, NobodyStandsInTheWay) {
    const SceneObject* locals = app.GetScenes().Find("Locals");
    ASSERT_GE(locals->ChildCount(), 8u);
    const auto stop = [&](const JsonData& path, size_t end) {
        return FromJson<Vector3>(places.At("places").At(path.At(end).AsUnsigned()));
    };
    for (size_t i = 0; i < locals->ChildCount(); ++i) {
        const Vector3 here = locals->Child(i).Transform().Position();
        for (const JsonData& path : places.At("paths").Elements()) {
            const Vector3 from = stop(path, 0), way = stop(path, 1) - from;
            const float along = Clamp01(Dot(here - from, way) / way.SquaredLength());
            EXPECT_GT(Distance(here, from + way * along), 0.7f) << locals->Child(i).Name();
        }
    }
}

TEST_F(PlazaTest, WhatIsInViewStaysWithinItsBudget) {
    const auto planes = Camera::Main()->FrustumPlanes();
    size_t triangles = 0;
    for (const Renderer* renderer : app.GetScenes().FindAll<Renderer>()) {
        const Bounds bounds = renderer->WorldBounds();
        const bool seen = std::all_of(planes.begin(), planes.end(), [&](const Plane& plane) {
            const Vector3 n = plane.normal, half = bounds.extents;
            const float reach = std::fabs(n.x) * half.x + std::fabs(n.y) * half.y + std::fabs(n.z) * half.z;
            return plane.DistanceTo(bounds.centre) > -reach;
        });
        ASSERT_TRUE(renderer->Mesh()) << renderer->Owner().Name();
        for (const Mesh::SubMesh& part : renderer->Mesh()->SubMeshes()) {
            if (seen) triangles += part.indices.size() / 3;
        }
    }
    EXPECT_GT(triangles, 100'000u);
    EXPECT_LT(triangles, 300'000u);
}

}  // namespace
