#include "content/generators/plaza/TeleportTargets.h"

#include <algorithm>
#include <cmath>

#include "content/generators/SceneObjects.h"
#include "content/generators/gltf/GltfFile.h"
#include "content/generators/market/Stall.h"
#include "engine/device/Files.h"

namespace content {

using engine::JsonData;

namespace {

/// Height of the targets above the ground in metres. They are raised, so that the teleport arc hits them
/// before the ground.
constexpr float Lift = 0.01f;
/// Layer of the targets. The teleport arc hits it, but rays that look for walls and floors don't.
constexpr const char* Layer = "Ignore Raycast";

// ---- Free ground

/// A floor that is divided into squares. Each square is free or taken.
class Floor {
public:
    Floor(Vector3 low, Vector3 high)
        : m_low(low),
          m_columns(static_cast<int>((high.x - low.x) / Size)),
          m_rows(static_cast<int>((high.z - low.z) / Size)),
          m_taken(static_cast<size_t>(m_columns * m_rows), false) {}

    /// Marks squares as taken if people there would walk into the surface.
    void MarkTaken(const Surface& surface, const Matrix& place) {
        for (size_t i = 0; i + 2 < surface.triangles.size(); i += 3) {
            Vector3 corners[3];
            for (size_t k = 0; k < 3; ++k)
                corners[k] = place.TransformPoint(surface.positions[surface.triangles[i + k]]);
            MarkTaken(corners[0], corners[1], corners[2]);
        }
    }

    /// Keeps only the squares that people can reach on foot from `start`, with some room around them. Marks
    /// all others as taken.
    void KeepReachable(Vector3 start) {
        std::vector<bool> reached(m_taken.size(), false);
        // Go from each reached square to its four neighbours.
        std::vector<std::pair<int, int>> toVisit{{Column(start.x), Row(start.z)}};
        while (!toVisit.empty()) {
            const auto [x, z] = toVisit.back();
            toVisit.pop_back();
            if (!IsInside(x, z) || reached[IndexAt(x, z)] || !HasRoomAround(x, z)) continue;
            reached[IndexAt(x, z)] = true;
            for (const auto& [dx, dz] : {std::pair(1, 0), {-1, 0}, {0, 1}, {0, -1}})
                toVisit.emplace_back(x + dx, z + dz);
        }
        for (size_t i = 0; i < reached.size(); ++i) m_taken[i] = !reached[i];
    }

    /// Returns the free squares, combined into few rectangles, and marks them as taken.
    std::vector<std::pair<Vector3, Vector3>> TakeFreeRectangles() {
        std::vector<std::pair<Vector3, Vector3>> found;
        for (int z = 0; z < m_rows; ++z) {
            for (int x = 0; x < m_columns; ++x) {
                if (IsTaken(x, z)) continue;
                // Extend the rectangle to the right as far as possible, then by all rows that are free over
                // its whole width.
                int right = x, top = z + 1;
                while (right < m_columns && !IsTaken(right, z)) ++right;
                while (top < m_rows && IsRowFree(top, x, right)) ++top;

                for (int row = z; row < top; ++row) {
                    for (int i = x; i < right; ++i) m_taken[IndexAt(i, row)] = true;
                }
                found.emplace_back(Corner(x, z), Corner(right, top));
            }
        }
        return found;
    }

private:
    /// Edge length of a square, and free space that a person needs on all sides, in metres.
    static constexpr float Size = 0.25f, Room = 0.3f;
    /// Heights above the floor, in metres. People step over things that are lower than `Step`, and walk below
    /// things that are higher than `Head`.
    static constexpr float Step = 0.06f, Head = 2.0f;

    /// Marks the squares below a triangle as taken.
    void MarkTaken(Vector3 a, Vector3 b, Vector3 c) {
        const auto [lowX, highX] = std::minmax({a.x, b.x, c.x});
        const auto [lowY, highY] = std::minmax({a.y, b.y, c.y});
        const auto [lowZ, highZ] = std::minmax({a.z, b.z, c.z});
        const bool canPass = highY < m_low.y + Step || lowY > m_low.y + Head;
        if (canPass) return;

        // The squares that the triangle can touch.
        const int left = std::max(Column(lowX), 0), right = std::min(Column(highX), m_columns - 1);
        const int near = std::max(Row(lowZ), 0), far = std::min(Row(highZ), m_rows - 1);
        const bool isOutside = left > right || near > far;
        if (isOutside) return;
        const bool isOneSquare = left == right && near == far;
        if (isOneSquare) {
            m_taken[IndexAt(left, near)] = true;
            return;
        }

        // A small triangle on the border between squares takes those in which its corners are.
        const float ab = Distance(a, b), bc = Distance(b, c), ca = Distance(c, a);
        const bool isSmall = std::max({ab, bc, ca}) < Size / 2;
        if (isSmall) {
            for (const Vector3& corner : {a, b, c}) {
                if (IsInside(Column(corner.x), Row(corner.z)))
                    m_taken[IndexAt(Column(corner.x), Row(corner.z))] = true;
            }
            return;
        }

        // Divide the triangle across its longest side, and handle both halves. If that side isn't the one
        // from `a` to `b`, start again with the corners in another order.
        if (bc > ab && bc >= ca) {
            MarkTaken(b, c, a);
        } else if (ca > ab) {
            MarkTaken(c, a, b);
        } else {
            const Vector3 middle = (a + b) / 2;
            MarkTaken(a, middle, c);
            MarkTaken(middle, b, c);
        }
    }

