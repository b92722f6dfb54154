#include "session/assistant/Hostess.h"

#include <cmath>

#include "client/core/objects/NetworkObject.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/facade/AssistantMessages.h"
#include "engine/render/Light.h"
#include "engine/render/SmallPicture.h"
#include "engine/scene/Layers.h"
#include "session/figure/Gaze.h"
#include "session/figure/Names.h"

namespace Hotfix {

using engine::SceneObject;
using engine::Vector3;
using LOM::Moxel::VoiceExpression;
using Telvo::Zuzi::QEL::MetaCore::NetworkObject;
using Telvo::Zuzi::QEL::MetaCore::NetworkSetting;

namespace {

constexpr uint64_t StaticId = 1;

int CloseUp() { return engine::layers::ByName("CloseUp"); }

}  // namespace

engine::Maybe<Hostess> Hostess::Find() {
    for (const auto& object : NetworkSetting::Instance()->GetAllObjects()) {
        if (!object || object->StaticId != StaticId || !object->Owner().ActiveInHierarchy()) continue;
        if (object->Owner().GetComponentBelow<Figure>()) return object->Owner().GetOrAddComponent<Hostess>();
    }
    return nullptr;
}

void Hostess::OnCreated() {
    m_figure = Owner().GetComponentBelow<Figure>();
    MakeTappable(Owner()).onTap += {this, [this] { OnTapped.Raise(); }};
    m_figure->OnDressed += {this, &Hostess::Wake};
    if (m_figure->IsDressed()) Wake();
}

/// A face learns its meshes when it starts.
void Hostess::Wake() {
    constexpr float AboveHerHair = 0.25f;
    const auto name = Owner().GetOrAddComponent<Names>();
    name->PlaceAt(m_figure->HeadHeight() + AboveHerHair);
    name->Show("诺洛", GetComponent<NetworkObject>()->Id);
    if (m_camera) StandOut();
    if (m_face) return;
    SceneObject& head = *m_figure->Body()->Find("Body/HeadObject");
    m_face = head.AddComponent<VoiceExpression>();
    // Whoever talks with her may stand anywhere on the square.
    if (const auto voice = head.GetComponent<engine::AudioSource>()) {
        voice->nearDistance = 25;
        voice->farDistance = 100;
        // Not from one side alone.
        voice->radius = 25;
    }
    for (engine::AnimatorState& state : m_figure->Animator()->states) {
        if (state.name == "point") state.next = "idle";
    }
}

void Hostess::TurnTo(Vector3 place) {
    const Vector3 way = place - Transform().Position();
    if (std::hypot(way.x, way.z) < 0.1f) return;
    constexpr double Seconds = 0.6;
    m_turn.Stop();
    m_turn = engine::Tweens::Get().Start(engine::Sequence(this).Append(
        engine::Tween::Turn(&Transform(), Seconds, engine::Quaternion::LookRotation(way.Level()))));
}

void Hostess::PointAt(Vector3 place) {
    TurnTo(place);
    engine::MessageBus::Get().Post(Telvo::VR::Vask::AssistantMessages::AssistantPointsAt, place);
    const auto animator = m_figure ? m_figure->Animator() : nullptr;
    if (animator) animator->CrossFade("point", 0.25f);
}

void Hostess::StandOut() {
    if (const auto gaze = Owner().GetComponentBelow<Gaze>()) gaze->isPortrayed = true;
    Owner().Walk(true, [this](SceneObject& part) {
        if (part.Layer() == CloseUp()) return;
        m_layers.emplace_back(&part, part.Layer());
        part.SetLayer(CloseUp());
    });
}

void Hostess::ShowFace(const engine::Asset<engine::RenderTexture>& picture) {
    if (!picture) {
        if (const auto gaze = Owner().GetComponentBelow<Gaze>(true)) gaze->isPortrayed = false;
        if (m_camera) m_camera->Owner().Destroy();
        for (const auto& [part, layer] : std::exchange(m_layers, {})) {
            if (part) part->SetLayer(layer);
        }
        return;
    }
    if (!m_camera) {
        constexpr Vector3 BeforeHerEyes{0.09f, 1.43f, 0.82f};
        SceneObject* eye = SceneObject::Create("Close-up", &Owner());
        eye->Transform().SetLocalPosition(BeforeHerEyes);
        eye->Transform().SetLocalEuler({0, 180 + 6, 0});
        const auto camera = eye->AddComponent<engine::Camera>();
        m_camera = camera;
        if (const auto main = engine::Camera::Main()) camera->CopyFrom(*main);
        StandOut();
        camera->cullingMask = engine::layers::Mask(CloseUp());
        camera->clear = engine::CameraClear::Colour;
        camera->background = {0.79f, 0.85f, 0.96f, 1};
        camera->fieldOfView = 30;
        camera->nearPlane = 0.1f;
        camera->farPlane = 4;
        camera->depth = -50;
        eye->AddComponent<engine::SmallPicture>();
        // She may have the sun behind her.
        const auto lamp = eye->AddComponent<engine::Light>();
        lamp->kind = engine::LightKind::Point;
        lamp->range = 2;
        lamp->intensity = 0.2f;
    }
    m_camera->target = picture;
}

}  // namespace Hotfix
