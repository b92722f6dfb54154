#include "client/player/teleport/TeleportPoint.h"

#include "client/player/teleport/MoveTeleport.h"
#include "engine/base/Log.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Asset;
using engine::Colour;
using engine::Material;
using engine::Vector3;

// ---- Mark, icons and title

void TeleportPoint::GetRelevantComponents() {
    const std::string joint = "teleport_marker_lookat_joint", icons = joint + "/teleport_marker_icons/";
    const auto drawn = [&](const std::string& path) -> Part {
        const auto part = Owner().Find(path);
        return part ? part->GetComponentBelow<engine::Renderer>(true) : nullptr;
    };
    markerMesh = drawn("teleport_marker_mesh");
    switchSceneIcon = drawn(icons + "switch_scenes_icon");
    moveLocationIcon = drawn(icons + "move_location_icon");
    lockedIcon = drawn(icons + "locked_icon");
    if (const auto object = Owner().Find(joint)) lookAtJointTransform = &object->Transform();
    if (const auto text = Owner().Find(joint + "/teleport_marker_canvas/teleport_marker_canvas_text"))
        titleText = text->GetComponent<engine::ui::TextGraphic>();
    gotReleventComponents = true;
}

void TeleportPoint::ReleaseRelevantComponents() {
    for (Part* part : Parts()) *part = nullptr;
    pointIcon = nullptr;
    lookAtJointTransform = nullptr;
    titleText = nullptr;
    gotReleventComponents = false;
}

void TeleportPoint::OnCreated() {
    GetRelevantComponents();
    animation = GetComponent<ClipPlayer>();
    for (Part* icon : {&moveLocationIcon, &switchSceneIcon, &lockedIcon}) {
        if (*icon) (*icon)->Owner().SetActive(false);
    }
    UpdateVisuals();
}

void TeleportPoint::OnStarted() {
    if (Player::IsInstanceValid()) player = Player::Instance();
}

void TeleportPoint::OnFrame() {
    const auto head = player ? player->hmdTransform() : nullptr;
    if (!head || !lookAtJointTransform) return;
    const Vector3 position = head->Position();
    lookAtJointTransform->LookAt({position.x, lookAtJointTransform->Position().y, position.z});
}

// ---- Appearance

void TeleportPoint::SetMeshMaterials(const Asset<Material>& material, Colour textColor) {
    for (Part* part : Parts()) {
        if (*part) (*part)->SetSharedMaterial(material);
    }
    titleColor = textColor;
    fullTitleAlpha = textColor.a;
    if (titleText) titleText->SetColour(textColor);
}

void TeleportPoint::UpdateVisuals() {
    const auto teleport = MoveTeleport::instance();
    if (!gotReleventComponents || !teleport) return;
    const char* clip = nullptr;
    if (locked) {
        SetMeshMaterials(teleport->pointLockedMaterial, titleLockedColor);
        pointIcon = lockedIcon;
        clip = lockedAnimation;
    } else {
        SetMeshMaterials(teleport->pointVisibleMaterial, titleVisibleColor);
        const bool leaves = teleportType == TeleportPointType::SwitchToNewScene;
        pointIcon = leaves ? switchSceneIcon : moveLocationIcon;
        clip = leaves ? switchSceneAnimation : moveLocationAnimation;
    }
    if (animation) animation->SetClip(clip);
    if (titleText) titleText->SetText(title);
}

void TeleportPoint::Highlight(bool highlight) {
    const auto teleport = MoveTeleport::instance();
    if (!locked && teleport) {
        SetMeshMaterials(highlight ? teleport->pointHighlightedMaterial : teleport->pointVisibleMaterial,
                         highlight ? titleHighlightedColor : titleVisibleColor);
    }
    if (pointIcon) pointIcon->Owner().SetActive(highlight);
    if (!animation) return;
    if (highlight)
        animation->Play();
    else
        animation->Stop();
}

void TeleportPoint::SetAlpha(float tintAlpha, float alphaPercent) {
    const Asset<Material> marker = markerMesh ? markerMesh->OwnMaterial() : nullptr;
    if (marker) {
        Colour tint = marker->ColourOrDefault(MoveTeleport::TintColor());
        tint.a = tintAlpha;
        for (Part* part : Parts()) {
            if (const Asset<Material> own = *part ? (*part)->OwnMaterial() : nullptr)
                own->SetColour(MoveTeleport::TintColor(), tint);
        }
    }
    titleColor.a = fullTitleAlpha * alphaPercent;
    if (titleText) titleText->SetColour(titleColor);
}

bool TeleportPoint::ShouldActivate(Vector3 playerPosition) const {
    return engine::Distance(Transform().Position(), playerPosition) > 1;
}

void TeleportPoint::TeleportToScene() const {
    if (switchToScene.empty())
        engine::LogError("TeleportPoint: Invalid scene name to switch to: {0}", switchToScene);
    else
        engine::LogInfo("TeleportPoint: Hook up your level loading logic to switch to new scene: {0}",
                        switchToScene);
}

}  // namespace Telvo::APPFramework::InputSDK
