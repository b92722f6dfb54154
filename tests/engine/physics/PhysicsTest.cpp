#include "engine/base/Settings.h"
#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"
#include "engine/render/Drawing.h"
#include "engine/render/Mesh.h"
#include "engine/ui/events/PhysicsRayCaster.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using testing::ElementsAre;

/// Before each test, there are no colliders. Most tests cast the ray `forward`, which starts at the origin.
class PhysicsTest : public SceneTest {
protected:
    PhysicsTest() { physics::Start(app); }

    /// Creates a cube with this name and edges of one metre. `position` is its middle.
    static BoxCollider* AddBox(const char* name, Vector3 position, const char* layer = "Default") {
        SceneObject* object = SceneObject::Create(name);
        object->Transform().SetPosition(position);
        object->SetLayer(layers::ByName(layer));
        return object->AddComponent<BoxCollider>();
    }
    template <typename Hits>
    static Lines NamesOf(const Hits& hits) {
        Lines names;
        for (const RayHit& hit : hits) names.push_back(hit.Object().Name());
        return names;
    }
    const Ray forward{{0, 0, 0}, {0, 0, 1}};
    RayHit hit;
};

// --- Rays

TEST_F(PhysicsTest, RaycastFindsTheNearestColliderEvenIfItIsATrigger) {
    AddBox("far", {0, 0, 10});
    AddBox("near", {0, 0, 5})->SetTrigger(true);
    ASSERT_TRUE(physics::Raycast(forward, hit));
    EXPECT_EQ(hit.Object().Name(), "near");
    EXPECT_NEAR(hit.distance, 4.5f, 1e-3);
    EXPECT_NEAR(hit.normal.z, -1, 1e-3);
}

TEST_F(PhysicsTest, RaycastOnlySearchesTheGivenLayersAndLength) {
    AddBox("far", {0, 0, 10}, "Wall");
    AddBox("near", {0, 0, 5})->SetTrigger(true);
    ASSERT_TRUE(physics::Raycast(forward, hit, physics::Unbounded, layers::Mask(layers::ByName("Wall"))));
    EXPECT_EQ(hit.Object().Name(), "far");
    // The nearest box begins at 4.5 m.
    EXPECT_FALSE(physics::Raycast(forward, hit, 4));
}

TEST_F(PhysicsTest, RaycastAllReturnsTheNearestFirstOrAsManyAsFit) {
    AddBox("far", {0, 0, 10}, "Wall");
    AddBox("near", {0, 0, 5})->SetTrigger(true);
    EXPECT_THAT(NamesOf(physics::RaycastAll(forward)), ElementsAre("near", "far"));
    RayHit room[1];
    EXPECT_EQ(physics::RaycastAll(forward, room), 1u);
}

TEST_F(PhysicsTest, RaycastMissesATurnedBoxIfItOnlyCrossesItsBounds) {
    BoxCollider* box = AddBox("box", {0, 0, 5});
    ASSERT_TRUE(physics::Raycast(forward, hit));
    box->Transform().SetEuler({0, 45, 0});
    // This ray passes one edge of the box, but crosses the larger box around it that isn't turned.
    EXPECT_FALSE(physics::Raycast({{-3, 0, 2.6f}, Vector3{1, 0, 0.5f}.Normalised()}, hit));
}

TEST_F(PhysicsTest, RaycastHitsAMeshOnlyFromItsFront) {
    // A floor at the height 0. Its triangles are clockwise when seen from above, so that is their front.
    Asset<Mesh> mesh = Asset<Mesh>::Make("floor");
    mesh->SetVertices(std::vector<Vector3>{{-5, 0, -5}, {-5, 0, 5}, {5, 0, 5}, {5, 0, -5}});
    mesh->SetTriangles(std::vector<uint32_t>{0, 1, 2, 0, 2, 3});
    const auto floor = SceneObject::Create("floor")->AddComponent<MeshCollider>();
    floor->SetMesh(mesh);

    // From 2 m above, downwards
    ASSERT_TRUE(physics::Raycast({{1, 2, 1}, {0, -1, 0}}, hit));
    EXPECT_NEAR(hit.normal.y, 1, 1e-3);
    EXPECT_NEAR(hit.distance, 2, 1e-3);
    // From below, upwards
    EXPECT_FALSE(physics::Raycast({{1, -2, 1}, {0, 1, 0}}, hit));
}

// --- Changes since the last query

