#include "content/generators/plaza/Targets.h"

#include <algorithm>
#include <cmath>

#include "content/generators/SceneObjects.h"
#include "content/generators/gltf/GltfFile.h"
#include "content/generators/market/Stall.h"
#include "engine/device/Files.h"

namespace content {

using engine::JsonData;

namespace {

/// Above the ground, so that the arc meets the target first.
constexpr float Lift = 0.01f;
/// The arc finds targets here, and whoever looks for walls and floors doesn't.
constexpr const char* Layer = "Ignore Raycast";

// ---- Where nothing stands

/// A floor in squares, each free or not.
class Floor {
public:
    Floor(Vector3 low, Vector3 high)
        : m_low(low),
          m_columns(static_cast<int>((high.x - low.x) / Size)),
          m_rows(static_cast<int>((high.z - low.z) / Size)),
          m_taken(static_cast<size_t>(m_columns * m_rows), false) {}

    /// Takes the squares below what people would walk into.
    void Block(const Surface& surface, const Matrix& place) {
        for (size_t i = 0; i + 2 < surface.triangles.size(); i += 3) {
            Vector3 corners[3];
            for (size_t k = 0; k < 3; ++k)
                corners[k] = place.Point(surface.positions[surface.triangles[i + k]]);
            Block(corners[0], corners[1], corners[2]);
        }
    }

    /// Keeps only what one can reach on foot from there, with some room around people.
    void Settle(Vector3 start) {
        std::vector<bool> free(m_taken.size(), false);
        const int reach = static_cast<int>(std::ceil(Room / Size));
        const auto isFree = [&](int x, int z) {
            for (int dx = -reach; dx <= reach; ++dx) {
                for (int dz = -reach; dz <= reach; ++dz) {
                    if (std::hypot(dx, dz) * Size <= Room && Taken(x + dx, z + dz)) return false;
                }
            }
            return true;
        };
        std::vector<std::pair<int, int>> open{{Column(start.x), Row(start.z)}};
        while (!open.empty()) {
            const auto [x, z] = open.back();
            open.pop_back();
            if (!Within(x, z) || free[At(x, z)] || !isFree(x, z)) continue;
            free[At(x, z)] = true;
            for (const auto& [dx, dz] : {std::pair(1, 0), {-1, 0}, {0, 1}, {0, -1}})
                open.emplace_back(x + dx, z + dz);
        }
        for (size_t i = 0; i < free.size(); ++i) m_taken[i] = !free[i];
    }

    /// The free squares as few rectangles; takes them all.
    std::vector<std::pair<Vector3, Vector3>> TakeRectangles() {
        std::vector<std::pair<Vector3, Vector3>> found;
        for (int z = 0; z < m_rows; ++z) {
            for (int x = 0; x < m_columns; ++x) {
                if (Taken(x, z)) continue;
                int right = x, top = z + 1;
                while (right < m_columns && !Taken(right, z)) ++right;
                const auto rowFree = [&](int row) {
                    for (int i = x; i < right; ++i) {
                        if (Taken(i, row)) return false;
                    }
                    return true;
                };
                while (top < m_rows && rowFree(top)) ++top;
                for (int row = z; row < top; ++row) {
                    for (int i = x; i < right; ++i) m_taken[At(i, row)] = true;
                }
                found.emplace_back(Corner(x, z), Corner(right, top));
            }
        }
        return found;
    }

private:
    static constexpr float Size = 0.25f, Room = 0.3f;
    /// Steps over what is lower, and walks below what is higher.
    static constexpr float Step = 0.06f, Head = 2.0f;

