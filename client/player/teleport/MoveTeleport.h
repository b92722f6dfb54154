#pragma once

#include <functional>
#include <map>
#include <optional>

#include "client/player/rig/MotionController.h"
#include "client/player/rig/Player.h"
#include "client/player/rig/TeleportEvents.h"
#include "client/player/teleport/TeleportArc.h"
#include "client/player/teleport/TeleportCameraMask.h"
#include "client/player/teleport/TeleportMarkerBase.h"
#include "client/player/teleport/TeleportRules.h"
#include "client/player/teleport/TeleportSettings.h"

namespace Telvo::APPFramework::InputSDK {

/// Lets the user of a headset move with the right hand's touchpad: hold its front to aim a teleport and
/// release it to start, press its back to step back, press a side to turn.
///
/// A scene has one MoveTeleport, with a TeleportArc on the same object. It collects the targets of the loaded
/// scenes only once, when it starts, so they must be loaded before it or together with it. MoveTeleport is
/// destroyed with its scene, while the rig, the object that represents the user, stays.
///
/// MoveTeleport.cpp has the updates for each frame and the buttons, Aiming.cpp what the user sees while
/// aiming, and Moves.cpp the moves of the rig.
class MoveTeleport : public TeleportSettings {
public:
    using TouchpadAreaEnums = VR::TouchpadAreaEnums;
    using AxisEnums = VR::AxisEnums;

    /// Returns the MoveTeleport of the loaded scenes, or null if there is none.
    static engine::Maybe<MoveTeleport> instance();
    static engine::PropertyName TintColor();

    // --- Events. The marker is the target of the teleport, and may be null

    using MarkerEvent = TeleportEvents::Event<TeleportMarkerBase*>;
    using MarkerAction = TeleportEvents::Action<TeleportMarkerBase*>;
    /// Raised when the user has chosen a target in another scene. Passes the seconds until the teleport.
    /// Other code has to load the scene.
    inline static TeleportEvents::Event<float> ChangeScene;
    /// `PlayerPre`: raised before a teleport. `Player`: raised once the teleport has started.
    /// `PlayerArrived`: raised when the user has arrived.
    inline static MarkerEvent PlayerPre, Player, PlayerArrived;
    inline static TeleportEvents::Event<> PlayerRotationStart, PlayerRotationStop;

    static TeleportEvents::Action<float> ChangeSceneAction(TeleportEvents::Event<float>::Handler action) {
        return {ChangeScene, std::move(action)};
    }
    static MarkerAction PlayerAction(MarkerEvent::Handler action) { return {Player, std::move(action)}; }
    static MarkerAction PlayerPreAction(MarkerEvent::Handler action) {
        return {PlayerPre, std::move(action)};
    }
    static MarkerAction PlayerArriveAction(MarkerEvent::Handler action) {
        return {PlayerArrived, std::move(action)};
    }
    static TeleportEvents::ActionNoArgs PlayerRotationStartAction(TeleportEvents::Event<>::Handler action) {
        return {PlayerRotationStart, std::move(action)};
    }
    static TeleportEvents::ActionNoArgs PlayerRotationStopAction(TeleportEvents::Event<>::Handler action) {
        return {PlayerRotationStop, std::move(action)};
    }

    // --- Current state

    bool Active() const { return active; }
    void SetActive(bool value) { active = value; }
    /// Returns whether the user is choosing where to teleport. The arc and the targets are visible then.
    bool Visible() const { return visible; }
    bool IsTeleporting() const { return glide.running; }
    bool IsRotation() const { return turn.running; }
    engine::Maybe<Hand> PointerHand() const { return pointerHand.Get(); }

    // --- Moves that other components request

    /// Moves the user's feet to `position` and calls `OnArrive` on arrival. Raises none of the events
    /// PlayerPre, Player and PlayerArrived.
    void TeleportPlayerToPosition(engine::Vector3 position, std::function<void()> OnArrive = nullptr);
    void HideTeleportPointer();
    /// Moves the rig in the direction in which the thumbstick is pushed, even through walls. Call this in
    /// each frame.
    void PlayerMove4DirectionStickLogic(AxisEnums moveLogicHandAxis);

    // --- Buttons of a hand. `hand` may be null

    /// Returns whether the hand is free to aim a teleport: it touches nothing, and holds nothing that forbids
    /// it.
    bool IsEligibleForTeleport(Hand* hand) const;
    bool GetTouchpadPressing(Hand* hand) const;
    bool IsTeleportButtonDown(Hand* hand) const { return GetTouchpadPressing(hand); }
    bool WasTeleportButtonPressed(Hand* hand) const;
    bool WasTeleportButtonReleased(Hand* hand) const;
    TouchpadAreaEnums GetTouchpadArea(const Hand* hand) const;
    TouchpadAreaEnums GetThumbstickArea(const Hand* hand) const;

    void OnCreated() override;
    void OnStarted() override;
    void OnFrame() override;
    void OnFixedStep() override;
    void OnDisabled() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(MoveTeleport, (TeleportSettings), (), (), ())

private:
    /// The user's rig. In this class, `Player` is an event.
    using Rig = InputSDK::Player;
    using Marker = engine::Ref<TeleportMarkerBase>;

    /// A target, and the point on it at which the user aims.
    struct Landing {
        Marker marker;
        engine::Vector3 position;
    };

    /// The area of the touchpad that the user presses: in this frame and in the last one.
    struct PressedArea {
        TouchpadAreaEnums current, last;
    };