TEST_F(PhysicsTest, RaycastSeesChangesOfTheSameFrame) {
    BoxCollider* box = AddBox("box", {0, 0, 5});
    SceneObject* cart = SceneObject::Create("cart");
    box->Owner().SetParent(cart);
    ASSERT_TRUE(physics::Raycast(forward, hit));

    // The parent moves, so the box is 3 m above the ray. Then it grows: 10 m high, the box reaches the ray.
    cart->Transform().SetPosition({0, 3, 0});
    EXPECT_FALSE(physics::Raycast(forward, hit));
    cart->Transform().SetLocalScale({10, 10, 1});
    cart->Transform().SetPosition({0, 3, 0});
    ASSERT_TRUE(physics::Raycast(forward, hit));

    // The box gets a tenth of its height. Then its middle moves down by 0.3, which is 3 m in the world.
    box->SetBox({}, {1, 0.1f, 1});
    EXPECT_FALSE(physics::Raycast(forward, hit));
    box->SetBox({0, -0.3f, 0}, {1, 0.1f, 1});
    EXPECT_TRUE(physics::Raycast(forward, hit));

    // The ray hits the box at its first place, until it's disabled.
    box->SetBox({}, {1, 0.1f, 1});
    cart->Transform().SetPosition({});
    ASSERT_TRUE(physics::Raycast(forward, hit));
    box->SetEnabled(false);
    EXPECT_FALSE(physics::Raycast(forward, hit));
}

TEST_F(PhysicsTest, ColliderWithAnInvalidTransformIsMissedUntilItIsValidAgain) {
    AddBox("far", {0, 0, 10});
    Transform& near = AddBox("near", {0, 0, 5})->Transform();
    const float none = std::numeric_limits<float>::quiet_NaN(),
                endless = std::numeric_limits<float>::infinity();
    const struct {
        const char* name;
        std::function<void()> makeInvalid;
    } cases[] = {
        {"scale is no number", [&] { near.SetLocalScale(Vector3(1, none, 1)); }},
        {"scale is infinite", [&] { near.SetLocalScale(Vector3(endless, 1, 1)); }},
        {"position is no number", [&] { near.SetPosition(Vector3(none, 0, 5)); }},
        {"position is infinite", [&] { near.SetPosition(Vector3(0, 0, endless)); }},
        {"rotation is no number", [&] { near.SetLocalRotation(Quaternion(none, 0, 0, 1)); }},
    };
    for (const auto& each : cases) {
        each.makeInvalid();
        ASSERT_TRUE(physics::Raycast(forward, hit)) << each.name;
        EXPECT_EQ(hit.Object().Name(), "far") << each.name;

        near.SetLocalScale(Vector3::One());
        near.SetLocalRotation({});
        near.SetLocalPosition({0, 0, 5});
        ASSERT_TRUE(physics::Raycast(forward, hit)) << each.name;
        EXPECT_EQ(hit.Object().Name(), "near") << each.name;
    }
}

// --- Moving shapes

TEST_F(PhysicsTest, RaysAndSpheresDoNotHitCollidersInWhichTheyStart) {
    // All three contain the origin.
    AddBox("box", {0, 0, 0.2f});
    SceneObject::Create("ball")->AddComponent<SphereCollider>()->SetSphere({0, 0, 0.3f}, 1);
    SceneObject::Create("pill")->AddComponent<CapsuleCollider>()->SetCapsule({0, 0, 0.3f}, 1, 4);
    EXPECT_FALSE(physics::Raycast(forward, hit));
    EXPECT_FALSE(physics::SphereCast(forward, 0.5f, hit));

    // The wall begins at 7.5 m. The middle of the sphere, with a radius of 0.5 m, gets as far as 7 m.
    AddBox("wall", {0, 0, 8});
    ASSERT_TRUE(physics::SphereCast(forward, 0.5f, hit));
    EXPECT_EQ(hit.Object().Name(), "wall");
    EXPECT_NEAR(hit.distance, 7, 0.02f);
    EXPECT_NEAR(hit.point.z, 7.5f, 0.02f);
}

TEST_F(PhysicsTest, SphereCastFindsTheNearestOfSeveralCollidersInBothDirections) {
    // Four boxes in a row, from 3 m to 12 m, which aren't created in this order.
    for (const int place : {4, 1, 3, 2}) AddBox(std::to_string(place).c_str(), {0, 0, place * 3.0f});
    ASSERT_TRUE(physics::SphereCast(forward, 0.5f, hit));
    EXPECT_EQ(hit.Object().Name(), "1");

    // Back from the other end of the row
    ASSERT_TRUE(physics::SphereCast({{0, 0, 20}, {0, 0, -1}}, 0.5f, hit));
    EXPECT_EQ(hit.Object().Name(), "4");
}