    void Block(Vector3 a, Vector3 b, Vector3 c) {
        const auto [lowX, highX] = std::minmax({a.x, b.x, c.x});
        const auto [lowY, highY] = std::minmax({a.y, b.y, c.y});
        const auto [lowZ, highZ] = std::minmax({a.z, b.z, c.z});
        if (highY < m_low.y + Step || lowY > m_low.y + Head) return;
        const int left = std::max(Column(lowX), 0), right = std::min(Column(highX), m_columns - 1);
        const int near = std::max(Row(lowZ), 0), far = std::min(Row(highZ), m_rows - 1);
        if (left > right || near > far) return;
        if (left == right && near == far) {
            m_taken[At(left, near)] = true;
            return;
        }
        // Half of it at a time, across the longest side.
        const float ab = Distance(a, b), bc = Distance(b, c), ca = Distance(c, a);
        if (std::max({ab, bc, ca}) < Size / 2) {
            for (const Vector3& corner : {a, b, c}) {
                if (Within(Column(corner.x), Row(corner.z)))
                    m_taken[At(Column(corner.x), Row(corner.z))] = true;
            }
            return;
        }
        if (bc > ab && bc >= ca) return Block(b, c, a);
        if (ca > ab) return Block(c, a, b);
        const Vector3 middle = (a + b) / 2;
        Block(a, middle, c);
        Block(middle, b, c);
    }

    int Column(float x) const { return static_cast<int>(std::floor((x - m_low.x) / Size)); }
    int Row(float z) const { return static_cast<int>(std::floor((z - m_low.z) / Size)); }
    Vector3 Corner(int x, int z) const {
        return {m_low.x + Size * static_cast<float>(x), m_low.y, m_low.z + Size * static_cast<float>(z)};
    }
    bool Within(int x, int z) const { return x >= 0 && z >= 0 && x < m_columns && z < m_rows; }
    size_t At(int x, int z) const { return static_cast<size_t>(z * m_columns + x); }
    bool Taken(int x, int z) const { return !Within(x, z) || m_taken[At(x, z)]; }

