#include "engine/base/Settings.h"
#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"
#include "engine/render/Drawing.h"
#include "engine/render/Mesh.h"
#include "engine/ui/events/PhysicsRayCaster.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using testing::ElementsAre;

class PhysicsTest : public SceneTest {
protected:
    PhysicsTest() { physics::Start(app); }

    /// Creates a cube with this name and edges of one metre.
    static BoxCollider* Box(const char* name, Vector3 position, const char* layer = "Default") {
        SceneObject* object = SceneObject::Create(name);
        object->Transform().SetPosition(position);
        object->SetLayer(layers::ByName(layer));
        return object->AddComponent<BoxCollider>();
    }
    template <typename Hits>
    static Lines Names(const Hits& hits) {
        Lines names;
        for (const RayHit& hit : hits) names.push_back(hit.Object().Name());
        return names;
    }
    const Ray forward{{0, 0, 0}, {0, 0, 1}};
    RayHit hit;
};

TEST_F(PhysicsTest, ARayMeetsTheNearestThatCounts) {
    Box("far", {0, 0, 10}, "Wall");
    BoxCollider* near = Box("near", {0, 0, 5});
    near->SetTrigger(true);
    ASSERT_TRUE(physics::Raycast(forward, hit));
    EXPECT_EQ(hit.Object().Name(), "near");
    EXPECT_NEAR(hit.distance, 4.5f, 1e-3);
    EXPECT_NEAR(hit.normal.z, -1, 1e-3);
    ASSERT_TRUE(physics::Raycast(forward, hit, physics::Unbounded, layers::Mask(layers::ByName("Wall"))));
    EXPECT_EQ(hit.Object().Name(), "far");
    EXPECT_FALSE(physics::Raycast(forward, hit, 4));
    EXPECT_THAT(Names(physics::RaycastAll(forward)), ElementsAre("near", "far"));
    RayHit room[1];
    EXPECT_EQ(physics::RaycastAll(forward, room), 1u);

    near->Transform().SetEuler({0, 45, 0});
    EXPECT_FALSE(physics::Raycast({{-3, 0, 2.6f}, Vector3{1, 0, 0.5f}.Normalised()}, hit))
        << "it passes the corner";
}

TEST_F(PhysicsTest, QueriesSeeMovesAndChangesOfTheSameFrame) {
    BoxCollider* box = Box("box", {0, 0, 5});
    SceneObject* cart = SceneObject::Create("cart");
    box->Owner().SetParent(cart);
    ASSERT_TRUE(physics::Raycast(forward, hit));
    cart->Transform().SetPosition({0, 3, 0});
    EXPECT_FALSE(physics::Raycast(forward, hit));
    cart->Transform().SetLocalScale({10, 10, 1});
    cart->Transform().SetPosition({0, 3, 0});
    ASSERT_TRUE(physics::Raycast(forward, hit)) << "it has grown";
    box->SetBox({}, {1, 0.1f, 1});
    EXPECT_FALSE(physics::Raycast(forward, hit));
    box->SetBox({0, -0.3f, 0}, {1, 0.1f, 1});
    EXPECT_TRUE(physics::Raycast(forward, hit)) << "its middle has moved as far as the object has grown";
    box->SetBox({}, {1, 0.1f, 1});
    cart->Transform().SetPosition({});
    ASSERT_TRUE(physics::Raycast(forward, hit));
    box->SetEnabled(false);
    EXPECT_FALSE(physics::Raycast(forward, hit));
}

TEST_F(PhysicsTest, WhatIsNowhereIsMissedUntilItIsSomewhereAgain) {
    Box("far", {0, 0, 10});
    Transform& near = Box("near", {0, 0, 5})->Transform();
    const float none = std::numeric_limits<float>::quiet_NaN(),
                endless = std::numeric_limits<float>::infinity();
    const std::function<void()> ways[] = {
        [&] { near.SetLocalScale({1, none, 1}); },       [&] { near.SetLocalScale({endless, 1, 1}); },
        [&] { near.SetPosition({none, 0, 5}); },         [&] { near.SetPosition({0, 0, endless}); },
        [&] { near.SetLocalRotation({none, 0, 0, 1}); },
    };
    for (const auto& lose : ways) {
        lose();
        ASSERT_TRUE(physics::Raycast(forward, hit));
        EXPECT_EQ(hit.Object().Name(), "far") << &lose - ways;
        near.SetLocalScale(Vector3::One());
        near.SetLocalRotation({});
        near.SetLocalPosition({0, 0, 5});
        ASSERT_TRUE(physics::Raycast(forward, hit));
        EXPECT_EQ(hit.Object().Name(), "near") << &lose - ways;
    }
}

TEST_F(PhysicsTest, WhatAQueryStartsInIsNoHit) {
    Box("box", {0, 0, 0.2f});
    SceneObject::Create("ball")->AddComponent<SphereCollider>()->SetSphere({0, 0, 0.3f}, 1);
    SceneObject::Create("pill")->AddComponent<CapsuleCollider>()->SetCapsule({0, 0, 0.3f}, 1, 4);
    EXPECT_FALSE(physics::Raycast(forward, hit));
    EXPECT_FALSE(physics::SphereCast(forward, 0.5f, hit));
    Box("wall", {0, 0, 8});
    ASSERT_TRUE(physics::SphereCast(forward, 0.5f, hit));
    EXPECT_EQ(hit.Object().Name(), "wall");
    EXPECT_NEAR(hit.distance, 7, 0.02f);
    EXPECT_NEAR(hit.point.z, 7.5f, 0.02f);
}

