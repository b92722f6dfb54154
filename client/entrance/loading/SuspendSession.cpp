#include "client/entrance/loading/SceneLoadingManager.h"
#include "client/entrance/loading/Utils.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/framework/App.h"
#include "client/player/PlayerControlMessages.h"
#include "client/player/control/PlayerSetting.h"
#include "client/player/rig/Player.h"
#include "client/ui/UIManager.h"
#include "client/ui/remind/CommonRemindWindow.h"
#include "client/voice/RtcClient.h"
#include "engine/audio/AudioSource.h"
#include "engine/media/VideoPlayer.h"
#include "engine/render/Camera.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Canvas.h"

// The part of SceneLoadingManager that takes sound, movement and the view of the world away from the user
// while the loading screen is open.

namespace Telvo::Zuzi::QEL::Loading {

using APPFramework::InputSDK::Player;
using APPFramework::Utility::App;
using MetaCore::PlayerControlMessages;
using MetaCore::PlayerSetting;
using Rtc::RtcClient;
using UI::UIManager;

namespace {

/// Returns the canvas of the entry windows, which VaskUI manages; null if there is none. These windows can
/// appear at any time to ask the user something, even during loading.
engine::Maybe<engine::SceneObject> EntryCanvas() {
    const auto windows = engine::Scenes::Get().FindFirst<Vask::Internal::UI::VaskUI>();
    return windows ? windows->MobileTrans->Owner().Parent() : nullptr;
}

/// Returns whether a dialog is open in which the user has to press a button.
bool IsDialogOpen() {
    const auto windows = Vask::Internal::UI::VaskUI::ExistingInstance();
    return engine::Scenes::Get().FindFirst<UI::CommonRemindWindow>() || (windows && windows->HasNotice());
}

/// Mutes or unmutes the voices of nearby players, or those in a call if `isPhone` is true, as the user has
/// set it.
void ApplySpeakerSetting(bool isPhone) {
    const auto voice = RtcClient::Instance();
    voice->SetSpeakerEnable(voice->GetSpeakerEnable(isPhone), isPhone);
}

/// Returns to the device's normal input mode, in which the user can press buttons.
void ResetInputMode() {
    // `needHand` has no effect.
    PlayerSetting::inputMode(/*needHand=*/true);
}

}  // namespace

/// Mutes the sounds, hides the world and keeps the player from falling. RestoreSession() reverses this.
void SceneLoadingManager::SuspendSession() {
    // Fade out all sounds, and mute the videos.
    ToggleGlobalVolume(/*audible=*/false);
    ToggleGlobalVolume_cinevo(/*audible=*/false);
    ApplySpeakerSetting(/*isPhone=*/false);

    IsLoading = true;
    ResetInputMode();
    ChangeSetting(/*forLoading=*/true);
    // The player must not fall, because the next scene may have no floor yet.
    constexpr bool CanFall = false;
    engine::MessageBus::Get().Post(PlayerControlMessages::ControlPlayerCollider, CanFall);
}

/// Gives the user back what the loading screen has taken away: sound, movement and the view of the world.
void SceneLoadingManager::RestoreSession() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    if (App::IsVR()) bus.Post(PlayerControlMessages::UIEnablePlayerMove);
    ApplySpeakerSetting(/*isPhone=*/true);

    // Make sounds and videos audible again. ClearloadingProgress() does the same for the voices of nearby
    // players.
    ToggleGlobalVolume(/*audible=*/true);
    ToggleGlobalVolume_cinevo(/*audible=*/true);
    ClearloadingProgress();

    ResetInputMode();
    ChangeSetting(/*forLoading=*/false);
    constexpr bool CanFall = true;
    bus.Post(PlayerControlMessages::ControlPlayerCollider, CanFall);
}

// ---- Canvas and cameras

/// Prepares canvas and cameras for the loading screen or, if `forLoading` is false, restores them.
void SceneLoadingManager::ChangeSetting(bool forLoading) {
    // While the loading screen is open, draw its canvas in front of others.
    if (const auto canvas = UIManager::Instance()->mCanvas()) canvas->SetSortingOrder(forLoading ? 1 : 0);

    // Only in a headset, the world is visible around the screen, and has to be hidden.
    if (!App::IsVR()) return;
    if (forLoading)
        HideWorld();
    else
        ShowWorld();
}