    /// Returns whether a person can stand in the square without touching anything.
    bool HasRoomAround(int x, int z) const {
        const int reach = static_cast<int>(std::ceil(Room / Size));
        for (int dx = -reach; dx <= reach; ++dx) {
            for (int dz = -reach; dz <= reach; ++dz) {
                const bool isNear = std::hypot(dx, dz) * Size <= Room;
                if (isNear && IsTaken(x + dx, z + dz)) return false;
            }
        }
        return true;
    }

    /// Returns whether the squares of a row are free, from column `left` up to, but not including, `right`.
    bool IsRowFree(int row, int left, int right) const {
        for (int column = left; column < right; ++column) {
            if (IsTaken(column, row)) return false;
        }
        return true;
    }

    int Column(float x) const { return static_cast<int>(std::floor((x - m_low.x) / Size)); }
    int Row(float z) const { return static_cast<int>(std::floor((z - m_low.z) / Size)); }
    Vector3 Corner(int x, int z) const {
        return {m_low.x + Size * static_cast<float>(x), m_low.y, m_low.z + Size * static_cast<float>(z)};
    }
    bool IsInside(int x, int z) const { return x >= 0 && z >= 0 && x < m_columns && z < m_rows; }
    size_t IndexAt(int x, int z) const { return static_cast<size_t>(z * m_columns + x); }
    /// Squares outside the floor count as taken.
    bool IsTaken(int x, int z) const { return !IsInside(x, z) || m_taken[IndexAt(x, z)]; }

