#include "session/fitting/Studio.h"

#include "engine/render/Light.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Scenes.h"

namespace Hotfix {

using engine::Camera;
using engine::Light;
using engine::SceneObject;
using engine::Vector3;

namespace {

/// Depth of the studios below the spaces, in metres. If a camera in a space sees a figure there at all, the
/// figure is only a few pixels high. At a greater depth, coordinates would be too imprecise for a face.
constexpr float StudioDepth = 500;
/// Distance between two studios in metres. Their cameras don't see that far.
constexpr float StudioSpacing = 50;

/// Returns the direction from which the space's sun shines, in degrees about the vertical axis.
float SunYaw() {
    // The sun is the brightest directional light.
    const Light* sun = nullptr;
    for (const Light* light : engine::Scenes::Get().FindAll<Light>()) {
        if (light->kind != engine::LightKind::Directional) continue;
        const bool isBrighter = !sun || light->intensity > sun->intensity;
        if (isBrighter) sun = light;
    }
    // A light's rotation tells where it shines to, so the sun is on the opposite side.
    return sun ? sun->Transform().Euler().y + 180 : 0;
}

/// Adds a lamp to the studio. `position`: relative to the figure's feet, in metres; positive z is in front of
/// the figure.
void AddLamp(SceneObject& set, Vector3 position, float intensity) {
    SceneObject* lamp = SceneObject::Create("Lamp", &set);
    lamp->Transform().SetLocalPosition(position);
    const auto light = lamp->AddComponent<Light>();
    light->intensity = intensity;
    light->range = 8;
    light->shadows = false;
}

}  // namespace

Studio Studio::Build(int number) {
    SceneObject* set = SceneObject::Create("Studio");
    set->SurviveSceneLoads();
    set->Transform().SetPosition({StudioSpacing * static_cast<float>(number), -StudioDepth, 0});
    // Turn the set so that the sun is behind the figure and lights only its outline. From any other side, a
    // low sun would colour the whole figure. `SunDegreesAside`: how far the sun is off to the side. At a
    // larger angle, dark hair would get bright patches.
    constexpr float SunDegreesAside = 12;
    set->Transform().SetEuler({0, SunYaw() + 180 - SunDegreesAside, 0});
    // Light the figure from the front, brighter from one side than from the other.
    AddLamp(*set, {-1.3f, 2.0f, 2.3f}, /*intensity=*/2.6f);
    AddLamp(*set, {1.9f, 1.1f, 2.2f}, /*intensity=*/1.1f);

    // The camera looks back at the figure, whose front is turned to it.
    SceneObject* eye = SceneObject::Create("Eye", set);
    eye->Transform().SetLocalEuler({0, 180, 0});
    const auto camera = eye->AddComponent<Camera>();
    if (const auto main = Camera::Main()) camera->CopyFrom(*main);
    camera->cullingMask = engine::layers::All;
    camera->clear = engine::CameraClear::Colour;
    camera->background = {0.9f, 0.92f, 0.96f, 0};
    camera->nearPlane = 0.1f;
    camera->farPlane = 20;
    return {set, camera.Get()};
}

}  // namespace Hotfix
