#include "content/generators/plaza/Ground.h"

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Square.h"
#include "content/generators/shape/Cut.h"
#include "content/generators/shape/Field.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Openness.h"

namespace content {

namespace {

const Colour Sand{0.80f, 0.72f, 0.63f, 1};
const Colour Slate{0.46f, 0.45f, 0.47f, 1};
const Colour Rose{0.74f, 0.58f, 0.51f, 1};

constexpr float Slabs = 4.8f, Setts = 2.4f;  // metres that a picture covers

/// A ring of paving around the fountain; its slabs lie in circles.
Surface Ring(float from, float to, float metres) {
    constexpr int Sides = 60;
    const int rings = std::max(1, static_cast<int>(std::lround((to - from) / 1.4f)));
    // A whole number of pictures around the middle of the ring.
    const float repeats = std::max(1.0f, std::round(3.1415927f * (from + to) / metres));
    Surface ring;
    for (int r = 0; r <= rings; ++r) {
        const float radius = Lerp(from, to, static_cast<float>(r) / rings);
        for (int k = 0; k <= Sides; ++k) {
            const float turn = 6.2831853f * k / Sides;
            ring.Add({std::sin(turn) * radius, 0, FountainZ + std::cos(turn) * radius});
            ring.coordinates.push_back({repeats * k / Sides, radius / metres});
        }
    }
    for (int r = 0; r < rings; ++r) {
        for (int k = 0; k < Sides; ++k) {
            const auto at = static_cast<uint32_t>(r * (Sides + 1) + k);
            ring.AddQuad(at, at + Sides + 1, at + Sides + 2, at + 1);
        }
    }
    ring.normals.assign(ring.VertexCount(), {0, 1, 0});
    return ring;
}

/// A level rectangle in pieces of about a metre.
Surface Level(float x0, float x1, float z0, float z1, float height, float metres) {
    const auto pieces = [](float length) {
        return std::max(1, static_cast<int>(std::lround(length / 1.7f)));
    };
    Surface level =
        Panel({x0, height, z0}, {0, 0, z1 - z0}, {x1 - x0, 0, 0}, pieces(z1 - z0), pieces(x1 - x0));
    level.colours.clear();
    MapByPlace(level, metres);
    return level;
}

}  // namespace

Prop Ground(const std::vector<Surface>& around) {
    Prop ground{"Ground", {}};
    const auto paint = [](Surface surface, Colour colour) { return std::move(surface.Paint(colour)); };
    const float outer = 9.6f;
    const auto beyond = [&](Surface surface) {
        return Cut(std::move(surface), [&](Vector3 p) { return outer - std::hypot(p.x, p.z - FountainZ); })
            .first;
    };
    ground.Add("Paving", paint(Ring(2.9f, 5.6f, Slabs), Sand));
    ground.Add("Cobbles", paint(Ring(5.6f, 6.2f, Setts), Slate));
    ground.Add("Paving", paint(Ring(6.2f, 9.0f, Slabs), Rose));
    ground.Add("Cobbles", paint(Ring(9.0f, outer, Setts), Slate));

    // Fields of slabs between bands of dark setts, which run past the trees and the lamps.
    const float bands[] = {-24.9f, -16.2f, -11.4f, 11.4f, 16.2f, 24.9f}, half = 0.3f, south = -27,
                north = 22.4f;
    for (int i = 0; i < 5; ++i) {
        const float left = bands[i] + (i ? half : 0), right = bands[i + 1] - (i < 4 ? half : 0);
        const bool walk = i == 1 || i == 3;
        ground.Add(
            walk ? "Cobbles" : "Paving",
            paint(beyond(Level(left, right, south, north, 0, walk ? Setts : Slabs)), walk ? Rose : Sand));
        if (i > 0)
            ground.Add("Cobbles",
                       paint(Level(bands[i] - half, bands[i] + half, south, north, 0, Setts), Slate));
    }
    ground.Add("Paving", paint(Level(-34, 34, 22.0f, 36, TerraceHeight, Slabs), Sand));
    for (const float side : {-1.0f, 1.0f}) {
        // The terrace's wall beside the steps.
        Surface wall = Panel({11 * side, 0, 22}, {0, TerraceHeight, 0}, {14 * side, 0, 0}, 1, 12);
        wall.colours.clear();
        if (side < 0) wall.Flip();
        MapByPlace(wall, Slabs);
        ground.Add("Paving", paint(std::move(wall), Sand));
    }
    std::vector<Surface*> own;
    for (auto& [material, surface] : ground.parts) own.push_back(&surface);
    BakeOpenness(own, 2.5f, false, 40, around);
    return ground;
}

Prop LakeAndHills() {
    Prop backdrop{"LakeAndHills", {}};
    backdrop.Add("Lake", Panel({-420, -3.2f, -480}, {0, 0, 452}, {840, 0, 0}, 4, 4),
                 {0.20f, 0.30f, 0.38f, 1});
    // The quay below the railing.
    backdrop.Add("Stone", Panel({60, -3.4f, -27.05f}, {0, 3.4f, 0}, {-120, 0, 0}, 1, 8).Flip(),
                 {0.60f, 0.55f, 0.50f, 1});
    // Three rows of hills all around, each paler than the one before.
    for (int row = 0; row < 3; ++row) {
        const float away = 190 + 90.0f * row;
        const Colour near{0.36f, 0.36f, 0.42f, 1}, far{0.66f, 0.57f, 0.60f, 1};
        constexpr int Count = 90;
        Surface hills;
        for (int i = 0; i <= Count; ++i) {
            const float turn = 6.2831853f * i / Count, x = std::sin(turn), z = std::cos(turn);
            const float high = 12 + 11 * row + (9 + 6 * row) * Noise({x * 4 + row * 9, z * 4, row * 3.7f}) +
                               3 * Noise({x * 15, z * 15, row * 7.0f});
            hills.Add({x * away, -4, z * away});
            hills.Add({x * (away + 12), high, z * (away + 12)});
            if (i == 0) continue;
            const auto here = static_cast<uint32_t>(i * 2);
            hills.AddQuad(here - 2, here - 1, here + 1, here);
        }
        backdrop.Add("Haze", hills.Smooth().Paint(Lerp(near, far, row / 2.0f)));
    }
    return backdrop;
}

}  // namespace content
