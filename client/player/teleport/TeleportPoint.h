#pragma once

#include "client/player/rig/Player.h"
#include "client/player/teleport/ClipPlayer.h"
#include "client/player/teleport/TeleportMarkerBase.h"
#include "engine/render/Renderer.h"
#include "engine/ui/widgets/Label.h"

namespace Telvo::APPFramework::InputSDK {

/// A target that is one place: a mark on the ground with an icon and a title that face the user.
///
/// Its parts are found by their names below it; whatever is missing isn't shown.
class TeleportPoint : public TeleportMarkerBase {
public:
    enum class TeleportPointType : int32_t { MoveToLocation, SwitchToNewScene };
    BOOST_DESCRIBE_NESTED_ENUM(TeleportPointType, MoveToLocation, SwitchToNewScene)

    static constexpr const char *switchSceneAnimation = "switch_scenes_idle",
                                *moveLocationAnimation = "move_location_idle",
                                *lockedAnimation = "locked_idle";

    TeleportPointType teleportType = TeleportPointType::MoveToLocation;
    std::string title, switchToScene;
    engine::Colour titleVisibleColor, titleHighlightedColor, titleLockedColor;
    /// The user is taken here when MoveTeleport starts.
    bool playerSpawnPoint = false;

    /// Says which scene it stands for; loading it is up to others.
    void TeleportToScene() const;
    void ReleaseRelevantComponents();

    bool showReticle() const override { return false; }
    void UpdateVisuals() override;
    void Highlight(bool highlight) override;
    void SetAlpha(float tintAlpha, float alphaPercent) override;
    /// What lies at the user's feet stays as it is.
    bool ShouldActivate(engine::Vector3 playerPosition) const override;
    bool ShouldMovePlayer() const override { return true; }

    void OnCreated() override;
    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(TeleportPoint, (TeleportMarkerBase),
                         (teleportType, title, switchToScene, titleVisibleColor, titleHighlightedColor,
                          titleLockedColor, playerSpawnPoint),
                         (), ())

private:
    using Part = engine::Ref<engine::Renderer>;

    void GetRelevantComponents();
    void SetMeshMaterials(const engine::Asset<engine::Material>& material, engine::Colour textColor);
    std::array<Part*, 4> Parts() { return {&markerMesh, &switchSceneIcon, &moveLocationIcon, &lockedIcon}; }

    bool gotReleventComponents = false;
    Part markerMesh, switchSceneIcon, moveLocationIcon, lockedIcon;
    /// The one of its present state.
    Part pointIcon;
    engine::Ref<engine::Transform> lookAtJointTransform;
    engine::Ref<ClipPlayer> animation;
    engine::Ref<engine::ui::TextGraphic> titleText;
    engine::Ref<Player> player;
    engine::Colour titleColor = engine::Colour::Clear();
    float fullTitleAlpha = 0;
};

}  // namespace Telvo::APPFramework::InputSDK
