#include "client/player/teleport/TeleportPoint.h"

#include "client/player/teleport/MoveTeleport.h"
#include "engine/base/Log.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Asset;
using engine::Colour;
using engine::Material;
using engine::Vector3;

// ---- Mark, icons and title

/// Finds the point's mark, icons and title by their names. A scene may leave out some of them.
void TeleportPoint::GetRelevantComponents() {
    const std::string joint = "teleport_marker_lookat_joint", icons = joint + "/teleport_marker_icons/";
    const auto findRenderer = [&](const std::string& path) -> Part {
        const auto object = Owner().Find(path);
        return object ? object->GetComponentBelow<engine::Renderer>(/*withInactive=*/true) : nullptr;
    };
    markerMesh = findRenderer("teleport_marker_mesh");
    switchSceneIcon = findRenderer(icons + "switch_scenes_icon");
    moveLocationIcon = findRenderer(icons + "move_location_icon");
    lockedIcon = findRenderer(icons + "locked_icon");

    // The sign, which has icons and title, turns to the user at this joint.
    if (const auto object = Owner().Find(joint)) m_signJoint = &object->Transform();
    if (const auto text = Owner().Find(joint + "/teleport_marker_canvas/teleport_marker_canvas_text"))
        titleText = text->GetComponent<engine::ui::TextGraphic>();
    m_hasParts = true;
}

/// Forgets the mark's parts, so that UpdateVisuals() does nothing any more. The client itself doesn't call
/// this.
void TeleportPoint::ReleaseRelevantComponents() {
    for (Part* part : Parts()) *part = nullptr;
    pointIcon = nullptr;
    m_signJoint = nullptr;
    titleText = nullptr;
    m_hasParts = false;
}

void TeleportPoint::OnCreated() {
    GetRelevantComponents();
    animation = GetComponent<ClipPlayer>();
    // Highlight() shows one of the icons while the user aims at this point.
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
    if (!head || !m_signJoint) return;
    // Turn to the user's head, but only about the vertical axis: icon and title stay upright.
    const Vector3 position = head->Position();
    m_signJoint->LookAt({position.x, m_signJoint->Position().y, position.z});
}

// ---- Appearance

void TeleportPoint::SetMeshMaterials(const Asset<Material>& material, Colour textColor) {
    for (Part* part : Parts()) {
        if (*part) (*part)->SetSharedMaterial(material);
    }
    // SetAlpha() fades the title in, up to this colour's own opacity.
    titleColor = textColor;
    fullTitleAlpha = textColor.a;
    if (titleText) titleText->SetColour(textColor);
}

/// Chooses the point's material, icon and animation. They show whether the point is locked and, if it isn't,
/// whether it leads to another scene.
void TeleportPoint::UpdateVisuals() {
    const auto teleport = MoveTeleport::instance();
    if (!m_hasParts || !teleport) return;
    const char* clipName = nullptr;
    if (locked) {
        SetMeshMaterials(teleport->pointLockedMaterial, titleLockedColor);
        pointIcon = lockedIcon;
        clipName = lockedAnimation;
    } else {
        SetMeshMaterials(teleport->pointVisibleMaterial, titleVisibleColor);
        const bool switchesScene = teleportType == TeleportPointType::SwitchToNewScene;
        pointIcon = switchesScene ? switchSceneIcon : moveLocationIcon;
        clipName = switchesScene ? switchSceneAnimation : moveLocationAnimation;
    }

    if (animation) animation->SetClip(clipName);
    if (titleText) titleText->SetText(title);
}

/// Shows the icon and plays the animation while the user aims at this point. The colours of a locked point
/// don't change.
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

/// Sets the opacity: for the mark and the icons to `tintOpacity`, for the title to a share of its normal
/// opacity.
void TeleportPoint::SetAlpha(float tintOpacity, float opacityShare) {
    // All parts get the tint of the mark on the ground.
    const Asset<Material> markMaterial = markerMesh ? markerMesh->OwnMaterial() : nullptr;
    if (markMaterial) {
        Colour tint = markMaterial->ColourOrDefault(MoveTeleport::TintColor());
        tint.a = tintOpacity;
        for (Part* part : Parts()) {
            const Asset<Material> material = *part ? (*part)->OwnMaterial() : nullptr;
            if (material) material->SetColour(MoveTeleport::TintColor(), tint);
        }
    }

    titleColor.a = fullTitleAlpha * opacityShare;
    if (titleText) titleText->SetColour(titleColor);
}

bool TeleportPoint::ShouldActivate(Vector3 playerPosition) const {
    constexpr float AtFeet = 1;  // metres
    return engine::Distance(Transform().Position(), playerPosition) > AtFeet;
}

void TeleportPoint::TeleportToScene() const {
    if (switchToScene.empty())
        engine::LogError("TeleportPoint: Invalid scene name to switch to: {0}", switchToScene);
    else
        engine::LogInfo("TeleportPoint: Hook up your level loading logic to switch to new scene: {0}",
                        switchToScene);
}

}  // namespace Telvo::APPFramework::InputSDK
