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

/// Number of samples along each side of a pixel. A pixel's colour is the average of its samples, which makes
/// edges smooth.
constexpr int SamplesPerPixelSide = 4;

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
    Vector3 projected;  // x and y in samples (parts of a pixel), z is the distance from the camera
    Vector3 normal;
    Vector3 albedo;  // the share of red, green and blue light that the surface reflects
    float openness;  // the ambient occlusion: 1 for places that light reaches from everywhere

    ProjectedVertex operator*(float s) const { return {projected * s, normal * s, albedo * s, openness * s}; }
    ProjectedVertex operator+(const ProjectedVertex& o) const {
        return {projected + o.projected, normal + o.normal, albedo + o.albedo, openness + o.openness};
    }
};

/// Returns the colour of a point in the light of a photo studio: a large warm light from the left of the
/// picture (x > 0), a weak cool one from the right, and one from behind, which sets hair and shoulders off
/// from the background. `isEye`: whether the point is on an eye, which reflects a bright spot.
Vector3 LitColour(const ProjectedVertex& at, Vector3 toCamera, bool isEye) {
    const Vector3 normal = Unit(at.normal);
    const Vector3 key = Unit(Vector3{0.55f, 0.55f, 0.75f});
    const Vector3 fill = Unit(Vector3{-0.8f, 0.1f, 0.6f});
    const Vector3 behind = Unit(Vector3{-0.6f, 0.7f, -0.6f});

    // Large lights reach a little around the edges of things.
    const auto soft = [&](Vector3 towards) { return std::max((Dot(normal, towards) + 0.35f) / 1.35f, 0.0f); };
    const Vector3 ambient = Vector3{0.95f, 0.97f, 1.0f} * (0.48f + 0.12f * normal.y);
    Vector3 light = Vector3{1.0f, 0.93f, 0.84f} * (1.10f * soft(key)) +
                    Vector3{0.72f, 0.84f, 1.0f} * (0.22f * soft(fill)) + ambient;
    light = light * (0.35f + 0.65f * at.openness);
    Vector3 colour = at.albedo * light;

    // The light from behind shows only along the edges.
    const float facing = std::max(Dot(normal, toCamera), 0.0f);
    const float rim = std::pow(1 - facing, 3.0f) * std::max(Dot(normal, behind) + 0.3f, 0.0f);
    colour += (at.albedo + Vector3::One() * 0.06f) * (0.9f * rim);

    // Add the reflection of the key light.
    const float shine = std::max(Dot(normal, Unit(key + toCamera)), 0.0f);
    const float spot = isEye ? 0.9f * SmoothStep(0.985f, 0.993f, shine) : 0.05f * std::pow(shine, 24.0f);
    colour += Vector3::One() * (spot * at.openness);

    // Keep white cloth slightly darker than white, so that it stands out when the portrait is shown on white.
    const float brightest = std::max({colour.x, colour.y, colour.z});
    const float excess = std::max(brightest - 0.6f, 0.0f);
    return excess > 0 ? colour * ((0.6f + 0.3f * (1 - std::exp(-excess / 0.3f))) / brightest) : colour;
}

/// The picture that is being drawn: the colour of each sample (part of a pixel), and the sample's distance
/// from the camera as a depth buffer.
class RenderTarget {
public:
    explicit RenderTarget(int size)
        : m_size(size), m_colours(size_t(size) * size), m_distance(m_colours.size(), 1e9f) {}

    /// Draws the part of a triangle that nothing hides. `toCamera` and `isEye` are those of LitColour().
    void DrawTriangle(const ProjectedVertex& a, const ProjectedVertex& b, const ProjectedVertex& c,
                      Vector3 toCamera, bool isEye) {
        const float area = SignedArea(a.projected, b.projected, c.projected);
        const bool isInvisible = std::fabs(area) < 1e-6f;
        if (isInvisible) return;

        // Go through all samples in the rectangle around the triangle.
        const auto limit = [&](float value) {
            return std::clamp(static_cast<int>(std::floor(value)), 0, m_size - 1);
        };
        const int left = limit(std::min({a.projected.x, b.projected.x, c.projected.x}));
        const int right = limit(std::max({a.projected.x, b.projected.x, c.projected.x}));
        const int low = limit(std::min({a.projected.y, b.projected.y, c.projected.y}));
        const int high = limit(std::max({a.projected.y, b.projected.y, c.projected.y}));
        for (int y = low; y <= high; ++y) {
            for (int x = left; x <= right; ++x) {
                // The weights of the three corners at this sample (its barycentric coordinates). Outside the
                // triangle, one of them is negative.
                const Vector3 sample{x + 0.5f, y + 0.5f, 0};
                const float weightA = SignedArea(sample, b.projected, c.projected) / area;
                const float weightB = SignedArea(a.projected, sample, c.projected) / area;
                const float weightC = 1 - weightA - weightB;
                if (weightA < 0 || weightB < 0 || weightC < 0) continue;

                const ProjectedVertex at = a * weightA + b * weightB + c * weightC;
                const size_t i = size_t(y) * m_size + x;
                const bool isHidden = at.projected.z >= m_distance[i];
                if (isHidden) continue;
                m_distance[i] = at.projected.z;
                m_colours[i] = LitColour(at, toCamera, isEye);
            }
        }
    }

