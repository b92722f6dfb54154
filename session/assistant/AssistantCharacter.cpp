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

/// The StaticId of the assistant's character.
constexpr uint64_t AssistantId = 1;

int CloseUpLayer() { return engine::layers::ByName("CloseUp"); }

}  // namespace

engine::Maybe<AssistantCharacter> AssistantCharacter::Find() {
    for (const auto& object : NetworkSetting::Instance()->GetAllObjects()) {
        const bool isAssistant = object && object->StaticId == AssistantId;
        if (!isAssistant || !object->Owner().ActiveInHierarchy()) continue;
        // Add this component, which needs the figure, when the character is found for the first time.
        if (object->Owner().GetComponentBelow<Figure>())
            return object->Owner().GetOrAddComponent<AssistantCharacter>();
    }
    return nullptr;
}

void AssistantCharacter::OnCreated() {
    m_figure = Owner().GetComponentBelow<Figure>();
    MakeTappable(Owner()).onTap += {this, [this] { OnTapped.Raise(); }};
    m_figure->OnDressed += {this, &AssistantCharacter::OnDressed};
    // The character may have been dressed before this component was added.
    if (m_figure->IsDressed()) OnDressed();
}

/// Shows the character's name above its head, and prepares it for speaking. Called each time the character
/// has been dressed.
void AssistantCharacter::OnDressed() {
    constexpr float AboveHerHair = 0.25f;
    const auto tag = Owner().GetOrAddComponent<CharacterTag>();
    tag->PlaceAt(m_figure->HeadHeight() + AboveHerHair);
    tag->Show("诺洛", GetComponent<NetworkObject>()->Id);

    // The close-up has to show the new clothes, too.
    if (m_camera) MoveToCloseUpLayer();
    if (!m_face) AddSpeakingFace();
}

/// Adds the component that speaks and moves the lips, and prepares the gesture of pointing. Must not be
/// called before the character has been dressed, because the component looks for the meshes of the face at
/// once.
void AssistantCharacter::AddSpeakingFace() {
    SceneObject& head = *m_figure->Body()->Find("Body/HeadObject");
    m_face = head.AddComponent<VoiceExpression>();
    // Users can talk with the assistant from anywhere on the square, so the voice carries far.
    if (const auto voice = head.GetComponent<engine::AudioSource>()) {
        voice->nearDistance = 25;
        voice->farDistance = 100;
        // Close to the character, the voice comes from all sides instead of only one.
        voice->radius = 25;
    }
    // After pointing at something, the character stands again.
    for (engine::AnimatorState& state : m_figure->Animator()->states) {
        if (state.name == "point") state.next = "idle";
    }
}

void AssistantCharacter::TurnTo(Vector3 position) {
    // There's no direction to turn to if the position is above or below the character.
    const Vector3 direction = position - Transform().Position();
    const bool isAboveOrBelow = std::hypot(direction.x, direction.z) < 0.1f;
    if (isAboveOrBelow) return;

    constexpr double Seconds = 0.6;
    const auto rotation = engine::Quaternion::LookRotation(direction.Horizontal());
    m_turn.Stop();
    m_turn = engine::Tweens::Get().Start(
        engine::Sequence(this).Append(engine::Tween::Turn(&Transform(), Seconds, rotation)));
}

void AssistantCharacter::PointAt(Vector3 position) {
    TurnTo(position);
    // Let other characters point there, too.
    engine::MessageBus::Get().Post(Telvo::VR::Vask::AssistantMessages::AssistantPointsAt, position);
    const auto animator = m_figure ? m_figure->Animator() : nullptr;
    constexpr float BlendSeconds = 0.25f;
    if (animator) animator->CrossFade("point", BlendSeconds);
}

/// Moves the character and its clothes to the layer that the close-up camera draws.
void AssistantCharacter::MoveToCloseUpLayer() {
    // Don't let her look at other players while the camera shows her face.
    if (const auto gaze = Owner().GetComponentBelow<Gaze>()) gaze->isInCloseUp = true;

    // Store the original layers, which EndCloseUp() restores.
    Owner().Walk(/*withInactive=*/true, [this](SceneObject& part) {
        if (part.Layer() == CloseUpLayer()) return;
        m_originalLayers.emplace_back(&part, part.Layer());
        part.SetLayer(CloseUpLayer());
    });
}

void AssistantCharacter::RenderFaceTo(const engine::Asset<engine::RenderTexture>& picture) {
    if (!picture) {
        EndCloseUp();
        return;
    }
    if (!m_camera) CreateCloseUpCamera();
    m_camera->target = picture;
}

/// Removes the close-up camera. Moves the character back to its original layers, and lets it look at other
/// players again.
void AssistantCharacter::EndCloseUp() {
    if (const auto gaze = Owner().GetComponentBelow<Gaze>(/*withInactive=*/true)) gaze->isInCloseUp = false;
    if (m_camera) m_camera->Owner().Destroy();
    for (const auto& [part, layer] : std::exchange(m_originalLayers, {})) {
        if (part) part->SetLayer(layer);
    }
}

/// Creates the camera and the light that show the character's face in the assistant's panel.
void AssistantCharacter::CreateCloseUpCamera() {
    constexpr Vector3 BeforeHerEyes{0.09f, 1.43f, 0.82f};
    SceneObject* cameraObject = SceneObject::Create("Close-up", &Owner());
    cameraObject->Transform().SetLocalPosition(BeforeHerEyes);
    // Turn the camera around, so that it looks back at the face, a little from the side.
    constexpr float HalfTurn = 180, SideAngle = 6;
    cameraObject->Transform().SetLocalEuler({0, HalfTurn + SideAngle, 0});
    const auto camera = cameraObject->AddComponent<engine::Camera>();
    m_camera = camera;
    if (const auto main = engine::Camera::Main()) camera->CopyFrom(*main);

    // Draw only the character, on a plain background.
    MoveToCloseUpLayer();
    camera->cullingMask = engine::layers::Mask(CloseUpLayer());
    camera->clear = engine::CameraClear::Colour;
    camera->background = {0.79f, 0.85f, 0.96f, 1};
    camera->fieldOfView = 30;
    camera->nearPlane = 0.1f;
    camera->farPlane = 4;
    // Cameras with a lower depth draw first, so this one draws before the main camera.
    camera->depth = -50;
    // The picture is small, so draw it without shadows and not in every frame.
    cameraObject->AddComponent<engine::SmallPicture>();

    // Light the face, because the sun may be behind it.
    const auto lamp = cameraObject->AddComponent<engine::Light>();
    lamp->kind = engine::LightKind::Point;
    lamp->range = 2;
    lamp->intensity = 0.2f;
}

}  // namespace Hotfix