/// Attaches the UI to the player, and hides everything except the UI and the entry windows, which VaskUI
/// manages. For headsets.
void SceneLoadingManager::HideWorld() {
    const int layer = GetVrLoadingLayer();
    engine::SceneObject& root = UIManager::Instance()->Owner();
    m_siblingIndex = root.SiblingIndex();
    root.SetParent(&Player::Instance()->trackingOriginTransform->Owner());

    // Change the layers of all objects below the UI's root, because each nested canvas is drawn on its own
    // layer.
    m_layers.clear();
    Utils::SetLayer(root, layer, &m_layers);
    if (const auto entryCanvas = EntryCanvas()) Utils::SetLayer(*entryCanvas, layer, &m_layers);
    // Check twice per second whether the UI is still in front of the user.
    UIManager::Instance()->ChangeUiFollowTime(0.5f);

    // Draw only the loading layer, on black.
    for (engine::Camera* camera : engine::Scenes::Get().FindAll<engine::Camera>()) {
        // Don't change cameras that draw into textures. Windows that stay open may show these textures.
        if (camera->target) continue;
        m_cameraMasks[camera] = camera->cullingMask;
        camera->cullingMask = engine::layers::Mask(layer);
        camera->clear = engine::CameraClear::Colour;
        camera->background = engine::Colour::Black();
    }
}

/// Shows the world in a headset again, and detaches the UI from the player. Reverses HideWorld().
void SceneLoadingManager::ShowWorld() {
    for (const auto& [camera, mask] : std::exchange(m_cameraMasks, {})) {
        if (!camera) continue;
        camera->cullingMask = mask;
        camera->clear = engine::CameraClear::Sky;
    }

    engine::SceneObject& root = UIManager::Instance()->Owner();
    root.SetParent(nullptr);
    // Make the UI's root survive scene loads again. It has lost that property while it was below the player.
    root.SurviveSceneLoads();
    root.SetSiblingIndex(m_siblingIndex);

    if (const auto entryCanvas = EntryCanvas()) Utils::RecoverLayer(*entryCanvas, m_layers);
    Utils::RecoverLayer(root, std::exchange(m_layers, {}));
    // The root itself always belongs to this layer, whatever was stored.
    root.SetLayer(engine::layers::ByName("UI"));
    // Check only once per second again whether the UI is in front of the user.
    UIManager::Instance()->ChangeUiFollowTime(1);
    ResetInputMode();
}

void SceneLoadingManager::OnAfterFrame() {
    // The user needs the hands to answer a dialog. During loading, the cameras draw only the loading layer,
    // so move the hands there.
    const bool needsHands = IsLoading && App::IsVR() && IsDialogOpen();
    if (needsHands == m_showsHands) return;
    m_showsHands = needsHands;

    ResetInputMode();
    Utils::HandLayerMgr& hands = Utils::handLayerMgr;
    hands.SetVRHandlayer(needsHands ? GetVrLoadingLayer() : hands.VROriHandLayer());
    const bool areOnOwnLayer = !needsHands;
    engine::MessageBus::Get().Post(MetaCore::Message::Type::OnVRHandLayerChanged, areOnOwnLayer);
}

// ---- Sound

/// Fades the volume of all sounds out, or in again.
void SceneLoadingManager::ToggleGlobalVolume(bool audible) {
    if (audible == m_areSoundsAudible) return;
    m_areSoundsAudible = audible;

    // Store the user's volume, to restore it later. If the volume is still fading in, keep the value that is
    // already stored.
    if (!audible && !m_volumeFade.Running()) m_soundVolume = engine::AudioListener::Volume();
    Utils::Stop(m_volumeFade);
    m_volumeFade = StartTask(LerpGlobalVolme(audible ? m_soundVolume : 0));
}

/// Fades the volume of all sounds to `end`.
engine::Task<> SceneLoadingManager::LerpGlobalVolme(float end) {
    constexpr float Seconds = 1;
    return Lerp(engine::AudioListener::Volume(), end, Seconds, &engine::AudioListener::SetVolume);
}

/// Mutes the videos, or restores their volume.
void SceneLoadingManager::ToggleGlobalVolume_cinevo(bool audible) {
    if (audible == m_areVideosAudible) return;
    m_areVideosAudible = audible;

    if (!audible) m_videoVolume = engine::VideoPlayer::MasterVolume();
    engine::VideoPlayer::SetMasterVolume(audible ? m_videoVolume : 0);
}

}  // namespace Telvo::Zuzi::QEL::Loading
