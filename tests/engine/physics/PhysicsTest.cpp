#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"
#include "engine/render/Drawing.h"
#include "engine/render/Mesh.h"
#include "engine/ui/events/PhysicsRayCaster.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using testing::ElementsAre;

/// Before each test, there are no colliders.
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
    const Ray alongZ{/*origin=*/{0, 0, 0}, /*direction=*/{0, 0, 1}};
    RayHit hit;
};

// --- Rays

TEST_F(PhysicsTest, RaycastFindsTheNearestColliderEvenIfItIsATrigger) {
    AddBox("far", {0, 0, 10});
    AddBox("near", {0, 0, 5})->SetTrigger(true);
    ASSERT_TRUE(physics::Raycast(alongZ, hit));
    EXPECT_EQ(hit.Object().Name(), "near");
    // The box has edges of 1 m, so its front is at 4.5 m.
    EXPECT_NEAR(hit.distance, 4.5f, 1e-3);
    EXPECT_NEAR(hit.normal.z, -1, 1e-3);
}

TEST_F(PhysicsTest, RaycastOnlySearchesTheGivenLayersAndLength) {
    AddBox("wall", {0, 0, 10}, /*layer=*/"Wall");
    AddBox("box", {0, 0, 5});
    ASSERT_TRUE(physics::Raycast(alongZ, hit, physics::Unbounded, layers::Mask(layers::ByName("Wall"))));
    EXPECT_EQ(hit.Object().Name(), "wall");
    EXPECT_FALSE(physics::Raycast(alongZ, hit, /*length=*/4)) << "the box begins at 4.5 m";
}

TEST_F(PhysicsTest, RaycastAllReturnsTheNearestFirstOrAsManyAsFit) {
    AddBox("wall", {0, 0, 10});
    AddBox("trigger", {0, 0, 5})->SetTrigger(true);
    EXPECT_THAT(NamesOf(physics::RaycastAll(alongZ)), ElementsAre("trigger", "wall"));
    RayHit roomForOne[1];
    EXPECT_EQ(physics::RaycastAll(alongZ, roomForOne), 1u);
}

TEST_F(PhysicsTest, RaycastMissesATurnedBoxIfItOnlyCrossesItsBounds) {
    BoxCollider* box = AddBox("box", {0, 0, 5});
    ASSERT_TRUE(physics::Raycast(alongZ, hit));
    box->Transform().SetEuler({0, 45, 0});
    const Ray pastItsEdge{{-3, 0, 2.6f}, Vector3{1, 0, 0.5f}.Normalised()};
    EXPECT_FALSE(physics::Raycast(pastItsEdge, hit));
}

TEST_F(PhysicsTest, RaycastHitsAMeshOnlyFromItsFront) {
    // The triangles are clockwise when seen from above, so that is the floor's front.
    Asset<Mesh> mesh = Asset<Mesh>::Make("floor");
    mesh->SetVertices(std::vector<Vector3>{{-5, 0, -5}, {-5, 0, 5}, {5, 0, 5}, {5, 0, -5}});
    mesh->SetTriangles(std::vector<uint32_t>{0, 1, 2, 0, 2, 3});
    SceneObject::Create("floor")->AddComponent<MeshCollider>()->SetMesh(mesh);

    const Ray down{{1, 2, 1}, {0, -1, 0}}, up{{1, -2, 1}, {0, 1, 0}};
    ASSERT_TRUE(physics::Raycast(down, hit));
    EXPECT_NEAR(hit.normal.y, 1, 1e-3);
    EXPECT_NEAR(hit.distance, 2, 1e-3);
    EXPECT_FALSE(physics::Raycast(up, hit));
}

// --- Changes since the last query

