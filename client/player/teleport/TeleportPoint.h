#pragma once

#include "client/player/rig/Player.h"
#include "client/player/teleport/ClipPlayer.h"
#include "client/player/teleport/TeleportMarkerBase.h"
#include "engine/render/Renderer.h"
#include "engine/ui/widgets/Label.h"

namespace Telvo::APPFramework::InputSDK {

/// A teleport target for a single place: a mark on the ground, with an icon and a title that turn to the
/// user.
///
/// The mark, icons and title are found by name below this object. Missing ones are skipped.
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
    /// Whether the user is teleported here when MoveTeleport starts.
    bool playerSpawnPoint = false;

    /// Logs the name in `switchToScene`. Doesn't load the scene: that's up to other code.
    void TeleportToScene() const;
    void ReleaseRelevantComponents();

    bool showReticle() const override { return false; }
    void UpdateVisuals() override;
    void Highlight(bool highlight) override;
    void SetAlpha(float tintOpacity, float opacityShare) override;
    /// Returns false if the point is at the user's feet, that is, at most a metre away.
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

    bool m_hasParts = false;
    Part markerMesh, switchSceneIcon, moveLocationIcon, lockedIcon;
    /// The icon for the current state: `switchSceneIcon`, `moveLocationIcon` or `lockedIcon`.
    Part pointIcon;
    engine::Ref<engine::Transform> m_signJoint;
    engine::Ref<ClipPlayer> animation;
    engine::Ref<engine::ui::TextGraphic> titleText;
    engine::Ref<Player> player;
    engine::Colour titleColor = engine::Colour::Clear();
    float fullTitleAlpha = 0;
};

}  // namespace Telvo::APPFramework::InputSDK
