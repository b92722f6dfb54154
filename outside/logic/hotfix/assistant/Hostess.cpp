#include "outside/logic/hotfix/assistant/Hostess.h"

#include <cmath>

#include "client/core/objects/NetworkObject.h"
#include "client/core/objects/NetworkSetting.h"
#include "engine/scene/Layers.h"

namespace Hotfix {

using engine::SceneObject;
using engine::Vector3;
using LOM::Moxel::VoiceExpression;
using Telvo::Zuzi::QEL::MetaCore::NetworkSetting;

namespace {

constexpr uint64_t StaticId = 1;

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
    MakeTappable(Owner()).onTriggerClick += {this, [this](Teleport::GazeType) { OnTapped.Raise(); }};
    if (m_figure->IsDressed())
        Wake();
    else
        m_figure->OnDressed += {this, &Hostess::Wake};
}

/// A face learns its meshes when it starts.
void Hostess::Wake() {
    if (m_face) return;
    m_face = m_figure->Body()->Find("Body/HeadObject")->AddComponent<VoiceExpression>();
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
        engine::Tween::Turn(&Transform(), Seconds, engine::Quaternion::LookRotation({way.x, 0, way.z}))));
}

void Hostess::PointAt(Vector3 place) {
    TurnTo(place);
    const auto animator = m_figure ? m_figure->Animator() : nullptr;
    if (animator) animator->CrossFade("point", 0.25f);
}

void Hostess::ShowFace(const engine::Asset<engine::RenderTexture>& picture) {
    if (!picture) {
        if (m_camera) m_camera->Owner().Destroy();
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
        const int own = engine::layers::ByName("CloseUp");
        Owner().Walk(true, [own](SceneObject& part) { part.SetLayer(own); });
        camera->cullingMask = engine::layers::Mask(own);
        camera->clear = engine::CameraClear::Colour;
        camera->background = {0.79f, 0.85f, 0.96f, 1};
        camera->fieldOfView = 30;
        camera->nearPlane = 0.1f;
        camera->farPlane = 4;
        camera->depth = -50;
    }
    m_camera->target = picture;
}

}  // namespace Hotfix