    void FindOrAddCameraMask();

    // --- Updates in each frame

    engine::Maybe<Hand> HandleTouchpad(Hand& hand);
    PressedArea UpdatePressedArea(Hand& hand);
    void HandleArea(TouchpadAreaEnums area, bool isNewPress);
    void HandleStick(engine::Vector2 stick);
    double* LastActionTime(TouchpadAreaEnums area);
    void PerformAction(TouchpadAreaEnums area);
    void UpdateVisibility(engine::Maybe<Hand> aimingHand);
    bool IsEligibleRightHand(Hand* hand) const;
    bool IsStickForward(const MotionController& controllers) const;
    engine::Vector3 FeetOffset() const;

    // --- Aiming

    void ShowPointer(Hand& hand);
    void ShowArcAndMarkers();
    void HidePointer();
    bool IsBadAngle(engine::Vector3 direction) const;
    void UpdatePointer();
    void ShowTarget(bool valid, bool badAngle, const engine::RayHit& hit);
    void UpdateInvalidReticle(bool shown, const engine::RayHit& hit);
    void TurnInvalidReticle(engine::Vector3 normal);
    void MoveReticles(engine::Vector3 end);
    void UpdateHighlight(engine::Maybe<TeleportMarkerBase> hitMarker);
    void SendHapticPulse(const TeleportMarkerBase& marker);
    void SetPointerColor(engine::Colour color);
    void FadeMarkersIn();
    void HideExpiredObjects();
    void ActivateMarkers(bool endHighlights);
    void SuspendHover(Hand& hand);
    void RestoreHover();
    void DestroyAttachedSources();

    // --- Moves

    void TryTeleportPlayer();
    void PlayTeleportSound();
    engine::Task<> TeleportLater(double seconds);
    void TeleportPlayer();
    bool MoveToTarget(TeleportMarkerBase& target);
    void EndWithoutMove();
    engine::Vector3 LandingPosition(const TeleportMarkerBase& target) const;
    void TeleportBack();
    std::optional<Landing> FindLandingBehind(const engine::Transform& head, engine::Vector3 up) const;
    void TurnPlayer(float degrees);
    bool MoveOriginTo(engine::Vector3 target);
    void NotifyArrival();
    void UpdateGlide(float seconds);
    void UpdateTurn(float seconds);
    void CompleteTurn();
    void PlaceInTurn(float share);
    void ChangeTurnParent(engine::Transform* parent);
    void PlayMaskEffect();
    void ReportTeleportStart();
    void ReportTeleportEnd();
    void ReportTurnStart();
    void ReportTurnEnd();

    engine::Ref<Rig> player;
    engine::Ref<TeleportArc> teleportArc;
    engine::Ref<engine::LineRenderer> pointerLine;
    std::vector<Marker> teleportMarkers;

    engine::Ref<Hand> pointerHand;
    Place controllerTip;
    /// `visible`: whether the user is aiming, so that the arc and the targets are visible. `meshFading`:
    /// whether the targets are still fading in.
    bool visible = false, meshFading = false;
    double pointerShowStartTime = 0, pointerHideStartTime = 0;
    float fullTintAlpha = 0;
    Landing pointedAt;
    engine::Vector3 lastPulsePosition;
    float invalidReticleMinScale = 0.2f, invalidReticleMaxScale = 1;
    engine::Quaternion invalidReticleRotation;
    float loopingAudioMaxVolume = 0;

    /// What a hand touched before it started to aim, and whether its hovering was locked. RestoreHover()
    /// restores this state.
    struct Hover {
        engine::Ref<Hand> hand;
        bool locked = false;
        engine::Ref<engine::SceneObject> object;
    };
    Hover hoverBeforeAiming;
    /// The rules of the object that the aiming hand holds, or null if there are none.
    engine::Ref<AllowTeleportWhileAttachedToHand> heldObjectRules;

    /// For each hand whose touchpad is pressed: the area in which the press began. The key is the hand's
    /// instance id.
    std::map<int32_t, TouchpadAreaEnums> pressedAreas;
    double lastTeleportBackTime = 0, lastTurnLeftTime = 0, lastTurnRightTime = 0;

    /// Destination of the next teleport, as chosen when the user released the touchpad. Aiming again before
    /// the teleport doesn't change it.
    Landing nextLanding;
    engine::TaskHandle teleportTask;
    /// Target of the current move. Null if the move was requested by TeleportPlayerToPosition().
    Marker teleportingToMarker;
    std::function<void()> OnTeleportArrive;
    /// Whether the rig has been told that a teleport has started, but not yet that it has ended.
    bool teleportReported = false;
    struct {
        bool running = false;
        engine::Vector3 from, to;
        float time = 0;
        /// Local position of the rig's origin after the last step of the smooth move. If it has changed
        /// since, other code has moved the user.
        engine::Vector3 lastLocalPosition;
    } glide;
    struct {
        bool running = false;
        engine::Quaternion fromRotation, toRotation;
        /// `parent`: parent of the rig's origin, for example a vehicle that moves during the turn. The other
        /// four: the origin's position at the start and the end of the turn, relative to `parent` and in
        /// world space.
        engine::Ref<engine::Transform> parent;
        engine::Vector3 localFrom, localTo, worldFrom, worldTo;
        float time = 0;
    } turn;
    engine::Ref<TeleportCameraMask> cameraMask;
};

}  // namespace Telvo::APPFramework::InputSDK
