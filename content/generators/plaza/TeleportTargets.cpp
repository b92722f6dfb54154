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
constexpr float TargetHeight = 0.01f;
/// Layer of the targets. The teleport arc hits it, but rays that look for walls and floors don't.
constexpr const char* TargetLayer = "Ignore Raycast";

// ---- Free ground

/// A floor that is divided into square cells. Each cell is free or taken.
class Floor {
public:
    Floor(Vector3 low, Vector3 high)
        : m_low(low),
          m_columns(static_cast<int>((high.x - low.x) / CellSize)),
          m_rows(static_cast<int>((high.z - low.z) / CellSize)),
          m_taken(static_cast<size_t>(m_columns * m_rows), false) {}

    /// Marks the cells as taken in which people would walk into the surface. `place`: position and rotation
    /// of the surface on the town square.
    void MarkTaken(const Surface& surface, const Matrix& place) {
        for (size_t i = 0; i + 2 < surface.triangles.size(); i += 3) {
            Vector3 corners[3];
            for (size_t k = 0; k < 3; ++k)
                corners[k] = place.TransformPoint(surface.positions[surface.triangles[i + k]]);
            MarkBelowTriangle(corners[0], corners[1], corners[2]);
        }
    }

    /// Keeps only the cells that people can reach on foot from `start`, with some room around them. Marks all
    /// others as taken.
    void KeepReachable(Vector3 start) {
        std::vector<bool> reached(m_taken.size(), false);
        // Go from each reached cell to its four neighbours.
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

    /// Combines the free cells into few rectangles, and returns the lowest and the highest corner of each.
    /// Marks the cells as taken, so that no two rectangles overlap.
    std::vector<std::pair<Vector3, Vector3>> TakeFreeRectangles() {
        std::vector<std::pair<Vector3, Vector3>> rectangles;
        for (int row = 0; row < m_rows; ++row) {
            for (int column = 0; column < m_columns; ++column) {
                if (IsTaken(column, row)) continue;
                // Extend the rectangle to the right as far as possible, then by all rows that are free over
                // its whole width.
                int endColumn = column, endRow = row + 1;
                while (endColumn < m_columns && !IsTaken(endColumn, row)) ++endColumn;
                while (endRow < m_rows && IsRowFree(endRow, column, endColumn)) ++endRow;

                for (int z = row; z < endRow; ++z) {
                    for (int x = column; x < endColumn; ++x) m_taken[IndexAt(x, z)] = true;
                }
                rectangles.emplace_back(Corner(column, row), Corner(endColumn, endRow));
            }
        }
        return rectangles;
    }

private:
    /// Edge length of a cell, and free space that a person needs on all sides, in metres.
    static constexpr float CellSize = 0.25f, FreeRadius = 0.3f;
    /// Heights above the floor, in metres. People step over things that are lower than `StepHeight`, and walk
    /// below things that are higher than `HeadHeight`.
    static constexpr float StepHeight = 0.06f, HeadHeight = 2.0f;

    /// Marks the cells below a triangle as taken, unless people can pass the triangle.
    void MarkBelowTriangle(Vector3 a, Vector3 b, Vector3 c) {
        const auto [lowX, highX] = std::minmax({a.x, b.x, c.x});
        const auto [lowY, highY] = std::minmax({a.y, b.y, c.y});
        const auto [lowZ, highZ] = std::minmax({a.z, b.z, c.z});
        const bool canStepOver = highY < m_low.y + StepHeight;
        const bool canWalkBelow = lowY > m_low.y + HeadHeight;
        if (canStepOver || canWalkBelow) return;

        // The cells that the triangle can touch.
        const int left = std::max(Column(lowX), 0), right = std::min(Column(highX), m_columns - 1);
        const int near = std::max(Row(lowZ), 0), far = std::min(Row(highZ), m_rows - 1);
        const bool isOutside = left > right || near > far;
        if (isOutside) return;
        const bool isInOneCell = left == right && near == far;
        if (isInOneCell) {
            m_taken[IndexAt(left, near)] = true;
            return;
        }

        // A small triangle on the border between cells takes those in which its corners are.
        const float ab = Distance(a, b), bc = Distance(b, c), ca = Distance(c, a);
        const bool isSmall = std::max({ab, bc, ca}) < CellSize / 2;
        if (isSmall) {
            for (const Vector3& corner : {a, b, c}) {
                if (IsInside(Column(corner.x), Row(corner.z)))
                    m_taken[IndexAt(Column(corner.x), Row(corner.z))] = true;
            }
            return;
        }

        // Divide a large triangle across its longest side, and handle both halves. If that side isn't the one
        // from `a` to `b`, start again with the corners in another order.
        if (bc > ab && bc >= ca) {
            MarkBelowTriangle(b, c, a);
        } else if (ca > ab) {
            MarkBelowTriangle(c, a, b);
        } else {
            const Vector3 middle = (a + b) / 2;
            MarkBelowTriangle(a, middle, c);
            MarkBelowTriangle(middle, b, c);
        }
    }

    /// Returns whether a person can stand in the cell without touching anything.
    bool HasRoomAround(int x, int z) const {
        const int reach = static_cast<int>(std::ceil(FreeRadius / CellSize));
        for (int dx = -reach; dx <= reach; ++dx) {
            for (int dz = -reach; dz <= reach; ++dz) {
                const bool isNear = std::hypot(dx, dz) * CellSize <= FreeRadius;
                if (isNear && IsTaken(x + dx, z + dz)) return false;
            }
        }
        return true;
    }

    /// Returns whether the cells of a row are free, from column `left` up to, but not including, `right`.
    bool IsRowFree(int row, int left, int right) const {
        for (int column = left; column < right; ++column) {
            if (IsTaken(column, row)) return false;
        }
        return true;
    }

    int Column(float x) const { return static_cast<int>(std::floor((x - m_low.x) / CellSize)); }
    int Row(float z) const { return static_cast<int>(std::floor((z - m_low.z) / CellSize)); }
    Vector3 Corner(int x, int z) const {
        return {m_low.x + CellSize * static_cast<float>(x), m_low.y,
                m_low.z + CellSize * static_cast<float>(z)};
    }
    bool IsInside(int x, int z) const { return x >= 0 && z >= 0 && x < m_columns && z < m_rows; }
    size_t IndexAt(int x, int z) const { return static_cast<size_t>(z * m_columns + x); }
    /// Cells outside the floor count as taken.
    bool IsTaken(int x, int z) const { return !IsInside(x, z) || m_taken[IndexAt(x, z)]; }

    Vector3 m_low;
    int m_columns, m_rows;
    std::vector<bool> m_taken;
};

/// Returns the stalls, lantern poles and stage of the market, and their places. They aren't part of Square,
/// because the server places them. Its scene 10101.json has the same positions.
std::vector<std::pair<Prop, Matrix>> MarketProps() {
    const auto placeAt = [](float x, float z, float turn) {
        return Matrix::Compose({x, 0, z}, Quaternion::Euler({0, turn, 0}), Vector3::One());
    };
    std::vector<std::pair<Prop, Matrix>> props{{Stage(), placeAt(0, 14.4f, 0)}};
    for (const float side : {-1.0f, 1.0f}) {
        for (const float z : {-11.6f, -8.3f, -5.0f})
            props.emplace_back(StallFrame(), placeAt(4.6f * side, z, 90 * side));
        for (const float z : {-13.6f, -9.95f, -6.65f})
            props.emplace_back(LanternPole(), placeAt(3.9f * side, z, 0));
    }
    return props;
}

/// Returns a surface with the shape of a collider. Balls and pillars become upright cylinders.
Surface ColliderSurface(const PropCollider& collider) {
    const Vector3 half = collider.size / 2;
    if (collider.shape == PropCollider::Shape::Box)
        return Slab(collider.middle - half, collider.middle + half);
    const Vector3 foot = collider.middle - Vector3{0, half.y, 0};
    return Lathe({{half.x, 0}, {half.x, collider.size.y}}, /*sides=*/12).Move(foot);
}

/// Marks the cells of the floor where the prop is in people's way.
void MarkObstacle(Floor& floor, const Prop& prop, const Matrix& place) {
    for (const auto& [material, surface] : prop.parts) floor.MarkTaken(surface, place);
    // Colliders may be wider than the visible prop.
    for (const PropCollider& collider : prop.colliders) {
        const bool stopsPeople = !collider.isFloor && !collider.isOnlyForCamera;
        if (stopsPeople) floor.MarkTaken(ColliderSurface(collider), place);
    }
}

/// Marks the cells of the floor where any prop is in people's way, also those that the server places.
void MarkObstacles(Floor& floor, const Square& square) {
    for (const Placement& placement : square.placements) {
        const bool isAroundSquare = placement.prop == "LakeAndHills";  // so it's in nobody's way
        if (!isAroundSquare) MarkObstacle(floor, square.props.at(placement.prop), placement.ToMatrix());
    }
    for (const StreamedProp& streamedProp : square.streamedProps) {
        const Placement& placement = streamedProp.placement;
        MarkObstacle(floor, square.props.at(placement.prop), placement.ToMatrix());
    }
    for (const auto& [prop, place] : MarketProps()) MarkObstacle(floor, prop, place);
}

// ---- The template with the targets

/// Returns an object that the teleport arc can hit. `type`: name of its component, which says what happens
/// then.
JsonData TargetObject(const char* name, const char* type) {
    JsonData target = MakeObject(name);
    target["layer"] = TargetLayer;
    AddComponent(target, std::string("Telvo.APPFramework.InputSDK.") + type);
    return target;
}

void AddBoxCollider(JsonData& target, Vector3 low, Vector3 high) {
    AddCollider(target, {.middle = (low + high) / 2, .size = high - low});
}

/// Returns a target that covers the free cells of a floor, and writes its model. Users can teleport to any
/// point of it. The client shows the model only while a user aims the teleport arc.
JsonData TeleportArea(const char* name, Floor floor, const std::string& assets) {
    constexpr float Thickness = 0.2f;
    JsonData area = TargetObject(name, "TeleportArea");
    Surface visibleFloor;
    for (const auto& [low, high] : floor.TakeFreeRectangles()) {
        const Vector3 up{0, TargetHeight, 0}, size = high - low;
        AddBoxCollider(area, low - Vector3{0, Thickness, 0}, high + up);
        // The model is a little above the collider, and has no thickness.
        visibleFloor.Append(Panel(low + up * 2, {0, 0, size.z}, {size.x, 0, 0}));
    }

    const std::string model = "Models/Teleport/" + std::string(name) + ".glb";
    GltfFile::SaveMesh({{"TeleportAreaVisible", visibleFloor}}, name, assets + "/" + model);
    JsonData modelObject = MakeObject("Look");
    modelObject["template"] = AssetReference(model);
    area["children"].Add(std::move(modelObject));
    return area;
}

/// Returns an invisible wall right in front of a row of houses. It bends the teleport arc back to the ground,
/// so that users who aim at a house land in front of it.
JsonData TeleportWall(const char* name, Vector3 low, Vector3 high) {
    JsonData wall = TargetObject(name, "TeleportReflection");
    JsonData& reflection = wall["components"][0]["fields"];  // of the component TeleportReflection
    reflection["reflectType"] = "Foot";                      // users land at the foot of the wall
    // Distance from the wall at which users land. There they can stand with their backs to the wall, clear of
    // the things at its foot.
    reflection["reflectDist"] = 1.2f;
    AddComponent(wall, "engine.MeshRenderer");  // has no mesh, so the wall is invisible
    AddBoxCollider(wall, low, high);
    return wall;
}

/// Returns a target with a title. Users who choose it land exactly there. If it's locked, users see it but
/// can't teleport there.
JsonData TeleportPoint(const char* name, const char* title, Vector3 position, bool isLocked = false) {
    JsonData point = MakeObject(name, position);
    // Use the template parts/TeleportPoint.json. "with" has the values for it.
    point["part"] = "TeleportPoint";
    point["layer"] = TargetLayer;
    // Keep the target inactive until the user aims the teleport arc for the first time.
    point["active"] = false;
    point["with"]["title"] = title;
    point["with"]["locked"] = isLocked;
    return point;
}

/// Adds a TeleportWall() in front of each row of houses, except the town hall.
void AddTeleportWalls(JsonData& targets) {
    // The walls stand 3 cm in front of the houses.
    constexpr float WallDistance = 0.03f, WallHeight = 9, TownHallHalfWidth = 11;
    for (const float side : {-1.0f, 1.0f}) {
        // Returns the range of x on this side, the smaller value first.
        const auto across = [&](float from, float to) { return std::minmax({from * side, to * side}); };
        const auto [sideLow, sideHigh] = across(SideFront - WallDistance, SideFront);
        targets.Add(TeleportWall("SideHouses", {sideLow, 0, SouthFront}, {sideHigh, WallHeight, NorthFront}));
        const auto [lakeLow, lakeHigh] = across(LakeGapHalfWidth, SideFront);
        targets.Add(TeleportWall("LakeHouses", {lakeLow, 0, SouthFront},
                                 {lakeHigh, WallHeight, SouthFront + WallDistance}));
        const auto [terraceLow, terraceHigh] = across(TownHallHalfWidth, SideFront);
        targets.Add(TeleportWall("TerraceHouses", {terraceLow, TerraceHeight, NorthFront - WallDistance},
                                 {terraceHigh, WallHeight, NorthFront}));
    }
}

}  // namespace

