#include "content/generators/figure/Portrait.h"

#include <algorithm>
#include <cmath>
#include <string_view>

#include "content/generators/Materials.h"
#include "content/generators/figure/Expressions.h"
#include "content/generators/shape/AmbientOcclusion.h"
#include "content/generators/shape/Field.h"

namespace content {

namespace {

/// Number of dots (samples) along each side of a pixel. A pixel's colour is the average of its dots, which
/// makes edges smooth.
constexpr int Fine = 4;

/// The expressions that make a smile, and how strong each is. They also turn the eyes to the camera.
constexpr struct {
    std::string_view name;
    float strength;
} SmileShapes[] = {{"mouthSmileLeft", 0.62f},   {"mouthSmileRight", 0.55f}, {"cheekSquintLeft", 0.35f},
                   {"cheekSquintRight", 0.35f}, {"browInnerUp", 0.25f},     {"eyeSquintLeft", 0.15f},
                   {"eyeSquintRight", 0.15f},   {"eyeLookInLeft", 0.4f},    {"eyeLookOutRight", 0.4f},
                   {"eyeWideLeft", 0.5f},       {"eyeWideRight", 0.5f}};

/// Converts a colour as it is stored in pictures to amounts of light, which can be added.
Vector3 ToLinearColour(Colour shown) {
    const auto light = [](float x) { return std::pow(x, 2.2f); };
    return {light(shown.r), light(shown.g), light(shown.b)};
}

/// Converts an amount of light back to a value that is stored in pictures.
float ToStoredValue(float light) { return std::pow(std::clamp(light, 0.0f, 1.0f), 1 / 2.2f); }

/// Adds the blend shapes of a smile to a part of the face. Parts without expressions stay as they are.
void MakeSmile(MeshPart& part) {
    for (size_t expression = 0; expression < part.positionOffsets.size(); ++expression) {
        for (const auto& [name, strength] : SmileShapes) {
            if (name != ExpressionName(static_cast<int>(expression))) continue;
            for (size_t vertex = 0; vertex < part.surface.VertexCount(); ++vertex) {
                part.surface.positions[vertex] += part.positionOffsets[expression][vertex] * strength;
                part.surface.normals[vertex] += part.normalOffsets[expression][vertex] * strength;
            }
        }
    }
}

/// A vertex as the camera sees it.
struct ProjectedVertex {
    Vector3 seen;  // x and y in dots (parts of a pixel), z is the distance from the camera
    Vector3 normal;
    Vector3 light;  // the share of red, green and blue light that the surface reflects
    float open;     // the ambient occlusion: 1 for places that light reaches from everywhere

    ProjectedVertex operator*(float s) const { return {seen * s, normal * s, light * s, open * s}; }
    ProjectedVertex operator+(const ProjectedVertex& o) const {
        return {seen + o.seen, normal + o.normal, light + o.light, open + o.open};
    }
};

/// Returns the colour of a point in the light of a photo studio: a large warm light from the left, a weak
/// cool one from the right, and one from behind, which sets hair and shoulders off from the background.
/// `wet`: whether the point is on an eye, which reflects a bright spot.
Vector3 LitColour(const ProjectedVertex& at, Vector3 camera, bool wet) {
    const Vector3 normal = Unit(at.normal);
    const Vector3 key = Unit(Vector3{0.55f, 0.55f, 0.75f});
    const Vector3 fill = Unit(Vector3{-0.8f, 0.1f, 0.6f});
    const Vector3 behind = Unit(Vector3{-0.6f, 0.7f, -0.6f});

    // Large lights reach a little around the edges of things.
    const auto soft = [&](Vector3 towards) { return std::max((Dot(normal, towards) + 0.35f) / 1.35f, 0.0f); };
    Vector3 light = Vector3{1.0f, 0.93f, 0.84f} * (1.10f * soft(key)) +
                    Vector3{0.72f, 0.84f, 1.0f} * (0.22f * soft(fill)) +
                    Vector3{0.95f, 0.97f, 1.0f} * (0.48f + 0.12f * normal.y);
    light = light * (0.35f + 0.65f * at.open);
    Vector3 sum = at.light * light;

    // The light from behind shows only along the edges.
    const float facing = std::max(Dot(normal, camera), 0.0f);
    const float rim = std::pow(1 - facing, 3.0f) * std::max(Dot(normal, behind) + 0.3f, 0.0f);
    sum += (at.light + Vector3::One() * 0.06f) * (0.9f * rim);

    // Add the reflection of the key light.
    const float shine = std::max(Dot(normal, Unit(key + camera)), 0.0f);
    const float spot = wet ? 0.9f * SmoothStep(0.985f, 0.993f, shine) : 0.05f * std::pow(shine, 24.0f);
    sum += Vector3::One() * (spot * at.open);

    // Keep white cloth slightly darker than white, so that it stands out when the portrait is shown on white.
    const float peak = std::max({sum.x, sum.y, sum.z});
    const float over = std::max(peak - 0.6f, 0.0f);
    return over > 0 ? sum * ((0.6f + 0.3f * (1 - std::exp(-over / 0.3f))) / peak) : sum;
}

/// The picture that is being drawn: the colour of each dot (part of a pixel), and the dot's distance from the
/// camera as a depth buffer.
class RenderTarget {
public:
    explicit RenderTarget(int side)
        : m_side(side), m_dots(size_t(side) * side), m_distance(m_dots.size(), 1e9f) {}