    /// Returns the colour of the sample in column `x` and row `y`, or null if nothing was drawn there.
    const Vector3* Find(int x, int y) const {
        const size_t i = size_t(y) * m_size + x;
        return m_distance[i] < 1e9f ? &m_colours[i] : nullptr;
    }

private:
    static float SignedArea(Vector3 a, Vector3 b, Vector3 c) {
        return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
    }

    const int m_size;  // width and height, in samples
    std::vector<Vector3> m_colours;
    std::vector<float> m_distance;
};

/// A camera at `position` that looks in the direction `ahead`.
struct PictureCamera {
    Vector3 position, ahead;
    float zoom;  // size of a metre at a distance of one metre, in samples
    float size;  // width and height of the picture, in samples

    Vector3 Right() const { return Unit(Cross({0, 1, 0}, ahead)); }
    Vector3 Up() const { return Cross(ahead, Right()); }
    /// Returns where a point appears in the picture: x and y in samples (parts of a pixel), and its distance
    /// from the camera in z.
    Vector3 Project(Vector3 p) const {
        const Vector3 way = p - position;
        const float distance = Dot(way, ahead);
        return {size / 2 + Dot(way, Right()) / distance * zoom, size / 2 + Dot(way, Up()) / distance * zoom,
                distance};
    }
};

/// Returns a camera at the height of the face, slightly to its side. `face`: positions of the face's
/// vertices. `size`: width and height of the picture, in samples.
PictureCamera PortraitCamera(const std::vector<Vector3>& face, float size) {
    constexpr float MetresInFront = 1.75f, MetresInPicture = 0.420f;
    const auto [low, high] =
        std::minmax_element(face.begin(), face.end(), [](Vector3 a, Vector3 b) { return a.y < b.y; });
    const Vector3 target{0, (low->y + high->y) / 2 - 0.018f, 0};
    const Vector3 position = target + Vector3{0.42f, 0.04f, MetresInFront};
    const float zoom = size * MetresInFront / MetresInPicture;
    return {position, Unit(target - position), zoom, size};
}

/// Returns a distant camera from which all parts together fill the picture, except for a margin. The camera
/// is `turn` degrees to the side of the object's front and `up` degrees above it. `size`: width and height of
/// the picture, in samples.
PictureCamera ObjectCamera(const std::vector<MeshPart>& parts, float turn, float up, float size) {
    constexpr float CameraDistance = 6;   // metres from the camera to the middle of the parts
    constexpr float FilledShare = 0.86f;  // of the picture's width or height
    const Vector3 ahead = Quaternion::Euler({-up, turn, 0}) * Vector3{0, 0, -1};
    // The real position, zoom and size are set below, when the parts have been measured.
    PictureCamera camera{.position = ahead * -CameraDistance, .ahead = ahead, .zoom = 1, .size = 0};

    // Measure the parts in the directions of the camera.
    Vector3 low = Vector3::One() * 1e9f, high = low * -1;
    for (const MeshPart& part : parts) {
        for (const Vector3& p : part.surface.positions) {
            const Vector3 inView{Dot(p, camera.Right()), Dot(p, camera.Up()), Dot(p, ahead)};
            low = {std::min(low.x, inView.x), std::min(low.y, inView.y), std::min(low.z, inView.z)};
            high = {std::max(high.x, inView.x), std::max(high.y, inView.y), std::max(high.z, inView.z)};
        }
    }

    const Vector3 middle = (low + high) * 0.5f;
    camera.position =
        camera.Right() * middle.x + camera.Up() * middle.y + ahead * (middle.z - CameraDistance);
    camera.zoom = size * FilledShare * CameraDistance / std::max(high.x - low.x, high.y - low.y);
    camera.size = size;
    return camera;
}

