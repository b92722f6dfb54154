#include "engine/render/frame/ViewData.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Light.h"
#include "engine/render/frame/DrawWorld.h"
#include "engine/scene/Application.h"

namespace engine {

namespace {

// Factors that convert Light::intensity to the shaders' unit: the light that leaves a white surface. With
// these factors, white surfaces look white at noon if the sun's intensity is 1.
constexpr float SunStrength = 2.6f;
constexpr float LampStrength = 2.6f;

/// Converts a colour value from gamma to linear: colours are chosen as they look on the screen, but only
/// linear light can be added up.
float ToLinear(float screen) { return std::pow(std::max(screen, 0.0f), 2.2f); }
Vector4 ToLinear(Colour colour, float strength, float w) {
    return {ToLinear(colour.r) * strength, ToLinear(colour.g) * strength, ToLinear(colour.b) * strength, w};
}

/// Returns a lamp's data for shaders. `share`: brightness factor from 0 to 1.
ViewData::Lamp MakeLampData(const Light& light, Vector3 position, float share) {
    const float range = std::max(light.range, 0.01f);
    ViewData::Lamp lamp;
    lamp.place = {position.x, position.y, position.z, 1 / (range * range)};
    // For each point, shaders multiply the light by a factor from 0 to 1: the dot product of `direction` and
    // the direction from the lamp to the point, minus `colour.w`. Without a direction and with -1 as
    // `colour.w`, this is 1 for all points, so the light shines to all sides.
    lamp.colour = ToLinear(light.colour, light.intensity * LampStrength * share, -1);

    if (light.kind == LightKind::Spot) {
        // The light fades out from 70% of the angle to its edge: the factor is 1 at 70%, and 0 at the edge.
        const float halfAngle = light.angle * 0.5f * DegreesToRadians;
        const float edge = std::cos(halfAngle);
        const float steepness = 1 / std::max(std::cos(halfAngle * 0.7f) - edge, 1e-4f);
        const Vector3 forward = light.Transform().Forward() * steepness;
        lamp.direction = {forward.x, forward.y, forward.z, 0};
        lamp.colour.w = edge * steepness;
    }

    // Shaders need this to limit the light on surfaces right beside the lamp.
    lamp.direction.w = 1 / std::max({lamp.colour.x, lamp.colour.y, lamp.colour.z, 1e-4f});
    return lamp;
}

/// Returns a sky with the default values, for scenes without one.
const Sky& DefaultSky() {
    static const Sky& sky = *new Sky;
    return sky;
}

}  // namespace

Frustum ExtractFrustum(const Matrix& m) {
    // A point is visible if its projected x, y and z lie between -w and w. So each pair of planes is the last
    // row of the matrix plus and minus one of the others.
    const auto row = [&](int i) { return Vector4{m.m[i], m.m[4 + i], m.m[8 + i], m.m[12 + i]}; };
    const Vector4 w = row(3);
    Frustum planes;
    for (int i = 0; i < 6; ++i) {
        const Vector4 p = w + row(i / 2) * (i % 2 == 0 ? 1.0f : -1.0f);
        const float length = Vector3{p.x, p.y, p.z}.Length();
        planes[static_cast<size_t>(i)] = {Vector3{p.x, p.y, p.z} / length, p.w / length};
    }
    return planes;
}

void Lighting::ChooseLights(Vector3 viewer) {
    sun = nullptr;
    lampCount = 0;
    // `worth`: how much each chosen lamp matters to the viewer. `bestLeftOut`: the same for the best lamp
    // that wasn't chosen.
    std::array<float, ViewData::MostLamps> worth{};
    float bestLeftOut = 0;
    for (const Light* light : DrawWorld::Get().lights) {
        // The sun is the strongest directional light.
        if (light->kind == LightKind::Directional) {
            if (!sun || light->intensity > sun->intensity) sun = light;
            continue;
        }

        const Vector3 position = light->Transform().Position();
        const float distance = std::max(0.0f, Distance(position, viewer) - light->range);
        const float lampWorth = light->intensity * light->range / (1 + distance * distance);

        // Keep the list sorted by worth. If it's full, the lamp with the lowest worth drops out.
        size_t at = lampCount;
        while (at > 0 && worth[at - 1] < lampWorth) --at;
        const bool isFull = lampCount == lamps.size();
        if (isFull) bestLeftOut = std::max(bestLeftOut, std::min(lampWorth, worth.back()));
        if (at == lamps.size()) continue;

        lampCount = std::min(lampCount + 1, lamps.size());
        for (size_t i = lampCount - 1; i > at; --i) {
            lamps[i] = lamps[i - 1];
            places[i] = places[i - 1];
            worth[i] = worth[i - 1];
        }
        lamps[at] = light;
        places[at] = position;
        worth[at] = lampWorth;
    }

    // Dim lamps that are hardly worth more than the best one left out, so that no lamp appears or disappears
    // suddenly. A lamp has its full brightness if it's worth this many times as much.
    constexpr float FullBrightnessRatio = 1.3f;
    for (size_t i = 0; i < lampCount; ++i)
        shares[i] = std::clamp((worth[i] - bestLeftOut) / ((FullBrightnessRatio - 1) * bestLeftOut + 1e-9f),
                               0.0f, 1.0f);
}

uint32_t Lighting::LampsReaching(const Bounds& bounds) const {
    uint32_t bits = 0;
    for (size_t i = 0; i < lampCount; ++i) {
        // The way from the nearest point of the box to the lamp.
        const Vector3 d = places[i] - bounds.centre;
        const Vector3 away{std::max(std::abs(d.x) - bounds.extents.x, 0.0f),
                           std::max(std::abs(d.y) - bounds.extents.y, 0.0f),
                           std::max(std::abs(d.z) - bounds.extents.z, 0.0f)};
        if (away.SquaredLength() < lamps[i]->range * lamps[i]->range) bits |= 1u << i;
    }
    return bits;
}

ViewData MakeViewData(const View& view, const Lighting& lighting) {
    ViewData data;
    data.view = view.view;
    data.projection = view.projection;
    data.viewProjection = view.projection * view.view;
    data.inverseViewProjection = data.viewProjection.Inverse();
    // The fourth number tells shaders that the picture is upside down.
    data.cameraPosition = {view.position.x, view.position.y, view.position.z, view.upsideDown ? 1.0f : 0.0f};
    data.range = {view.nearPlane, view.farPlane, 1 / view.nearPlane, 1 / view.farPlane};
    const auto width = static_cast<float>(view.width), height = static_cast<float>(view.height);
    data.targetSize = {width, height, 1 / width, 1 / height};

    if (Application::Exists()) {
        const Clock& clock = Application::Get().clock;
        const double time = clock.Time();
        data.time = {static_cast<float>(time), static_cast<float>(std::sin(time)),
                     static_cast<float>(std::cos(time)), clock.FrameTime()};
    }

    if (lighting.sun) {
        const Vector3 towardsSun = -lighting.sun->Transform().Forward();
        data.sunDirection = {towardsSun.x, towardsSun.y, towardsSun.z, 0};
        data.sunColour = ToLinear(lighting.sun->colour, lighting.sun->intensity * SunStrength, 1);
    } else {
        // Without a sun, the glow of the sky is straight above.
        data.sunDirection = {0, 1, 0, 0};
    }

    // Colours don't need a fourth number here, so most of them hold another value there.
    const std::vector<Sky*>& skies = DrawWorld::Get().skies;
    const Sky& defaultSky = DefaultSky();
    const Sky& sky = skies.empty() ? defaultSky : *skies.front();
    data.zenithColour = ToLinear(sky.zenith, 1, sky.exposure);
    data.horizonColour = ToLinear(sky.horizon, 1, sky.light);
    data.groundColour = ToLinear(sky.ground, 1, sky.cloudiness);
    data.glowColour = ToLinear(sky.glow, 1, 0);
    data.cloudColour = ToLinear(sky.clouds, 1, static_cast<float>(lighting.lampCount));
    for (size_t i = 0; i < lighting.lampCount; ++i)
        data.lamps[i] = MakeLampData(*lighting.lamps[i], lighting.places[i], lighting.shares[i]);
    return data;
}

}  // namespace engine