    void DrawTriangle(const ProjectedVertex& a, const ProjectedVertex& b, const ProjectedVertex& c,
                      Vector3 camera, bool wet) {
        const float area = SignedArea(a.seen, b.seen, c.seen);
        const bool isInvisible = std::fabs(area) < 1e-6f;
        if (isInvisible) return;

        // Go through all dots in the rectangle around the triangle.
        const auto limit = [&](float value) {
            return std::clamp(static_cast<int>(std::floor(value)), 0, m_side - 1);
        };
        const int left = limit(std::min({a.seen.x, b.seen.x, c.seen.x}));
        const int right = limit(std::max({a.seen.x, b.seen.x, c.seen.x}));
        const int low = limit(std::min({a.seen.y, b.seen.y, c.seen.y}));
        const int high = limit(std::max({a.seen.y, b.seen.y, c.seen.y}));
        for (int y = low; y <= high; ++y) {
            for (int x = left; x <= right; ++x) {
                // The weights of the three corners at this dot (its barycentric coordinates). Outside the
                // triangle, one of them is negative.
                const Vector3 dot{x + 0.5f, y + 0.5f, 0};
                const float ofA = SignedArea(dot, b.seen, c.seen) / area;
                const float ofB = SignedArea(a.seen, dot, c.seen) / area;
                const float ofC = 1 - ofA - ofB;
                if (ofA < 0 || ofB < 0 || ofC < 0) continue;

                const ProjectedVertex at = a * ofA + b * ofB + c * ofC;
                const size_t i = size_t(y) * m_side + x;
                const bool isHidden = at.seen.z >= m_distance[i];
                if (isHidden) continue;
                m_distance[i] = at.seen.z;
                m_dots[i] = LitColour(at, camera, wet);
            }
        }
    }

    /// Returns the colour of the dot in column `x` and row `y`, or null if nothing was drawn there.
    const Vector3* Find(int x, int y) const {
        const size_t i = size_t(y) * m_side + x;
        return m_distance[i] < 1e9f ? &m_dots[i] : nullptr;
    }

private:
    static float SignedArea(Vector3 a, Vector3 b, Vector3 c) {
        return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
    }

    const int m_side;
    std::vector<Vector3> m_dots;
    std::vector<float> m_distance;
};

/// A camera at `position` that looks in the direction `ahead`.
struct PictureCamera {
    Vector3 position, ahead;
    float zoom;  // size of a metre at a distance of one metre, in dots
    float side;

