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

    map.Set("b", 4);
    EXPECT_TRUE(map.Remove("a"));
    EXPECT_FALSE(map.Remove("a"));  // it's no longer there
    map["a"] = 5;

    EXPECT_THAT(map, ElementsAre(Pair("b", 4), Pair("c", 3), Pair("a", 5)));
}

TEST(OrderedMap, ValuesKeepTheirAddressesWhileOthersAreAddedAndRemoved) {
    OrderedMap<std::string, int> map{{"first", 1}, {"kept", 2}};
    const int* const kept = map.Find("kept");

    map.Remove("first");
    for (int i = 0; i < 100; ++i) map[Format("{0}", i)] = i;
    EXPECT_EQ(map.Find("kept"), kept);

    for (int i = 0; i < 100; ++i) map.Remove(Format("{0}", i));
    EXPECT_THAT(map, ElementsAre(Pair("kept", 2)));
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
        {{90, 0, 90}, Vector3::Right(), Vector3::Forward()},  // z turns right to up, then x that to forward
        {{90, 90, 0}, Vector3::Up(), Vector3::Right()},       // x turns up to forward, then y that to right
        {{0, 90, 90}, Vector3::Right(), Vector3::Up()},       // z turns right to up, where y leaves it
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
        // Every second rotation looks almost straight up or down. There, the other two angles turn about
        // almost the same axis.
        float x = degrees(random);
        const bool isAlmostVertical = i % 2 == 0;
        if (isAlmostVertical) x = (i % 4 ? 90 : -90) + x / 1440;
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

TEST(Quaternion, InverseTurnsBack) {
    const Quaternion turn = Quaternion::Euler({10, 20, 30});
    EXPECT_THAT(turn.Inverse() * (turn * Vector3{1, 2, 3}), Near(Vector3{1, 2, 3}, 1e-5f));
}

TEST(Quaternion, SlerpTakesTheShortWayAndStopsAtTheEnd) {
    const Quaternion start = Quaternion::Euler({0, 350, 0}), end = Quaternion::Euler({0, 30, 0});

    // The short way leads from 350 over 0 to 30 degrees. After a quarter of these 40 degrees, it's at 0.
    EXPECT_LT(Difference(Slerp(start, end, 0.25f), Quaternion()), 1e-5f);
    EXPECT_LT(Difference(Slerp(start, end, 7), end), 1e-5f);
}

TEST(Matrix, PointsAreScaledTurnedAndMovedButDirectionsAreNotMoved) {
    const Quaternion fromForwardToRight = Quaternion::Euler({0, 90, 0});
    const Matrix matrix = Matrix::Compose({10, 20, 30}, fromForwardToRight, {2, 2, 2});

    EXPECT_THAT(matrix.TransformPoint({0, 0, 1}), Near(Vector3{12, 20, 30}, 1e-5f));
    EXPECT_THAT(matrix.TransformDirection({0, 0, 1}), Near(Vector3{2, 0, 0}, 1e-5f));
}

TEST(Matrix, CombineGivesTheSameAsMultiplication) {
    const Matrix parent = Matrix::Compose({1, 2, 3}, Quaternion::Euler({0, 90, 0}), {2, 2, 2});
    const Matrix child = Matrix::Compose({4, -5, 6}, Quaternion::Euler({10, 20, 30}), {1, 0.5f, -3});

    Matrix combined;
    Combine(parent, child, combined);

    const Matrix product = parent * child;
    for (int i = 0; i < 16; ++i) EXPECT_NEAR(combined.m[i], product.m[i], 1e-5f) << i;
}

TEST(Matrix, MatrixTimesItsInverseIsTheIdentity) {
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
    // The scale 0 on the y axis can't be undone.
    const Matrix flat = Matrix::Compose({}, {}, {1, 0, 1});

    EXPECT_THAT(flat.Inverse().m, testing::Each(0.0f));
}

}  // namespace

namespace names {
struct Lamp {};
}  // namespace names

TEST(TypeName, TypeNameIsTheFullNameWithDots) {
    EXPECT_EQ(TypeName<names::Lamp>(), "engine.names.Lamp");
    EXPECT_EQ(TypeName<int>(), "int");
}

}  // namespace engine