/// Draws all parts. Their colours come from their materials and vertex colours.
void DrawMeshes(const std::vector<MeshPart>& parts, RenderTarget& target, const PictureCamera& camera) {
    for (const MeshPart& part : parts) {
        const Surface& surface = part.surface;
        const bool isEye = part.material == "Eyes" || part.material == "Iris";
        const Vector3 materialColour = ToLinearColour(ColourOf(part.material));
        std::vector<ProjectedVertex> corners;
        for (size_t i = 0; i < surface.VertexCount(); ++i) {
            corners.push_back({.projected = camera.Project(surface.positions[i]),
                               .normal = surface.normals[i],
                               .albedo = materialColour * ToLinearColour(surface.colours[i]),
                               .openness = surface.colours[i].a});
        }
        for (size_t t = 0; t < surface.triangles.size(); t += 3) {
            target.DrawTriangle(corners[surface.triangles[t]], corners[surface.triangles[t + 1]],
                                corners[surface.triangles[t + 2]], camera.ahead * -1, isEye);
        }
    }
}

}  // namespace

/// Draws head and shoulders of a figure in front of a disc in the colour `background`, as a square picture.
/// The first of `parts` is the face. `size`: width and height of the picture, in pixels.
std::vector<Colour> DrawPortrait(std::vector<MeshPart> parts, Colour background, int size) {
    std::vector<Surface*> surfaces;
    for (MeshPart& part : parts) {
        MakeSmile(part);
        if (part.surface.colours.empty()) part.surface.Paint(Colour::White());
        surfaces.push_back(&part.surface);
    }
    BakeAmbientOcclusion(surfaces, /*reach=*/0.25f, /*onGround=*/false, /*rays=*/48);

    const int samplesPerRow = size * SamplesPerPixelSide;
    RenderTarget target(samplesPerRow);
    const std::vector<Vector3>& face = parts.front().surface.positions;
    DrawMeshes(parts, target, PortraitCamera(face, static_cast<float>(samplesPerRow)));

    // Average the samples of each pixel. Outside of the disc, the picture is transparent.
    constexpr float SamplesPerPixel = SamplesPerPixelSide * SamplesPerPixelSide;
    const Vector3 discColour = ToLinearColour(background);
    std::vector<Colour> picture;
    for (int y = 0; y < size; ++y) {
        for (int x = 0; x < size; ++x) {
            Vector3 sum;
            float covered = 0;
            for (int sample = 0; sample < SamplesPerPixelSide * SamplesPerPixelSide; ++sample) {
                const int column = x * SamplesPerPixelSide + sample % SamplesPerPixelSide;
                const int row = y * SamplesPerPixelSide + sample / SamplesPerPixelSide;
                // The position in the picture, from -1 to 1.
                const float u = (column + 0.5f) / samplesPerRow * 2 - 1;
                const float v = (row + 0.5f) / samplesPerRow * 2 - 1;
                const bool isOnDisc = std::hypot(u, v) < 0.97f;
                if (isOnDisc) ++covered;

                const Vector3* figure = target.Find(column, row);
                // The background is brighter behind the head than at its edge.
                sum += figure ? *figure : discColour * (1.12f - 0.30f * (u * u + (v - 0.2f) * (v - 0.2f)));
            }
            picture.push_back({ToStoredValue(sum.x / SamplesPerPixel), ToStoredValue(sum.y / SamplesPerPixel),
                               ToStoredValue(sum.z / SamplesPerPixel), covered / SamplesPerPixel});
        }
    }
    return picture;
}

/// Draws an object on a transparent background, as a square picture. The camera is `turn` degrees to the side
/// of the object's front and `up` degrees above it. `size`: width and height of the picture, in pixels.
std::vector<Colour> DrawObject(std::vector<MeshPart> parts, float turn, float up, int size) {
    std::vector<Surface*> surfaces;
    for (MeshPart& part : parts) surfaces.push_back(&part.surface);
    BakeAmbientOcclusion(surfaces, /*reach=*/0.12f, /*onGround=*/false, /*rays=*/48);

    const int samplesPerRow = size * SamplesPerPixelSide;
    RenderTarget target(samplesPerRow);
    DrawMeshes(parts, target, ObjectCamera(parts, turn, up, static_cast<float>(samplesPerRow)));

    std::vector<Colour> picture;
    for (int y = 0; y < size; ++y) {
        for (int x = 0; x < size; ++x) {
            Vector3 sum;
            float covered = 0;
            for (int sample = 0; sample < SamplesPerPixelSide * SamplesPerPixelSide; ++sample) {
                const int column = x * SamplesPerPixelSide + sample % SamplesPerPixelSide;
                const int row = y * SamplesPerPixelSide + sample / SamplesPerPixelSide;
                const Vector3* object = target.Find(column, row);
                if (!object) continue;
                sum += *object;
                ++covered;
            }
            // Average only the samples that show the object. The others make the pixel more transparent.
            if (covered > 0) sum = sum / covered;
            picture.push_back({ToStoredValue(sum.x), ToStoredValue(sum.y), ToStoredValue(sum.z),
                               covered / (SamplesPerPixelSide * SamplesPerPixelSide)});
        }
    }
    return picture;
}

}  // namespace content
