#include "content/generators/teleport/Marks.h"

#include <cmath>
#include <map>

#include "content/generators/gltf/GltfFile.h"
#include "content/generators/plaza/Textures.h"
#include "content/generators/shape/Solids.h"
#include "engine/device/Files.h"

namespace content {

namespace {

/// Thickness of all marks, in metres.
constexpr float Thickness = 0.02f;

/// Returns a flat ring that lies on the ground. `height`: height of its upper side.
Surface Ring(float inner, float outer, float height = Thickness) {
    return Lathe({{inner, 0}, {outer, 0}, {outer, height}, {inner, height}, {inner, 0}}, /*sides=*/48);
}

/// Returns a bar between two points in the x-y plane. It is visible from both sides.
Surface Stroke(Vector2 from, Vector2 to, float width) {
    const Vector2 along = to - from, side = Vector2{-along.y, along.x} * (width / 2 / along.Length());
    return Extrude({from - side, from + side, to + side, to - side}, -Thickness / 2, Thickness / 2);
}

/// Returns an arrow that points down, for targets in the same scene.
Surface MoveIcon() {
    Surface icon =
        Extrude({{-0.03f, 0}, {-0.03f, 0.14f}, {0.03f, 0.14f}, {0.03f, 0}}, -Thickness / 2, Thickness / 2);
    return icon.Append(Extrude({{0, -0.12f}, {-0.09f, 0}, {0.09f, 0}}, -Thickness / 2, Thickness / 2));
}

/// Returns an arrow that leads through a door, for targets in another scene.
Surface SwitchIcon() {
    // The door frame, which is open on the left, where the arrow enters.
    const Vector2 corners[] = {{0.02f, -0.12f}, {0.11f, -0.12f}, {0.11f, 0.14f}, {0.02f, 0.14f}};
    Surface icon;
    for (int i = 0; i < 3; ++i) icon.Append(Stroke(corners[i], corners[i + 1], 0.025f));

    // The arrow.
    icon.Append(Stroke({-0.14f, 0.01f}, {0, 0.01f}, 0.035f));
    return icon.Append(
        Extrude({{0.06f, 0.01f}, {-0.01f, -0.05f}, {-0.01f, 0.07f}}, -Thickness / 2, Thickness / 2));
}

/// Returns a padlock.
Surface LockedIcon() {
    Surface icon =
        Extrude({{-0.09f, -0.11f}, {-0.09f, 0.03f}, {0.09f, 0.03f}, {0.09f, -0.11f}}, -0.02f, 0.02f);

    // The shackle: two straight ends, and a half circle above them.
    std::vector<Vector3> shackle{{-0.055f, 0.02f, 0}};
    for (int i = 0; i <= 12; ++i) {
        const float angle = 3.1415927f * static_cast<float>(i) / 12;  // from 0 to half a circle
        shackle.push_back({-std::cos(angle) * 0.055f, 0.07f + std::sin(angle) * 0.055f, 0});
    }
    shackle.push_back({0.055f, 0.02f, 0});
    return icon.Append(Rod(shackle, /*radius=*/0.012f));
}

/// Returns a ring with a cross, for places to which users can't teleport.
Surface InvalidRing() {
    Surface ring = Ring(0.24f, 0.28f);
    for (const float angle : {45.0f, 135.0f}) {
        Surface bar = Slab({-0.24f, 0, -0.018f}, {0.24f, Thickness, 0.018f});
        bar.Transform(Matrix::Compose({}, Quaternion::Euler({0, angle, 0}), Vector3::One()));
        ring.Append(bar);
    }
    return ring;
}

/// Returns the colour of the mask at (u, v). During a teleport, the view darkens first where the mask is
/// bright. In the middle, the mask is black and the view stays clear.
Colour Mask(float u, float v) {
    const float distance = std::hypot(u - 0.5f, v - 0.5f) / 0.7071f;  // 1 in the corners
    const float brightness = engine::EaseInOut(engine::Clamp01((distance - 0.3f) / 0.7f));
    return {brightness, brightness, brightness, 1};
}

}  // namespace

void WriteTeleportMarks(const std::string& assets) {
    // Two rings, one in the other.
    Surface destination = Ring(0.34f, 0.38f);
    destination.Append(Ring(0.10f, 0.12f));

    const std::pair<const char*, Surface> marks[] = {
        {"Destination", destination}, {"Invalid", InvalidRing()},   {"Point", Ring(0.42f, 0.48f)},
        {"MoveIcon", MoveIcon()},     {"SwitchIcon", SwitchIcon()}, {"LockedIcon", LockedIcon()}};
    for (const auto& [name, surface] : marks) {
        // For teleport targets, this material is only a default: at runtime, they replace it by one whose
        // colour shows the target's state.
        const bool isInvalid = std::string_view(name) == "Invalid";
        const std::string material = isInvalid ? "TeleportReticleInvalid" : "TeleportReticle";
        GltfFile::SaveMesh({{material, Surface(surface).Paint(Colour::White())}}, name,
                           assets + "/Models/Teleport/" + name + ".glb");
    }

    engine::files::Write(assets + "/Pictures/Teleport/Mask.png", PaintPng(256, 256, Mask));
}

}  // namespace content