/// Writes the template with the places on the town square to which headset users can teleport.
void WriteTeleportTargets(const Square& square, const std::string& assets) {
    Floor ground({-SideFront, 0, SouthFront}, {SideFront, 0, TerraceFront});
    Floor terrace({-SideFront, TerraceHeight, TerraceFront}, {SideFront, TerraceHeight, NorthFront});
    for (Floor* floor : {&ground, &terrace}) MarkObstacles(*floor, square);
    // Start at two places that are free: at the compass, and in front of the town hall.
    ground.KeepReachable({0, 0, CompassZ});
    terrace.KeepReachable({0, TerraceHeight, NorthFront - 4});

    JsonData targets = MakeObject("PlazaTargets");
    JsonData& children = targets["children"];
    children.Add(TeleportArea("Ground", std::move(ground), assets));
    children.Add(TeleportArea("Terrace", std::move(terrace), assets));
    AddTeleportWalls(children);
    children.Add(TeleportPoint("Fountain", "喷泉", {0, 0, FountainZ - 4.6f}));
    children.Add(TeleportPoint("Stage", "舞台", {0, 0, 10.4f}));
    children.Add(TeleportPoint("Cinema", "影院", {CinemaPlace.x, 0, CinemaPlace.z + 9.6f}));
    children.Add(TeleportPoint("Lake", "湖边", {0, 0, SouthFront + 2.2f}));
    // The town hall, which nobody can enter. The collider extends this target over the middle arch.
    JsonData door =
        TeleportPoint("TownHall", "市政厅", {0, TerraceHeight, NorthFront + 0.3f}, /*isLocked=*/true);
    AddBoxCollider(door, {-0.95f, 0, -0.4f}, {0.95f, 2.95f, 0.75f});
    children.Add(std::move(door));

    // Add this last. When it starts, it looks for the targets, which must exist by then.
    JsonData mover = MakeObject("MoveTeleport");
    mover["template"] = AssetReference("Assets/Arts/Prefabs/Teleport/MoveTeleport.prefab");
    children.Add(std::move(mover));
    engine::files::Write(assets + "/Assets/Arts/Prefabs/Teleport/PlazaTargets.prefab", targets.Write());
}

}  // namespace content