TEST_F(PhysicsTest, SweepFindsWhatABodyWouldHitButNotTheBodyItself) {
    BoxCollider* box = AddBox("body", {});
    const auto body = box->Owner().AddComponent<Rigidbody>();
    // The body reaches the first box after 2 m, and the second one after 5 m.
    AddBox("second", {0, 0, 6});
    AddBox("first", {0.9f, 0, 3});
    EXPECT_THAT(NamesOf(physics::Sweep(*body, {0, 0, 1}, 10)), ElementsAre("first", "second"));
    EXPECT_THAT(NamesOf(physics::Sweep(*body, {0, 0, 1}, 2.5f)), ElementsAre("first"));
}

// --- Contacts

TEST_F(PhysicsTest, OverlapBoxFindsCollidersInTheOrderOfTheirCreation) {
    // From left to right, the order would be a, b, c.
    AddBox("c", {0.99f, 0, 0});
    AddBox("a", {0.97f, 0, 0});
    AddBox("b", {0.98f, 0, 0});
    AddBox("away", {0, 3, 0});

    Collider* found[16];
    const size_t count = physics::OverlapBox({1, 0, 0}, {0.2f, 0.2f, 0.2f}, found);
    Lines names;
    for (size_t i = 0; i < count; ++i) names.push_back(found[i]->Owner().Name());
    EXPECT_THAT(names, ElementsAre("c", "a", "b"));

    // With room for only two
    EXPECT_EQ(physics::OverlapBox({1, 0, 0}, {0.2f, 0.2f, 0.2f}, std::span(found).first(2)), 2u);
}

/// Writes a line for each event of a contact.
class Bell : public Component, public ContactListener {
public:
    void OnTriggerEnter(Collider& other) override { Record().push_back("in " + other.Owner().Name()); }
    void OnTriggerStay(Collider&) override { Record().push_back("stay"); }
    void OnTriggerExit(Collider& other) override { Record().push_back("out " + other.Owner().Name()); }
    void OnContactEnter(Collider& other) override { Record().push_back("hit " + other.Owner().Name()); }
};

TEST_F(PhysicsTest, TriggerReportsABodyThatEntersStaysAndLeaves) {
    constexpr double FixedStep = 0.02;  // events are raised after each fixed step
    BoxCollider* door = AddBox("door", {0, 0, 5});
    door->SetTrigger(true);
    door->Owner().AddComponent<Bell>();

    // The wall touches the door, but neither of them has a Rigidbody. The guest has one, but is away.
    AddBox("wall", {0, 0, 5.5f});
    BoxCollider* guest = AddBox("guest", {});
    guest->Owner().AddComponent<Rigidbody>();
    app.RunFrame(FixedStep);
    EXPECT_THAT(TakeRecord(), ElementsAre());

    // The guest stands in the door for two steps, then goes away.
    guest->Transform().SetPosition({0, 0, 4.2f});
    app.RunFrame(FixedStep);
    app.RunFrame(FixedStep);
    guest->Transform().SetPosition({});
    app.RunFrame(FixedStep);
    EXPECT_THAT(TakeRecord(), ElementsAre("in guest", "stay", "out guest"));
}

// --- Pointers

TEST_F(PhysicsTest, PointerHitsTheNearestObjectOfTheCastersLayersFirst) {
    Settings::Get().headless = true;
    SceneObject* eye = SceneObject::Create("eye");
    eye->AddComponent<Camera>();
    const auto caster = eye->AddComponent<PhysicsRayCaster>();
    AddBox("wall", {0, 0, 10}, "Wall");
    AddBox("box", {0, 0, 5});

    // In the middle of the screen, the pointer is over both.
    ui::PointerData pointer;
    pointer.position = render::ScreenSize() * 0.5f;
    std::vector<ui::RaycastResult> results;
    caster->Cast(pointer, results);
    ASSERT_EQ(results.size(), 2u);
    EXPECT_EQ(results[0].object->Name(), "box");
    // Distances are measured from the camera's near plane.
    EXPECT_NEAR(results[0].distance, 4.5f - caster->EventCamera()->nearPlane, 1e-3);

    results.clear();
    caster->eventMask = layers::Mask(layers::ByName("Wall"));
    caster->Cast(pointer, results);
    ASSERT_EQ(results.size(), 1u);
    EXPECT_EQ(results[0].object->Name(), "wall");
    Settings::Get() = {};
}

}  // namespace engine::test