    Vector3 Right() const { return Unit(Cross({0, 1, 0}, ahead)); }
    Vector3 Up() const { return Cross(ahead, Right()); }
    /// Returns where a point appears in the picture: x and y in dots (parts of a pixel), and its distance
    /// from the camera in z.
    Vector3 Project(Vector3 p) const {
        const Vector3 way = p - position;
        const float distance = Dot(way, ahead);
        return {side / 2 + Dot(way, Right()) / distance * zoom, side / 2 + Dot(way, Up()) / distance * zoom,
                distance};
    }
};

/// Returns a camera at the height of the face, slightly to its side.
PictureCamera PortraitCamera(const std::vector<Vector3>& face, float side) {
    const auto [low, high] =
        std::minmax_element(face.begin(), face.end(), [](Vector3 a, Vector3 b) { return a.y < b.y; });
    const Vector3 target{0, (low->y + high->y) / 2 - 0.018f, 0};
    const Vector3 position = target + Vector3{0.42f, 0.04f, 1.75f};
    return {position, Unit(target - position), side * 1.75f / 0.420f, side};
}

/// Returns a distant camera from which all parts together fill the picture, except for a margin.
PictureCamera ObjectCamera(const std::vector<MeshPart>& parts, float turn, float up, float side) {
    constexpr float Far = 6;         // metres from the camera to the middle of the parts
    constexpr float Filled = 0.86f;  // share of the picture's width or height
    const Vector3 ahead = Quaternion::Euler({-up, turn, 0}) * Vector3{0, 0, -1};
    PictureCamera camera{.position = ahead * -Far, .ahead = ahead, .zoom = 1, .side = 0};

    // Measure the parts in the directions of the camera.
    Vector3 low = Vector3::One() * 1e9f, high = low * -1;
    for (const MeshPart& part : parts) {
        for (const Vector3& p : part.surface.positions) {
            const Vector3 seen{Dot(p, camera.Right()), Dot(p, camera.Up()), Dot(p, ahead)};
            low = {std::min(low.x, seen.x), std::min(low.y, seen.y), std::min(low.z, seen.z)};
            high = {std::max(high.x, seen.x), std::max(high.y, seen.y), std::max(high.z, seen.z)};
        }
    }

    const Vector3 middle = (low + high) * 0.5f;
    camera.position = camera.Right() * middle.x + camera.Up() * middle.y + ahead * (middle.z - Far);
    camera.zoom = side * Filled * Far / std::max(high.x - low.x, high.y - low.y);
    camera.side = side;
    return camera;
}

void DrawMeshes(const std::vector<MeshPart>& parts, RenderTarget& target, const PictureCamera& camera) {
    for (const MeshPart& part : parts) {
        const Surface& surface = part.surface;
        const bool isWet = part.material == "Eyes" || part.material == "Iris";
        const Vector3 tint = ToLinearColour(ColourOf(part.material));
        std::vector<ProjectedVertex> corners;
        for (size_t i = 0; i < surface.VertexCount(); ++i) {
            corners.push_back({camera.Project(surface.positions[i]), surface.normals[i],
                               tint * ToLinearColour(surface.colours[i]), surface.colours[i].a});
        }
        for (size_t t = 0; t < surface.triangles.size(); t += 3) {
            target.DrawTriangle(corners[surface.triangles[t]], corners[surface.triangles[t + 1]],
                                corners[surface.triangles[t + 2]], camera.ahead * -1, isWet);
        }
    }
}

}  // namespace

std::vector<Colour> DrawPortrait(std::vector<MeshPart> parts, Colour ground, int side) {
    std::vector<Surface*> surfaces;
    for (MeshPart& part : parts) {
        MakeSmile(part);
        if (part.surface.colours.empty()) part.surface.Paint(Colour::White());
        surfaces.push_back(&part.surface);
    }
    BakeAmbientOcclusion(surfaces, 0.25f, /*onGround=*/false, /*rays=*/48);

    const int dots = side * Fine;
    RenderTarget target(dots);
    DrawMeshes(parts, target, PortraitCamera(parts.front().surface.positions, static_cast<float>(dots)));

    // Average the dots of each pixel. The disc behind the figure cuts off everything outside of it.
    constexpr float DotsPerPixel = Fine * Fine;
    const Vector3 behind = ToLinearColour(ground);
    std::vector<Colour> picture;
    for (int y = 0; y < side; ++y) {
        for (int x = 0; x < side; ++x) {
            Vector3 sum;
            float covered = 0;
            for (int dot = 0; dot < Fine * Fine; ++dot) {
                const int column = x * Fine + dot % Fine, row = y * Fine + dot / Fine;
                // The position in the picture, from -1 to 1.
                const float u = (column + 0.5f) / dots * 2 - 1, v = (row + 0.5f) / dots * 2 - 1;
                const bool isOnDisc = std::hypot(u, v) < 0.97f;
                if (isOnDisc) ++covered;

                const Vector3* seen = target.Find(column, row);
                // The background is brighter behind the head than at its edge.
                sum += seen ? *seen : behind * (1.12f - 0.30f * (u * u + (v - 0.2f) * (v - 0.2f)));
            }
            picture.push_back({ToStoredValue(sum.x / DotsPerPixel), ToStoredValue(sum.y / DotsPerPixel),
                               ToStoredValue(sum.z / DotsPerPixel), covered / DotsPerPixel});
        }
    }
    return picture;
}

std::vector<Colour> DrawObject(std::vector<MeshPart> parts, float turn, float up, int side) {
    std::vector<Surface*> surfaces;
    for (MeshPart& part : parts) surfaces.push_back(&part.surface);
    BakeAmbientOcclusion(surfaces, 0.12f, /*onGround=*/false, /*rays=*/48);

    const int dots = side * Fine;
    RenderTarget target(dots);
    DrawMeshes(parts, target, ObjectCamera(parts, turn, up, static_cast<float>(dots)));

    std::vector<Colour> picture;
    for (int y = 0; y < side; ++y) {
        for (int x = 0; x < side; ++x) {
            Vector3 sum;
            float covered = 0;
            for (int dot = 0; dot < Fine * Fine; ++dot) {
                const Vector3* seen = target.Find(x * Fine + dot % Fine, y * Fine + dot / Fine);
                if (!seen) continue;
                sum += *seen;
                ++covered;
            }
            if (covered > 0) sum = sum / covered;
            picture.push_back(
                {ToStoredValue(sum.x), ToStoredValue(sum.y), ToStoredValue(sum.z), covered / (Fine * Fine)});
        }
    }
    return picture;
}

}  // namespace content
