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

/// Below all spaces, where nobody looks. Farther away, the coordinates would be too coarse for a face.
constexpr float Depth = 500;
/// Metres from one to the next: more than their cameras see.
constexpr float Apart = 50;

/// From where the space's sun comes, in degrees about the vertical axis.
float SunYaw() {
    const Light* sun = nullptr;
    for (const Light* light : engine::Scenes::Get().FindAll<Light>()) {
        if (light->kind == engine::LightKind::Directional && (!sun || light->intensity > sun->intensity))
            sun = light;
    }
    return sun ? sun->Transform().Euler().y + 180 : 0;
}

void AddLamp(SceneObject& set, Vector3 place, float intensity) {
    SceneObject* lamp = SceneObject::Create("Lamp", &set);
    lamp->Transform().SetLocalPosition(place);
    const auto light = lamp->AddComponent<Light>();
    light->intensity = intensity;
    light->range = 8;
    light->shadows = false;
}

}  // namespace

Studio Studio::Build(int number) {
    SceneObject* set = SceneObject::Create("Studio");
    set->SurviveSceneLoads();
    set->Transform().SetPosition({Apart * static_cast<float>(number), -Depth, 0});
    // A low sun would dye everything: it comes from behind and draws the outline. From farther aside it would
    // reach dark hair in bright patches.
    constexpr float Aside = 12;
    set->Transform().SetEuler({0, SunYaw() + 180 - Aside, 0});
    AddLamp(*set, {-1.3f, 2.0f, 2.3f}, 2.6f);
    AddLamp(*set, {1.9f, 1.1f, 2.2f}, 1.1f);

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
