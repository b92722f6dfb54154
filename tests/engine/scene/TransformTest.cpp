#include <random>

#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using TransformTest = SceneTest;

testing::AssertionResult Near(Vector3 a, Vector3 b) {
    if (Distance(a, b) < 1e-4f) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "(" << a.x << ", " << a.y << ", " << a.z << ") is not (" << b.x
                                       << ", " << b.y << ", " << b.z << ")";
}

TEST_F(TransformTest, AnglesAreReadAsTheyWereSetButFrom0To360Degrees) {
    Transform& transform = SceneObject::Create("object")->Transform();
    transform.SetLocalEuler({350, 90, 180});
    EXPECT_TRUE(Near(transform.LocalEuler(), {350, 90, 180}));
    transform.SetLocalEuler({-15, 400, 100});
    EXPECT_TRUE(Near(transform.LocalEuler(), {345, 40, 100}));

    transform.SetLocalEuler({120, 40, 100});
    EXPECT_TRUE(Near(transform.LocalEuler(), {120, 40, 100}));  // (60, 220, 280) is the same rotation

    transform.SetLocalRotation(Quaternion::AngleAxis(90, Vector3::Up()));
    EXPECT_TRUE(Near(transform.LocalEuler(), {0, 90, 0}));
}

TEST_F(TransformTest, ChildFollowsItsParentAndKeepsItsPlaceWhenItLeaves) {
    SceneObject* car = SceneObject::Create("car");
    SceneObject* wheel = SceneObject::Create("wheel", car);
    wheel->Transform().SetLocalPosition({1, 0, 0});
    EXPECT_TRUE(Near(wheel->Transform().Position(), {1, 0, 0}));

    // The car moves up, turns to the right and doubles its size. So the wheel, which was 1 m to the right of
    // the car, is now 2 m behind it.
    car->Transform().SetPosition({0, 5, 0});
    car->Transform().SetEuler({0, 90, 0});
    car->Transform().SetLocalScale({2, 2, 2});
    EXPECT_TRUE(Near(wheel->Transform().Position(), {0, 5, -2}));
    EXPECT_TRUE(Near(wheel->Transform().PointToLocal(wheel->Transform().PointToWorld({3, 4, 5})), {3, 4, 5}));

    wheel->SetParent(nullptr);
    EXPECT_TRUE(Near(wheel->Transform().Position(), {0, 5, -2}));
    EXPECT_TRUE(Near(wheel->Transform().LocalScale(), {2, 2, 2}));

    // With `keepWorld` off, the same position now counts from the car.
    wheel->SetParent(car, /*keepWorld=*/false);
    EXPECT_TRUE(Near(wheel->Transform().LocalPosition(), {0, 5, -2}));
}

TEST_F(TransformTest, ObjectCannotMoveBelowItsOwnChild) {
    SceneObject* parent = SceneObject::Create("parent");
    parent->SetParent(SceneObject::Create("child", parent));
    EXPECT_EQ(parent->Parent(), nullptr);
}

TEST_F(TransformTest, ChildrenKeepTheirOrderWhenSomeAreDestroyedMovedOrAdded) {
    SceneObject* parent = SceneObject::Create("parent");
    std::vector<SceneObject*> children;  // each is named like its index
    for (int i = 0; i < 8; ++i) children.push_back(SceneObject::Create(std::to_string(i), parent));
    const auto joinNames = [&] {
        std::string all;
        for (size_t i = 0; i < parent->ChildCount(); ++i) all += parent->Child(i).Name();
        return all;
    };

    children[0]->Destroy();
    children[3]->Destroy();
    children[7]->Destroy();
    EXPECT_EQ(joinNames(), "12456");

    children[5]->SetSiblingIndex(0);
    children[1]->SetSiblingIndex(99);  // past the end, so it becomes the last one
    EXPECT_EQ(joinNames(), "52461");
    EXPECT_EQ(children[4]->SiblingIndex(), 2u);

    children[2]->Destroy();
    SceneObject::Create("8", parent);
    EXPECT_EQ(joinNames(), "54618");
    EXPECT_EQ(children[1]->SiblingIndex(), 3u);
}

/// Returns the first child with this name.
SceneObject* SearchAllChildren(const SceneObject& parent, const std::string& name) {
    for (size_t i = 0; i < parent.ChildCount(); ++i) {
        if (parent.Child(i).Name() == name) return &parent.Child(i);
    }
    return nullptr;
}

TEST_F(TransformTest, FindReturnsTheFirstOfManyChildrenWithTheSameName) {
    // With so many children, Find() uses a table of names. Random changes must keep this table correct.
    SceneObject* parent = SceneObject::Create("parent");
    std::mt19937 random(7);
    const auto anyName = [&] { return "n" + std::to_string(random() % 40); };
    for (int i = 0; i < 60; ++i) SceneObject::Create(anyName(), parent);
    for (int i = 0; i < 4000; ++i) {
        SceneObject& child = parent->Child(random() % parent->ChildCount());
        switch (random() % 5) {
            case 0:
                child.SetName(anyName());
                break;
            case 1:
                child.SetSiblingIndex(random() % parent->ChildCount());
                break;
            case 2:
                child.Destroy();
                break;
            case 3:
                SceneObject::Create(anyName(), parent);
                break;
            default:
                child.SetParent(nullptr);
                child.SetParent(parent);
                break;
        }
        if (parent->ChildCount() < 50) SceneObject::Create(anyName(), parent);

        const std::string name = anyName();
        ASSERT_EQ(parent->Find(name), SearchAllChildren(*parent, name)) << "after change " << i;
    }

    // A path can lead through any child with its first name, not only through the first one.
    SceneObject* last = SceneObject::Create("n1", parent);
    SceneObject::Create("inner", last);
    EXPECT_EQ(parent->Find("n1/inner"), &last->Child(0));
}

}  // namespace engine::test