    Vector3 m_low;
    int m_columns, m_rows;
    std::vector<bool> m_taken;
};

/// What the server puts on the square, as its description of the space says.
std::vector<std::pair<Prop, Matrix>> Market() {
    const auto at = [](float x, float z, float turn) {
        return Matrix::Place({x, 0, z}, Quaternion::Euler({0, turn, 0}), Vector3::One());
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

/// What stops people may be wider than what they see.
Surface Shape(const Solid& solid) {
    const Vector3 half = solid.size / 2;
    if (solid.shape == Solid::Shape::Box) return Slab(solid.middle - half, solid.middle + half);
    const Vector3 foot = solid.middle - Vector3{0, half.y, 0};
    return Lathe({{half.x, 0}, {half.x, solid.size.y}}, 12).Move(foot);
}

void BlockAll(Floor& floor, const Square& square) {
    const auto block = [&](const Prop& prop, const Matrix& place) {
        for (const auto& [material, surface] : prop.parts) floor.Block(surface, place);
        for (const Solid& solid : prop.solids) {
            if (!solid.floor && !solid.hangs) floor.Block(Shape(solid), place);
        }
    };
    for (const Placement& placement : square.placements) {
        if (placement.prop != "LakeAndHills") block(square.props.at(placement.prop), placement.Place());
    }
    for (const StreamedPiece& piece : square.pieces)
        block(square.props.at(piece.placement.prop), piece.placement.Place());
    for (const auto& [prop, place] : Market()) block(prop, place);
}

// ---- The template

JsonData Target(const char* name, const char* type) {
    JsonData target = Object(name);
    target["layer"] = Layer;
    AddComponent(target, std::string("Telvo.APPFramework.InputSDK.") + type);
    return target;
}

void AddBox(JsonData& target, Vector3 low, Vector3 high) {
    AddCollider(target, {.middle = (low + high) / 2, .size = high - low});
}

/// A floor to land on, seen only while somebody aims at it.
JsonData Area(const char* name, Floor floor, const std::string& assets) {
    constexpr float Thick = 0.2f;
    JsonData area = Target(name, "TeleportArea");
    Surface shown;
    for (const auto& [low, high] : floor.TakeRectangles()) {
        const Vector3 up{0, Lift, 0}, size = high - low;
        AddBox(area, low - Vector3{0, Thick, 0}, high + up);
        shown.Append(Panel(low + up * 2, {0, 0, size.z}, {size.x, 0, 0}));
    }
    const std::string model = "Models/Teleport/" + std::string(name) + ".glb";
    GltfFile::SaveProp({{"TeleportAreaVisible", shown}}, name, assets + "/" + model);
    JsonData look = Object("Look");
    look["template"] = Asset(model);
    area["children"].Add(std::move(look));
    return area;
}

/// Right before the fronts of a row of houses.
JsonData Wall(const char* name, Vector3 low, Vector3 high) {
    JsonData wall = Target(name, "TeleportReflection");
    wall["components"][0]["fields"]["reflectType"] = "Foot";
    // Far enough to stand with one's back to the wall, beside what lies at its foot.
    wall["components"][0]["fields"]["reflectDist"] = 1.2f;
    AddComponent(wall, "engine.MeshRenderer");
    AddBox(wall, low, high);
    return wall;
}

JsonData Point(const char* name, const char* title, Vector3 place, bool locked = false) {
    JsonData point = Object(name, place);
    point["part"] = "TeleportPoint";
    point["layer"] = Layer;
    // Until somebody aims for the first time.
    point["active"] = false;
    point["with"]["title"] = title;
    point["with"]["locked"] = locked;
    return point;
}

void AddWalls(JsonData& children) {
    constexpr float Before = 0.03f, High = 9, Lake = 14;
    for (const float side : {-1.0f, 1.0f}) {
        const auto across = [&](float from, float to) { return std::minmax({from * side, to * side}); };
        const auto [front, back] = across(SideFront - Before, SideFront);
        children.Add(Wall("SideHouses", {front, 0, SouthFront}, {back, High, NorthFront}));
        const auto [inner, outer] = across(Lake, SideFront);
        children.Add(Wall("LakeHouses", {inner, 0, SouthFront}, {outer, High, SouthFront + Before}));
        const auto [near, far] = across(11, SideFront);
        children.Add(
            Wall("TerraceHouses", {near, TerraceHeight, NorthFront - Before}, {far, High, NorthFront}));
    }
}

}  // namespace

void WriteTargets(const Square& square, const std::string& assets) {
    Floor ground({-SideFront, 0, SouthFront}, {SideFront, 0, TerraceFront});
    Floor terrace({-SideFront, TerraceHeight, TerraceFront}, {SideFront, TerraceHeight, NorthFront});
    for (Floor* floor : {&ground, &terrace}) BlockAll(*floor, square);
    ground.Settle({0, 0, CompassZ});
    terrace.Settle({0, TerraceHeight, NorthFront - 4});

    JsonData targets = Object("PlazaTargets");
    JsonData& children = targets["children"];
    children.Add(Area("Ground", std::move(ground), assets));
    children.Add(Area("Terrace", std::move(terrace), assets));
    AddWalls(children);
    children.Add(Point("Fountain", "喷泉", {0, 0, FountainZ - 4.6f}));
    children.Add(Point("Stage", "舞台", {0, 0, 10.4f}));
    children.Add(Point("Cinema", "影院", {CinemaPlace.x, 0, CinemaPlace.z + 9.6f}));
    children.Add(Point("Lake", "湖边", {0, 0, SouthFront + 2.2f}));
    // Its door is the middle one behind the arches.
    JsonData door = Point("TownHall", "市政厅", {0, TerraceHeight, NorthFront + 0.3f}, true);
    AddBox(door, {-0.95f, 0, -0.4f}, {0.95f, 2.95f, 0.75f});
    children.Add(std::move(door));

    // Last, so that the targets are there when it looks for them.
    JsonData mover = Object("MoveTeleport");
    mover["template"] = Asset("Assets/Arts/Prefabs/Teleport/MoveTeleport.prefab");
    children.Add(std::move(mover));
    engine::files::Write(assets + "/Assets/Arts/Prefabs/Teleport/PlazaTargets.prefab", targets.Write());
}

}  // namespace content
