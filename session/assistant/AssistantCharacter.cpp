#include "session/assistant/AssistantCharacter.h"

#include <cmath>

#include "client/core/objects/NetworkObject.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/facade/AssistantMessages.h"
#include "engine/render/Light.h"
#include "engine/render/SmallPicture.h"
#include "engine/scene/Layers.h"
#include "session/figure/CharacterTag.h"
#include "session/figure/Gaze.h"

namespace Hotfix {

using engine::SceneObject;
using engine::Vector3;
using LOM::Moxel::VoiceExpression;
using Telvo::Zuzi::QEL::MetaCore::NetworkObject;
using Telvo::Zuzi::QEL::MetaCore::NetworkSetting;

namespace {

constexpr uint64_t AssistantId = 1;

int CloseUpLayer() { return engine::layers::ByName("CloseUp"); }

}  // namespace

engine::Maybe<AssistantCharacter> AssistantCharacter::Find() {
    for (const auto& object : NetworkSetting::Instance()->GetAllObjects()) {
        if (!object || object->StaticId != AssistantId || !object->Owner().ActiveInHierarchy()) continue;
        if (object->Owner().GetComponentBelow<Figure>())
            return object->Owner().GetOrAddComponent<AssistantCharacter>();
    }
    return nullptr;
}

void AssistantCharacter::OnCreated() {
    m_figure = Owner().GetComponentBelow<Figure>();
    MakeTappable(Owner()).onTap += {this, [this] { OnTapped.Raise(); }};
    m_figure->OnDressed += {this, &AssistantCharacter::OnDressed};
    if (m_figure->IsDressed()) OnDressed();
}

/// Places the name above the character's head, and adds the face. Called each time the character has been
/// dressed. The face can't be added earlier, because it looks for its meshes when it starts.
void AssistantCharacter::OnDressed() {
    constexpr float AboveHerHair = 0.25f;
    const auto tag = Owner().GetOrAddComponent<CharacterTag>();
    tag->PlaceAt(m_figure->HeadHeight() + AboveHerHair);
    tag->Show("诺洛", GetComponent<NetworkObject>()->Id);
    if (m_camera) MoveToCloseUpLayer();
    if (m_face) return;
    SceneObject& head = *m_figure->Body()->Find("Body/HeadObject");
    m_face = head.AddComponent<VoiceExpression>();
    // Users can talk with the assistant from anywhere on the square, so the voice carries far.
    if (const auto voice = head.GetComponent<engine::AudioSource>()) {
        voice->nearDistance = 25;
        voice->farDistance = 100;
        // Close to the character, the voice comes from all sides instead of only one.
        voice->radius = 25;
    }
    for (engine::AnimatorState& state : m_figure->Animator()->states) {
        if (state.name == "point") state.next = "idle";
    }
}

void AssistantCharacter::TurnTo(Vector3 position) {
    const Vector3 way = position - Transform().Position();
    if (std::hypot(way.x, way.z) < 0.1f) return;
    constexpr double Seconds = 0.6;
    m_turn.Stop();
    m_turn = engine::Tweens::Get().Start(engine::Sequence(this).Append(
        engine::Tween::Turn(&Transform(), Seconds, engine::Quaternion::LookRotation(way.Horizontal()))));
}

void AssistantCharacter::PointAt(Vector3 position) {
    TurnTo(position);
    engine::MessageBus::Get().Post(Telvo::VR::Vask::AssistantMessages::AssistantPointsAt, position);
    const auto animator = m_figure ? m_figure->Animator() : nullptr;
    if (animator) animator->CrossFade("point", 0.25f);
}

void AssistantCharacter::MoveToCloseUpLayer() {
    if (const auto gaze = Owner().GetComponentBelow<Gaze>()) gaze->isInCloseUp = true;
    Owner().Walk(true, [this](SceneObject& part) {
        if (part.Layer() == CloseUpLayer()) return;
        m_layers.emplace_back(&part, part.Layer());
        part.SetLayer(CloseUpLayer());
    });
}

void AssistantCharacter::RenderFaceTo(const engine::Asset<engine::RenderTexture>& picture) {
    if (!picture) {
        if (const auto gaze = Owner().GetComponentBelow<Gaze>(true)) gaze->isInCloseUp = false;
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
        MoveToCloseUpLayer();
        camera->cullingMask = engine::layers::Mask(CloseUpLayer());
        camera->clear = engine::CameraClear::Colour;
        camera->background = {0.79f, 0.85f, 0.96f, 1};
        camera->fieldOfView = 30;
        camera->nearPlane = 0.1f;
        camera->farPlane = 4;
        camera->depth = -50;
        eye->AddComponent<engine::SmallPicture>();
        // Light the face, because the sun may be behind it.
        const auto lamp = eye->AddComponent<engine::Light>();
        lamp->kind = engine::LightKind::Point;
        lamp->range = 2;
        lamp->intensity = 0.2f;
    }
    m_camera->target = picture;
}

}  // namespace Hotfix