    Vector3 m_low;
    int m_columns, m_rows;
    std::vector<bool> m_taken;
};

/// Returns the stalls, lantern poles and stage of the market. They aren't part of Square, because the server
/// places them. Their positions are the same as in the server's description of the town square.
std::vector<std::pair<Prop, Matrix>> MarketProps() {
    const auto at = [](float x, float z, float turn) {
        return Matrix::Compose({x, 0, z}, Quaternion::Euler({0, turn, 0}), Vector3::One());
    };
    std::vector<std::pair<Prop, Matrix>> things{{Stage(), at(0, 14.4f, 0)}};
    for (const float side : {-1.0f, 1.0f}) {
        for (const float z : {-11.6f, -8.3f, -5.0f})
            things.emplace_back(StallFrame(), at(4.6f * side, z, 90 * side));
        for (const float z : {-13.6f, -9.95f, -6.65f})
            things.emplace_back(LanternPole(), at(3.9f * side, z, 0));
    }
    return things;
}

/// Returns a surface with the shape of a collider, which may be wider than the visible object.
Surface ColliderSurface(const PropCollider& collider) {
    const Vector3 half = collider.size / 2;
    if (collider.shape == PropCollider::Shape::Box)
        return Slab(collider.middle - half, collider.middle + half);
    const Vector3 foot = collider.middle - Vector3{0, half.y, 0};
    return Lathe({{half.x, 0}, {half.x, collider.size.y}}, 12).Move(foot);
}

/// Marks the squares as taken in which a prop stands.
void MarkObstacle(Floor& floor, const Prop& prop, const Matrix& place) {
    for (const auto& [material, surface] : prop.parts) floor.MarkTaken(surface, place);
    for (const PropCollider& collider : prop.colliders) {
        const bool stopsPeople = !collider.floor && !collider.isForCamera;
        if (stopsPeople) floor.MarkTaken(ColliderSurface(collider), place);
    }
}

void MarkObstacles(Floor& floor, const Square& square) {
    for (const Placement& placement : square.placements) {
        if (placement.prop != "LakeAndHills")
            MarkObstacle(floor, square.props.at(placement.prop), placement.ToMatrix());
    }
    for (const StreamedProp& streamedProp : square.streamedProps) {
        const Placement& placement = streamedProp.placement;
        MarkObstacle(floor, square.props.at(placement.prop), placement.ToMatrix());
    }
    for (const auto& [prop, place] : MarketProps()) MarkObstacle(floor, prop, place);
}

// ---- The template with the targets

JsonData TargetObject(const char* name, const char* type) {
    JsonData target = MakeObject(name);
    target["layer"] = Layer;
    AddComponent(target, std::string("Telvo.APPFramework.InputSDK.") + type);
    return target;
}

void AddBoxCollider(JsonData& target, Vector3 low, Vector3 high) {
    AddCollider(target, {.middle = (low + high) / 2, .size = high - low});
}

/// Returns a floor to which users can teleport, and writes its model. The model is visible only while a user
/// aims the teleport arc.
JsonData TeleportArea(const char* name, Floor floor, const std::string& assets) {
    constexpr float Thick = 0.2f;
    JsonData area = TargetObject(name, "TeleportArea");
    Surface shown;
    for (const auto& [low, high] : floor.TakeFreeRectangles()) {
        const Vector3 up{0, Lift, 0}, size = high - low;
        AddBoxCollider(area, low - Vector3{0, Thick, 0}, high + up);
        shown.Append(Panel(low + up * 2, {0, 0, size.z}, {size.x, 0, 0}));
    }

    const std::string model = "Models/Teleport/" + std::string(name) + ".glb";
    GltfFile::SaveMesh({{"TeleportAreaVisible", shown}}, name, assets + "/" + model);
    JsonData look = MakeObject("Look");
    look["template"] = AssetReference(model);
    area["children"].Add(std::move(look));
    return area;
}

/// Returns a wall right in front of a row of houses. It bends the teleport arc back to the ground.
JsonData TeleportWall(const char* name, Vector3 low, Vector3 high) {
    JsonData wall = TargetObject(name, "TeleportReflection");
    wall["components"][0]["fields"]["reflectType"] = "Foot";
    // Distance from the wall at which users land. There they can stand with their backs to the wall, clear of
    // the things at its foot.
    wall["components"][0]["fields"]["reflectDist"] = 1.2f;
    AddComponent(wall, "engine.MeshRenderer");
    AddBoxCollider(wall, low, high);
    return wall;
}

JsonData TeleportPoint(const char* name, const char* title, Vector3 position, bool locked = false) {
    JsonData point = MakeObject(name, position);
    point["part"] = "TeleportPoint";
    point["layer"] = Layer;
    // Keep the target inactive until the user aims the teleport arc for the first time.
    point["active"] = false;
    point["with"]["title"] = title;
    point["with"]["locked"] = locked;
    return point;
}

void AddWalls(JsonData& children) {
    // `Before`: distance by which the walls stand in front of the houses. `High`: their height. `Lake`: half
    // the width of the gap between the southern houses. `Hall`: half the width of the town hall.
    constexpr float Before = 0.03f, High = 9, Lake = 14, Hall = 11;
    for (const float side : {-1.0f, 1.0f}) {
        // Returns the range of x on this side, the smaller value first.
        const auto across = [&](float from, float to) { return std::minmax({from * side, to * side}); };
        const auto [front, back] = across(SideFront - Before, SideFront);
        children.Add(TeleportWall("SideHouses", {front, 0, SouthFront}, {back, High, NorthFront}));
        const auto [inner, outer] = across(Lake, SideFront);
        children.Add(TeleportWall("LakeHouses", {inner, 0, SouthFront}, {outer, High, SouthFront + Before}));
        const auto [near, far] = across(Hall, SideFront);
        children.Add(TeleportWall("TerraceHouses", {near, TerraceHeight, NorthFront - Before},
                                  {far, High, NorthFront}));
    }
}

}  // namespace

void WriteTeleportTargets(const Square& square, const std::string& assets) {
    Floor ground({-SideFront, 0, SouthFront}, {SideFront, 0, TerraceFront});
    Floor terrace({-SideFront, TerraceHeight, TerraceFront}, {SideFront, TerraceHeight, NorthFront});
    for (Floor* floor : {&ground, &terrace}) MarkObstacles(*floor, square);
    ground.KeepReachable({0, 0, CompassZ});
    terrace.KeepReachable({0, TerraceHeight, NorthFront - 4});

    JsonData targets = MakeObject("PlazaTargets");
    JsonData& children = targets["children"];
    children.Add(TeleportArea("Ground", std::move(ground), assets));
    children.Add(TeleportArea("Terrace", std::move(terrace), assets));
    AddWalls(children);
    children.Add(TeleportPoint("Fountain", "喷泉", {0, 0, FountainZ - 4.6f}));
    children.Add(TeleportPoint("Stage", "舞台", {0, 0, 10.4f}));
    children.Add(TeleportPoint("Cinema", "影院", {CinemaPlace.x, 0, CinemaPlace.z + 9.6f}));
    children.Add(TeleportPoint("Lake", "湖边", {0, 0, SouthFront + 2.2f}));
    // The town hall's middle door, behind the arches.
    JsonData door =
        TeleportPoint("TownHall", "市政厅", {0, TerraceHeight, NorthFront + 0.3f}, /*locked=*/true);
    AddBoxCollider(door, {-0.95f, 0, -0.4f}, {0.95f, 2.95f, 0.75f});
    children.Add(std::move(door));

    // Add this last. When it starts, it looks for the targets, which must exist by then.
    JsonData mover = MakeObject("MoveTeleport");
    mover["template"] = AssetReference("Assets/Arts/Prefabs/Teleport/MoveTeleport.prefab");
    children.Add(std::move(mover));
    engine::files::Write(assets + "/Assets/Arts/Prefabs/Teleport/PlazaTargets.prefab", targets.Write());
}

}  // namespace content
