#include <gmock/gmock.h>

#include <random>

#include "engine/base/Matrix.h"
#include "engine/base/OrderedMap.h"
#include "engine/base/Text.h"
#include "engine/base/TypeName.h"

namespace engine {

void PrintTo(const Vector3& v, std::ostream* out) { *out << v.x << ' ' << v.y << ' ' << v.z; }

namespace {

using testing::ElementsAre;
using testing::Pair;

/// Matches a vector that is at most `distance` away from `expected`.
MATCHER_P2(Near, expected, distance, "") { return Distance(arg, expected) <= distance; }

/// Turns each axis by both rotations, and returns the largest distance between the two results.
float Difference(const Quaternion& a, const Quaternion& b) {
    float most = 0;
    for (const Vector3 axis : {Vector3::Right(), Vector3::Up(), Vector3::Forward()}) {
        most = std::max(most, Distance(a * axis, b * axis));
    }
    return most;
}

TEST(OrderedMap, KeysKeepTheirPlacesUntilTheyAreRemoved) {
    OrderedMap<std::string, int> map{{"b", 1}, {"a", 2}, {"c", 3}};
    int* const valueOfC = map.Find("c");
    map.Set("b", 4);
    EXPECT_TRUE(map.Remove("a"));
    EXPECT_FALSE(map.Remove("a"));  // it's no longer there

    // Values stay at their addresses while many others are added.
    for (int i = 0; i < 100; ++i) map[Format("{0}", i)] = i;
    EXPECT_EQ(map.Find("c"), valueOfC);
    for (int i = 0; i < 100; ++i) map.Remove(Format("{0}", i));

    // A key that is added again comes last.
    map["a"] = 5;
    EXPECT_THAT(map, ElementsAre(Pair("b", 4), Pair("c", 3), Pair("a", 5)));
}

TEST(OrderedMap, ChangesToACopyLeaveTheOriginalAlone) {
    OrderedMap<std::string, int> map{{"b", 1}, {"a", 2}};

    OrderedMap<std::string, int> copy = map;
    copy["b"] = 7;
    copy.Remove("a");

    EXPECT_THAT(map, ElementsAre(Pair("b", 1), Pair("a", 2)));
}

TEST(OrderedMap, BothMapsCanBeUsedAfterAMove) {
    OrderedMap<std::string, int> map{{"b", 1}, {"a", 2}};

    OrderedMap<std::string, int> moved = std::move(map);
    moved["a"] = 3;
    moved.Remove("b");
    EXPECT_THAT(moved, ElementsAre(Pair("a", 3)));

    map = {{"new", 1}};
    EXPECT_THAT(map, ElementsAre(Pair("new", 1)));

    // Move the content back. It replaces "new".
    map = std::move(moved);
    EXPECT_EQ(map.At("a"), 3);
    EXPECT_THROW(map.At("b"), std::out_of_range);
}

TEST(OrderedMap, RemoveAcceptsAReferenceToTheKeyThatItRemoves) {
    OrderedMap<std::string, int> map{{"a long key that lives on the heap", 1}, {"b", 2}};

    map.Remove(map.begin()->first);

    EXPECT_THAT(map, ElementsAre(Pair("b", 2)));
}

TEST(Quaternion, EulerTurnsAboutZThenXThenY) {
    const struct {
        Vector3 euler, from, to;
    } cases[] = {
        // One axis at a time
        {{90, 0, 0}, Vector3::Up(), Vector3::Forward()},
        {{0, 90, 0}, Vector3::Forward(), Vector3::Right()},
        {{0, 0, 90}, Vector3::Right(), Vector3::Up()},
        // Two axes: in the opposite order, the result would be another one.
        {{90, 0, 90}, Vector3::Right(), Vector3::Forward()},
        {{90, 90, 0}, Vector3::Up(), Vector3::Right()},
        {{0, 90, 90}, Vector3::Right(), Vector3::Up()},
    };
    for (const auto& c : cases) {
        EXPECT_THAT(Quaternion::Euler(c.euler) * c.from, Near(c.to, 1e-6f))
            << testing::PrintToString(c.euler);
    }
}

TEST(Quaternion, EulerAnglesGiveTheSameRotationAgain) {
    std::mt19937 random(7);
    std::uniform_real_distribution<float> degrees(-720, 720);
    for (int i = 0; i < 20000; ++i) {
        // Every second rotation looks up or down, at most half a degree (720 / 1440) from the vertical.
        // There, the other two angles turn about almost the same axis.
        const float x = i % 2 ? degrees(random) : (i % 4 ? 90 : -90) + degrees(random) / 1440;
        const Quaternion rotation = Quaternion::Euler({x, degrees(random), degrees(random)});

        const Vector3 read = rotation.EulerAngles();

        ASSERT_LT(Difference(Quaternion::Euler(read), rotation), 2e-4f) << testing::PrintToString(read);
        for (const float angle : {read.x, read.y, read.z}) ASSERT_TRUE(angle >= 0 && angle < 360) << angle;
    }
}

TEST(Quaternion, EulerAnglesAreReadAsValuesFrom0To360) {
    EXPECT_THAT(Quaternion::Euler({-30, 400, 10}).EulerAngles(), Near(Vector3{330, 40, 10}, 1e-3f));
}

/// Directions of several lengths. The first and the last are oblique, the others lie on an axis.
constexpr Vector3 Directions[] = {{1, 2, 3}, {0, 1, 0}, {0, -1, 0}, {0, 0, -1}, {-1, 0, 0}, {1, -5, 0.01f}};

TEST(Quaternion, LookRotationTurnsForwardToTheDirectionAndKeepsUpUpwards) {
    for (const Vector3 direction : Directions) {
        const Quaternion look = Quaternion::LookRotation(direction);

        EXPECT_THAT(look * Vector3::Forward(), Near(direction.Normalised(), 1e-5f));
        EXPECT_GE((look * Vector3::Up()).y, -1e-5f);
        EXPECT_THAT(look * (look.Inverse() * direction), Near(direction, 1e-5f));
    }
    // Without a direction, nothing is turned.
    EXPECT_EQ(Quaternion::LookRotation({}), Quaternion());
}

TEST(Quaternion, FromToTurnsTheFirstDirectionToTheSecond) {
    for (const Vector3 direction : Directions) {
        const Quaternion rotation = Quaternion::FromTo(Vector3::Forward() * 3, direction);

        EXPECT_THAT(rotation * Vector3::Forward(), Near(direction.Normalised(), 1e-5f));
    }
}

TEST(Quaternion, SlerpTakesTheShortWayAndStopsAtTheEnd) {
    const Quaternion a = Quaternion::Euler({0, 350, 0}), b = Quaternion::Euler({0, 30, 0});

    // It's 40 degrees from 350 to 30. A quarter of the way leads to 0.
    EXPECT_LT(Difference(Slerp(a, b, 0.25f), Quaternion()), 1e-5f);
    // 1 is the end of the way, so 7 is beyond it.
    EXPECT_LT(Difference(Slerp(a, b, 7), b), 1e-5f);
}

/// Makes everything twice as large, turns it to the right, and moves it by (1, 2, 3).
Matrix SampleMatrix() { return Matrix::Compose({1, 2, 3}, Quaternion::Euler({0, 90, 0}), {2, 2, 2}); }

TEST(Matrix, PointsAreScaledTurnedAndMovedButDirectionsAreNotMoved) {
    // (0, 0, 1) becomes (0, 0, 2) by the scale, (2, 0, 0) by the turn, and then it's moved.
    EXPECT_THAT(SampleMatrix().TransformPoint({0, 0, 1}), Near(Vector3{3, 2, 3}, 1e-5f));
    // (1, 0, 0) becomes (2, 0, 0) by the scale and (0, 0, -2) by the turn.
    EXPECT_THAT(SampleMatrix().TransformDirection({1, 0, 0}), Near(Vector3{0, 0, -2}, 1e-5f));
}

TEST(Matrix, CombineGivesTheSameAsMultiplication) {
    const Matrix parent = SampleMatrix();
    const Matrix child = Matrix::Compose({4, -5, 6}, Quaternion::Euler({10, 20, 30}), {1, 0.5f, -3});

    Matrix combined;
    Combine(parent, child, combined);

    const Matrix product = parent * child;
    for (int i = 0; i < 16; ++i) EXPECT_NEAR(combined.m[i], product.m[i], 1e-5f) << i;
}

TEST(Matrix, TimesItsInverseIsTheIdentity) {
    Matrix matrix = Matrix::Compose({4, -5, 6}, Quaternion::Euler({10, 20, 30}), {1, 0.5f, -3});
    // Change the last row too, as in a perspective projection.
    matrix.m[11] = 0.25f;
    matrix.m[15] = 2;

    const Matrix product = matrix * matrix.Inverse();

    for (int i = 0; i < 16; ++i) {
        const bool isOnDiagonal = i % 5 == 0;
        EXPECT_NEAR(product.m[i], isOnDiagonal ? 1 : 0, 1e-5f) << i;
    }
}

TEST(Matrix, InverseIsZeroIfThereIsNone) {
    const Matrix flat = Matrix::Compose({}, {}, {1, 0, 1});

    EXPECT_EQ(flat.Inverse().m[0], 0);
}

}  // namespace

namespace names {
template <typename T>
struct Box {};
struct Lamp {};
}  // namespace names

TEST(TypeName, IsTheFullNameWithDots) {
    EXPECT_EQ(TypeName<names::Lamp>(), "engine.names.Lamp");
    EXPECT_EQ(TypeName<int>(), "int");
}

}  // namespace engine