TEST_F(PhysicsTest, ASphereMeetsTheNearestFromBothSides) {
    for (const int place : {4, 1, 3, 2}) Box(std::to_string(place).c_str(), {0, 0, place * 3.0f});
    ASSERT_TRUE(physics::SphereCast(forward, 0.5f, hit));
    EXPECT_EQ(hit.Object().Name(), "1");
    ASSERT_TRUE(physics::SphereCast({{0, 0, 20}, {0, 0, -1}}, 0.5f, hit));
    EXPECT_EQ(hit.Object().Name(), "4");
}

TEST_F(PhysicsTest, AFloorIsMetFromAboveOnly) {
    Asset<Mesh> mesh = Asset<Mesh>::Make("floor");
    mesh->SetVertices(std::vector<Vector3>{{-5, 0, -5}, {-5, 0, 5}, {5, 0, 5}, {5, 0, -5}});
    mesh->SetTriangles(std::vector<uint32_t>{0, 1, 2, 0, 2, 3});
    const auto floor = SceneObject::Create("floor")->AddComponent<MeshCollider>();
    floor->SetMesh(mesh);
    ASSERT_TRUE(physics::Raycast({{1, 2, 1}, {0, -1, 0}}, hit));
    EXPECT_NEAR(hit.normal.y, 1, 1e-3);
    EXPECT_NEAR(hit.distance, 2, 1e-3);
    EXPECT_FALSE(physics::Raycast({{1, -2, 1}, {0, 1, 0}}, hit));
}

TEST_F(PhysicsTest, ABoxFindsWhatItTouchesInOneOrder) {
    for (const char* name : {"c", "a", "b"}) Box(name, {name[0] * 0.01f, 0, 0});
    Box("away", {0, 3, 0});
    Collider* found[16];
    const size_t count = physics::OverlapBox({1, 0, 0}, {0.2f, 0.2f, 0.2f}, found);
    std::string names;
    for (size_t i = 0; i < count; ++i) names += found[i]->Owner().Name();
    EXPECT_EQ(names, "cab");
    EXPECT_EQ(physics::OverlapBox({1, 0, 0}, {0.2f, 0.2f, 0.2f}, std::span(found).first(2)), 2u);
}

TEST_F(PhysicsTest, ABodySweepsAndLeavesItselfOut) {
    BoxCollider* box = Box("body", {});
    const auto body = box->Owner().AddComponent<Rigidbody>();
    Box("second", {0, 0, 6});
    Box("first", {0.9f, 0, 3});
    EXPECT_THAT(Names(physics::Sweep(*body, {0, 0, 1}, 10)), ElementsAre("first", "second"));
    EXPECT_THAT(Names(physics::Sweep(*body, {0, 0, 1}, 2.5f)), ElementsAre("first"));
}

class Bell : public Component, public ContactListener {
public:
    void OnTriggerEnter(Collider& other) override { Record().push_back("in " + other.Owner().Name()); }
    void OnTriggerStay(Collider&) override { Record().push_back("stay"); }
    void OnTriggerExit(Collider& other) override { Record().push_back("out " + other.Owner().Name()); }
    void OnContactEnter(Collider& other) override { Record().push_back("hit " + other.Owner().Name()); }
};

TEST_F(PhysicsTest, MovingThingsRaiseEvents) {
    BoxCollider* door = Box("door", {0, 0, 5});
    door->SetTrigger(true);
    door->Owner().AddComponent<Bell>();
    Box("wall", {0, 0, 5.5f});
    BoxCollider* guest = Box("guest", {});
    guest->Owner().AddComponent<Rigidbody>();
    app.RunFrame(0.02);
    EXPECT_THAT(TakeRecord(), ElementsAre()) << "still things don't ring";
    guest->Transform().SetPosition({0, 0, 4.2f});
    app.RunFrame(0.02);
    app.RunFrame(0.02);
    guest->Transform().SetPosition({});
    app.RunFrame(0.02);
    EXPECT_THAT(TakeRecord(), ElementsAre("in guest", "stay", "out guest"));
}

TEST_F(PhysicsTest, PointersTouchTheNearestThingOfTheirLayers) {
    Settings::Get().headless = true;
    SceneObject* eye = SceneObject::Create("eye");
    eye->AddComponent<Camera>();
    const auto caster = eye->AddComponent<PhysicsRayCaster>();
    Box("wall", {0, 0, 10}, "Wall");
    Box("box", {0, 0, 5});
    ui::PointerData pointer;
    pointer.position = render::ScreenSize() * 0.5f;
    std::vector<ui::RaycastResult> results;
    caster->Cast(pointer, results);
    ASSERT_EQ(results.size(), 2u);
    EXPECT_EQ(results[0].object->Name(), "box");
    EXPECT_NEAR(results[0].distance, 4.5f - caster->EventCamera()->nearPlane, 1e-3);
    results.clear();
    caster->eventMask = layers::Mask(layers::ByName("Wall"));
    caster->Cast(pointer, results);
    ASSERT_EQ(results.size(), 1u);
    EXPECT_EQ(results[0].object->Name(), "wall");
    Settings::Get() = {};
}

}  // namespace engine::test