TEST_F(PhysicsTest, RaycastSeesChangesOfTheSameFrame) {
    BoxCollider* box = AddBox("box", {0, 0, 5});
    SceneObject* cart = SceneObject::Create("cart");
    box->Owner().SetParent(cart);
    ASSERT_TRUE(physics::Raycast(alongZ, hit));

    // The ray is at the height 0. Move the box above it.
    cart->Transform().SetPosition({0, 3, 0});
    EXPECT_FALSE(physics::Raycast(alongZ, hit));
    cart->Transform().SetLocalScale({1, 10, 1});
    EXPECT_TRUE(physics::Raycast(alongZ, hit)) << "10 m high, the box reaches the ray";
    box->SetBox(/*centre=*/{}, /*size=*/{1, 0.1f, 1});
    EXPECT_FALSE(physics::Raycast(alongZ, hit)) << "1 m high again";
    box->SetBox(/*centre=*/{0, -0.3f, 0}, /*size=*/{1, 0.1f, 1});
    EXPECT_TRUE(physics::Raycast(alongZ, hit)) << "3 m lower, because the scale is 10";
    box->SetEnabled(false);
    EXPECT_FALSE(physics::Raycast(alongZ, hit));
}

TEST_F(PhysicsTest, ColliderWithAnInvalidTransformIsMissedUntilItIsValidAgain) {
    AddBox("far", {0, 0, 10});
    Transform& near = AddBox("near", {0, 0, 5})->Transform();
    const float nan = std::numeric_limits<float>::quiet_NaN(),
                infinity = std::numeric_limits<float>::infinity();
    const struct {
        const char* name;
        std::function<void()> makeInvalid;
    } cases[] = {
        {"scale is no number", [&] { near.SetLocalScale(Vector3(1, nan, 1)); }},
        {"scale is infinite", [&] { near.SetLocalScale(Vector3(infinity, 1, 1)); }},
        {"position is no number", [&] { near.SetPosition(Vector3(nan, 0, 5)); }},
        {"position is infinite", [&] { near.SetPosition(Vector3(0, 0, infinity)); }},
        {"rotation is no number", [&] { near.SetLocalRotation(Quaternion(nan, 0, 0, 1)); }},
    };
    for (const auto& each : cases) {
        each.makeInvalid();
        ASSERT_TRUE(physics::Raycast(alongZ, hit)) << each.name;
        EXPECT_EQ(hit.Object().Name(), "far") << each.name;

        // Make it valid again.
        near.SetLocalScale(Vector3::One());
        near.SetLocalRotation({});
        near.SetLocalPosition({0, 0, 5});
        ASSERT_TRUE(physics::Raycast(alongZ, hit)) << each.name;
        EXPECT_EQ(hit.Object().Name(), "near") << each.name;
    }
}

// --- Moving shapes

TEST_F(PhysicsTest, RaysAndSpheresDoNotHitCollidersInWhichTheyStart) {
    // All three contain the origin, where the ray starts.
    AddBox("box", {0, 0, 0.2f});
    SceneObject::Create("ball")->AddComponent<SphereCollider>()->SetSphere({0, 0, 0.3f}, /*radius=*/1);
    SceneObject::Create("pill")->AddComponent<CapsuleCollider>()->SetCapsule({0, 0, 0.3f}, /*radius=*/1,
                                                                             /*height=*/4);
    EXPECT_FALSE(physics::Raycast(alongZ, hit));
    EXPECT_FALSE(physics::SphereCast(alongZ, /*radius=*/0.5f, hit));

    AddBox("wall", {0, 0, 8});
    ASSERT_TRUE(physics::SphereCast(alongZ, /*radius=*/0.5f, hit));
    EXPECT_EQ(hit.Object().Name(), "wall");
}

TEST_F(PhysicsTest, SphereCastFindsTheNearestColliderInBothDirections) {
    AddBox("third", {0, 0, 9});
    AddBox("first", {0, 0, 3});
    AddBox("last", {0, 0, 12});
    AddBox("second", {0, 0, 6});
    ASSERT_TRUE(physics::SphereCast(alongZ, /*radius=*/0.5f, hit));
    EXPECT_EQ(hit.Object().Name(), "first");
    // The box begins at 2.5 m. The sphere's middle gets as far as 2 m.
    EXPECT_NEAR(hit.point.z, 2.5f, 0.02f);
    EXPECT_NEAR(hit.distance, 2, 0.02f);

    const Ray back{/*origin=*/{0, 0, 20}, /*direction=*/{0, 0, -1}};
    ASSERT_TRUE(physics::SphereCast(back, /*radius=*/0.5f, hit));
    EXPECT_EQ(hit.Object().Name(), "last");
}

TEST_F(PhysicsTest, SweepFindsWhatABodyWouldHitButNotTheBodyItself) {
    const auto body = AddBox("body", {0, 0, 0})->Owner().AddComponent<Rigidbody>();
    AddBox("second", {0, 0, 6});
    AddBox("first", {0.9f, 0, 3});  // the body hits its edge after 2 m
    const Vector3 ahead{0, 0, 1};
    EXPECT_THAT(NamesOf(physics::Sweep(*body, ahead, /*length=*/10)), ElementsAre("first", "second"));
    EXPECT_THAT(NamesOf(physics::Sweep(*body, ahead, /*length=*/2.5f)), ElementsAre("first"));
}

// --- Contacts

TEST_F(PhysicsTest, OverlapBoxFindsCollidersInTheOrderOfTheirCreation) {
    AddBox("first", {0.99f, 0, 0});
    AddBox("second", {0.97f, 0, 0});
    AddBox("third", {0.98f, 0, 0});
    AddBox("outside", {0, 3, 0});

    const Vector3 center{1, 0, 0}, halfExtents{0.2f, 0.2f, 0.2f};
    Collider* found[16];
    const size_t count = physics::OverlapBox(center, halfExtents, found);
    Lines names;
    for (size_t i = 0; i < count; ++i) names.push_back(found[i]->Owner().Name());
    EXPECT_THAT(names, ElementsAre("first", "second", "third"));

    Collider* roomForTwo[2];
    EXPECT_EQ(physics::OverlapBox(center, halfExtents, roomForTwo), 2u);
}

/// Writes a line for each event of a contact, such as "guest enters".
class ContactRecorder : public Component, public ContactListener {
public:
    void OnTriggerEnter(Collider& other) override { Record().push_back(other.Owner().Name() + " enters"); }
    void OnTriggerStay(Collider& other) override { Record().push_back(other.Owner().Name() + " stays"); }
    void OnTriggerExit(Collider& other) override { Record().push_back(other.Owner().Name() + " leaves"); }
    void OnContactEnter(Collider& other) override { Record().push_back(other.Owner().Name() + " hits"); }
};

TEST_F(PhysicsTest, TriggerReportsARigidbodyThatEntersStaysAndLeaves) {
    constexpr double FixedStep = 0.02;  // events are raised after each fixed step
    BoxCollider* door = AddBox("door", {0, 0, 5});
    door->SetTrigger(true);
    door->Owner().AddComponent<ContactRecorder>();
    AddBox("wall", {0, 0, 5.5f});  // touches the door, but neither of them has a Rigidbody
    BoxCollider* guest = AddBox("guest", {0, 0, 0});
    guest->Owner().AddComponent<Rigidbody>();
    app.RunFrame(FixedStep);
    EXPECT_THAT(TakeRecord(), ElementsAre());

    guest->Transform().SetPosition({0, 0, 4.2f});
    app.RunFrame(FixedStep);
    app.RunFrame(FixedStep);
    guest->Transform().SetPosition({0, 0, 0});
    app.RunFrame(FixedStep);
    EXPECT_THAT(TakeRecord(), ElementsAre("guest enters", "guest stays", "guest leaves"));
}

// --- Pointers

TEST_F(PhysicsTest, PointerHitsObjectsInTheLayersOfItsCasterTheNearestFirst) {
    SceneObject* eye = SceneObject::Create("eye");
    eye->AddComponent<Camera>()->nearPlane = 0.5f;
    const auto caster = eye->AddComponent<PhysicsRayCaster>();
    AddBox("wall", {0, 0, 10}, /*layer=*/"Wall");
    AddBox("box", {0, 0, 5});

    ui::PointerData pointer;
    pointer.position = render::ScreenSize() * 0.5f;
    std::vector<ui::RaycastResult> results;
    caster->Cast(pointer, results);
    ASSERT_EQ(results.size(), 2u);
    EXPECT_EQ(results[0].object->Name(), "box");
    EXPECT_NEAR(results[0].distance, 4, 1e-3) << "from the near plane at 0.5 m to the box at 4.5 m";

    results.clear();
    caster->eventMask = layers::Mask(layers::ByName("Wall"));
    caster->Cast(pointer, results);
    ASSERT_EQ(results.size(), 1u);
    EXPECT_EQ(results[0].object->Name(), "wall");
}

}  // namespace engine::test
