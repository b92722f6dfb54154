#include "client/entrance/loading/SceneLoadingManager.h"

#include <algorithm>

#include "client/config/application/ScreenTables.h"
#include "client/core/GlobalData.h"
#include "client/core/assets/AssetsCenter.h"
#include "client/core/session/NetworkManager.h"
#include "client/entrance/loading/LoadingPanel.h"
#include "client/entrance/loading/Utils.h"
#include "client/entrance/windows/FullDisk.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/framework/App.h"
#include "client/player/PlayerControlMessages.h"
#include "client/player/control/PlayerSetting.h"
#include "client/player/rig/InputManager.h"
#include "client/player/rig/Player.h"
#include "client/ui/UIManager.h"
#include "client/ui/remind/CommonRemindWindow.h"
#include "client/voice/RtcClient.h"
#include "engine/assets/Resources.h"
#include "engine/audio/AudioSource.h"
#include "engine/media/VideoPlayer.h"
#include "engine/render/Camera.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::Loading {

using APPFramework::InputSDK::InputManager;
using APPFramework::InputSDK::Player;
using APPFramework::Utility::App;
using Config::Define::Loading::CarouseImageData;
using MetaCore::PlayerControlMessages;
using MetaCore::PlayerSetting;
using Rtc::RtcClient;
using UI::UIManager;
using Event = MetaCore::Message::CoreEventType;
using Status = MetaCore::Message::SceneLoadingStatus;

namespace {

/// Returns the canvas of the windows in VaskUI, or null. These windows can appear at any time to ask the user
/// something, even during loading.
engine::Maybe<engine::SceneObject> EntryCanvas() {
    const auto windows = engine::Scenes::Get().FindFirst<Vask::Internal::UI::VaskUI>();
    return windows ? windows->MobileTrans->Owner().Parent() : nullptr;
}

/// Returns whether a dialog is open in which the user has to press a button.
bool IsDialogOpen() {
    const auto windows = Vask::Internal::UI::VaskUI::ExistingInstance();
    return engine::Scenes::Get().FindFirst<UI::CommonRemindWindow>() || (windows && windows->HasNotice());
}

/// Mutes or unmutes the voices of nearby players again, as the user has set it. If `isPhone` is true, does so
/// with the voices in a call.
void ApplySpeakerSetting(bool isPhone) {
    const auto voice = RtcClient::Instance();
    voice->SetSpeakerEnable(voice->GetSpeakerEnable(isPhone), isPhone);
}

/// Shows `texture` as the background of the loading screen, and hides the screen's texts.
void ShowBackground(LoadingPanel& panel, const engine::Asset<engine::Texture>& texture) {
    const auto picture = engine::ui::Sprite::Of(texture);
    picture->pivot = {0.5f, 0.5f};
    const auto setPicture = [&picture](engine::SceneObject& object) {
        if (const auto image = object.GetComponent<engine::ui::Image>()) image->SetSprite(picture);
    };
    setPicture(panel.Owner());
    // In the template, the third of the panel's parts for downloads is a picture.
    const auto& downloadParts = panel.carouselImage;
    if (downloadParts && downloadParts->ChildCount() > 2) setPicture(downloadParts->Child(2));

    // Hide the panel's texts, because the picture already contains them.
    const auto& loadingParts = panel.loadingUI;
    if (!loadingParts || loadingParts->ChildCount() == 0) return;
    engine::SceneObject& texts = loadingParts->Child(0);
    if (const auto image = texts.GetComponent<engine::ui::Image>()) image->SetEnabled(false);
    for (size_t i = 0; i < texts.ChildCount(); ++i) texts.Child(i).SetActive(false);
}

/// Returns whether `state` shows nothing new after `previous`: it has the same status and, if it reports a
/// progress, the same progress.
bool IsRepeated(const MetaCore::Message::SceneLoading& state,
                const std::optional<MetaCore::Message::SceneLoading>& previous) {
    if (!previous || previous->status != state.status) return false;
    const bool hasProgress = state.status == Status::DownloadProgressing ||
                             state.status == Status::LoadProgressing ||
                             state.status == Status::LoadProgressingCustom;
    return !hasProgress || previous->progress == state.progress;
}

struct FailureTexts {
    const char *title, *content;
};

/// Returns what to tell the user about the download error `error`.
FailureTexts FailureTextsFor(std::string error) {
    std::ranges::transform(error, error.begin(), [](unsigned char c) { return std::tolower(c); });
    // The disk is full, or other code has the file open.
    const bool cannotWrite =
        error.find("disk") != std::string::npos || error.find("sharing violation") != std::string::npos;
    if (cannotWrite) return {FullDisk::Title, FullDisk::NoDownload};
    if (error == "progress timeout") return {"等待超时", "等待超时，请重试"};
    return {"下载失败", "请检查网络设置"};
}

}  // namespace

void SceneLoadingManager::OnCreated() {
    constexpr bool Immediately = true;
    engine::MessageBus& bus = engine::MessageBus::Get();
    using Self = SceneLoadingManager;
    using Messages = LoadingMessages;
    bus.Subscribe(MetaCore::Message::Type::CoreEvent, {this, &Self::OnCoreEvent}, Immediately);
    bus.Subscribe(Messages::SimulateLoadSceneBegin, {this, &Self::OnSimulateLoadSceneBegin}, Immediately);
    bus.Subscribe(Messages::AskForDealDownloadFailBegin, {this, &Self::OnAskForDealDownloadFail},
                  Immediately);
    bus.Subscribe(Messages::CloseLoadingPanel, {this, [this] { CloseLoadingPanel(); }}, Immediately);
    bus.Subscribe(Messages::Restart, {this, [this](const engine::Message&) { Clean(); }}, Immediately);
}

void SceneLoadingManager::OnCoreEvent(const std::shared_ptr<CoreEvent>& event) {
    if (event->type == Event::EnterSpace || event->type == Event::EnterWorld) m_hasEnteredSpace = true;
}

void SceneLoadingManager::Clean() {
    for (engine::TaskHandle* task : {&m_spaceNameTask, &m_queueTask, &m_closeTask, &m_simulationTask})
        Utils::Stop(*task);
    m_queue.clear();
}

std::shared_ptr<Adaptor::ILoadingServiceAdaptor> SceneLoadingManager::Adaptor() {
    return MetaCore::Adaptor::AdaptorMgr::Inst().Get<Adaptor::ILoadingServiceAdaptor>();
}

bool SceneLoadingManager::BanLerp() {
    const auto adaptor = Adaptor();
    return adaptor && adaptor->BanLerp();
}

bool SceneLoadingManager::BanAutoClose() {
    const auto adaptor = Adaptor();
    return adaptor && adaptor->BanAutoClose();
}

int SceneLoadingManager::GetVrLoadingLayer() {
    const int loadingLayer = engine::layers::ByName("VrLoading");
    const bool exists = loadingLayer >= 0;
    return exists ? loadingLayer : engine::layers::ByName("UI");
}

float SceneLoadingManager::CurShowProgress() const { return m_panel ? m_panel->CurShowProgress() : 0; }

// ---- Opening

bool SceneLoadingManager::OpenLoadingPanel(bool startsNearlyFull, bool forceNew) {
    if (m_panel) return ReopenLoadingPanel(startsNearlyFull, forceNew);

    const auto source =
        engine::Resources::Load<engine::Template>(MetaCore::AssetsCenter::GetAssetsPath("UI/LoadingPanel"));
    if (!source) {
        engine::LogError("loading failed");
        return false;
    }
    m_panel = engine::Instantiate(source->Root())->GetComponent<LoadingPanel>();
    m_panel->UpdateLoadingProcess(startsNearlyFull ? MaxDownloadingProgress : 0);
    m_panel->CloseCarouseImg();

    // Mute the voices of other players with an override. Unlike the user's own setting, the override isn't
    // saved, so voices are back after a crash.
    RtcClient::Instance()->OverrideVoiceRange(0);
    if (App::IsVR()) engine::MessageBus::Get().Post(PlayerControlMessages::UIDisablePlayerMove);
    // Open the panel before it gets its pictures: they need its size, which comes from the canvas.
    UIManager::Instance()->Open(&m_panel->Owner());
    RefreshLoadingPanel(startsNearlyFull);

    SuspendSession();
    SetBGImage(spaceId);
    if (const auto adaptor = Adaptor()) adaptor->OnOpenLoadingPanel(*m_panel);
    return true;
}

/// Mutes the sounds, hides the world and keeps the player from falling. RestoreSession() reverses this.
void SceneLoadingManager::SuspendSession() {
    // Fade out all sounds, and mute the videos.
    ToggleGlobalVolume(/*audible=*/false);
    ToggleGlobalVolume_cinevo(/*audible=*/false);
    ApplySpeakerSetting(/*isPhone=*/false);

    IsLoading = true;
    PlayerSetting::inputMode(/*needHand=*/true);
    ChangeSetting(/*forLoading=*/true);
    // The player must not fall, because the next scene may have no floor yet.
    constexpr bool CanFall = false;
    engine::MessageBus::Get().Post(PlayerControlMessages::ControlPlayerCollider, CanFall);
}

/// Opens the loading panel although it exists already. Returns whether it starts again from the beginning. If
/// not, it only becomes visible, and continues.
bool SceneLoadingManager::ReopenLoadingPanel(bool startsNearlyFull, bool forceNew) {
    engine::SceneObject& panelObject = m_panel->Owner();
    const bool startsAgain = forceNew || IsClosing();
    if (!startsAgain) {
        panelObject.SetActive(true);
        return false;
    }

    Utils::Stop(m_closeTask);
    Utils::Stop(m_queueTask);
    m_queue.clear();
    RefreshLoadingPanel(startsNearlyFull);
    UIManager::Instance()->Open(&panelObject);
    return true;
}

void SceneLoadingManager::RefreshLoadingPanel(bool startsNearlyFull) {
    const float progress = startsNearlyFull ? MaxDownloadingProgress : 0;
    if (m_panel->_versionInfo) m_panel->_versionInfo->Owner().SetActive(false);
    m_panel->ChangeMode(/*downloadOrLoad=*/false, progress);
    m_panel->UpdateLoadingProcess(progress);
    if (!App::IsVR()) ShowDestination();
}

void SceneLoadingManager::ShowDestination() {
    const auto adaptor = Adaptor();
    const bool isShownByAdaptor = adaptor && adaptor->CheckRefreshLoadingPanel(*m_panel);
    if (isShownByAdaptor) return;

    Utils::Stop(m_spaceNameTask);
    const std::string name = MetaCore::GlobalData::Instance().GetCurSpace()->name.value_or("");
    if (!name.empty())
        SetSpaceName(name);
    else
        m_spaceNameTask = StartTask(WaitForSpaceName());
}

engine::Task<> SceneLoadingManager::WaitForSpaceName() {
    while (true) {
        const auto session = MetaCore::NetworkManager::Instance();
        const std::string name = session->CurrentSpace ? session->CurrentSpace->Name.value_or("") : "";
        if (!name.empty()) {
            SetSpaceName(name);
            co_return;
        }
        co_await engine::Seconds(0.1);
    }
}

void SceneLoadingManager::SetSpaceName(const std::string& name) {
    if (!m_panel) return;

    const bool isBigWorld = name == CarouseImage::BIGWORLD;
    const bool isPersonalSpace = name.find(CarouseImage::PERSONAL_SPACE) != std::string::npos;
    if (isBigWorld) {
        if (const auto pictures = FindPictures(CarouseImage::BIGWORLD))
            m_panel->LoadBigWorldCarouseImg(pictures->count, pictures->texts);
        m_panel->destination->SetText("欧斯楚大世界");
    } else if (isPersonalSpace) {
        if (const auto pictures = FindPictures(CarouseImage::PERSONAL_SPACE))
            m_panel->LoadPersonalSpaceCarouseImg(pictures->count, pictures->texts);
        m_panel->destination->SetText("个人空间");
    } else {
        m_panel->destination->SetText(name);
    }
}

std::optional<SceneLoadingManager::Pictures> SceneLoadingManager::FindPictures(const std::string& spaceKind) {
    const auto adaptor = Adaptor();
    const auto table = adaptor ? adaptor->GetConfig<CarouseImageData>() : nullptr;
    if (!table) return std::nullopt;

    const auto count = table->imgCountDic.find(spaceKind);
    const auto texts = table->guideTextDic.find(spaceKind);
    const bool hasEntry = count != table->imgCountDic.end() && texts != table->guideTextDic.end();
    if (!hasEntry) return std::nullopt;
    return Pictures{.count = count->second, .texts = texts->second};
}

void SceneLoadingManager::SetBGImage(uint64_t id) {
    // Only the spaces with these ids have a picture.
    constexpr uint64_t FirstId = 790273982591, LastId = 790273982598;
    if (id < FirstId || id > LastId) return;

    using Load = engine::LoadRequestOf<engine::Asset<engine::Texture>>;
    const auto onLoaded = [this, id](Load& load) {
        // The user may be on the way to another space by now.
        const bool isOutdated = id != spaceId;
        if (!load.Result() || !m_panel || isOutdated) return;
        ShowBackground(*m_panel, load.Result());
    };
    engine::Catalog::OfClient().LoadAsset<engine::Texture>(engine::ToText(id))->Then({this, onLoaded});
}

// ---- Canvas, cameras and sound while the screen is open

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

/// Attaches the UI to the player, and hides everything except the UI and the windows in VaskUI. For headsets.
void SceneLoadingManager::HideWorld() {
    const int layer = GetVrLoadingLayer();
    engine::SceneObject& root = UIManager::Instance()->Owner();
    m_siblingIndex = root.SiblingIndex();
    root.SetParent(&Player::Instance()->trackingOriginTransform->Owner());

    // Change the layers of all objects below the UI's root, because each nested canvas is drawn on its own
    // layer.
    m_layers.clear();
    Utils::SetLayer(root, layer, &m_layers);
    if (const auto entry = EntryCanvas()) Utils::SetLayer(*entry, layer, &m_layers);
    // Check twice per second whether the UI is still in front of the user. ShowWorld() sets this back to once
    // per second.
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

/// Reverses HideWorld().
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

    if (const auto entry = EntryCanvas()) Utils::RecoverLayer(*entry, m_layers);
    Utils::RecoverLayer(root, std::exchange(m_layers, {}));
    root.SetLayer(engine::layers::ByName("UI"));
    UIManager::Instance()->ChangeUiFollowTime(1);
    PlayerSetting::inputMode(/*needHand=*/true);
}

void SceneLoadingManager::OnAfterFrame() {
    // The user of a headset needs the hands to answer a dialog. During loading, the cameras draw only the
    // loading layer, so move the hands there while a dialog is open.
    const bool needsHands = IsLoading && App::IsVR() && IsDialogOpen();
    if (needsHands == m_showsHands) return;
    m_showsHands = needsHands;

    PlayerSetting::inputMode(/*needHand=*/true);
    Utils::HandLayerMgr& hands = Utils::handLayerMgr;
    hands.SetVRHandlayer(needsHands ? GetVrLoadingLayer() : hands.VROriHandLayer());
    const bool areOnOwnLayer = !needsHands;
    engine::MessageBus::Get().Post(MetaCore::Message::Type::OnVRHandLayerChanged, areOnOwnLayer);
}

void SceneLoadingManager::ToggleGlobalVolume(bool audible) {
    if (audible == m_areSoundsAudible) return;
    m_areSoundsAudible = audible;

    // Store the user's volume, to restore it later. If the volume is still fading in, keep the value that is
    // already stored.
    if (!audible && !m_volumeFade.Running()) m_soundVolume = engine::AudioListener::Volume();
    Utils::Stop(m_volumeFade);
    m_volumeFade = StartTask(LerpGlobalVolme(audible ? m_soundVolume : 0));
}

engine::Task<> SceneLoadingManager::LerpGlobalVolme(float end) {
    constexpr float Seconds = 1;
    return Lerp(engine::AudioListener::Volume(), end, Seconds, &engine::AudioListener::SetVolume);
}

void SceneLoadingManager::ToggleGlobalVolume_cinevo(bool audible) {
    if (audible == m_areVideosAudible) return;
    m_areVideosAudible = audible;

    if (!audible) m_videoVolume = engine::VideoPlayer::MasterVolume();
    engine::VideoPlayer::SetMasterVolume(audible ? m_videoVolume : 0);
}

// ---- The queue of progress states

void SceneLoadingManager::OnCoreEvent_SceneLoading(const State& state, bool resetsProgress) {
    Queue({state, nullptr}, resetsProgress);
}

void SceneLoadingManager::Queue(Entry entry, bool resetsProgress) {
    m_queue.push_back(std::move(entry));
    if (!m_queueTask.Running()) m_queueTask = StartTask(DealLoadStates(resetsProgress));
}

engine::Task<> SceneLoadingManager::DealLoadStates(bool resetsProgress) {
    // Wait for the next frame, so that `m_queueTask`, the handle of this task, is set before a state is
    // shown. Otherwise, Queue() could start a second task in the meantime.
    co_await engine::NextFrame();
    std::optional<State> previous;
    while (!m_queue.empty()) {
        const Entry entry = std::move(m_queue.front());
        m_queue.pop_front();
        if (!entry.state) {
            // An entry without a state closes the screen.
            entry.action();
            continue;
        }
        if (IsRepeated(*entry.state, previous)) continue;
        co_await ShowState(*entry.state, resetsProgress);
        previous = entry.state;
    }
}

engine::Task<> SceneLoadingManager::ShowState(State state, bool resetsProgress) {
    using enum LoadingProType;
    switch (state.status) {
        case Status::BeginDownload:
            ChangeLoadingProgress(0, UpdateDownloadProcess, /*atOnce=*/true);
            break;
        case Status::DownloadProgressing:
            ChangeLoadingProgress(std::min(state.progress, MaxDownloadingProgress), UpdateDownloadProcess);
            break;
        case Status::EndDownload:
            co_await EndDownloading(/*autoChangeToLoading=*/true);
            break;
        case Status::BeginLoad:
            if (resetsProgress) ChangeLoadingProgress(0, UpdateLoadingProcess, /*atOnce=*/true);
            break;
        case Status::LoadProgressing:
            co_await ShowLoadProgress(state.progress);
            break;
        case Status::EndLoad:
            co_await EndLoading(BanLerp() ? 0.1f : 0.5f, /*close=*/false);
            break;
        default:
            // Other states need no action. It's not necessary to free assets here, because each is freed with
            // its last reference.
            break;
    }
}

engine::Task<> SceneLoadingManager::ShowLoadProgress(float progress) {
    using enum LoadingProType;
    const float goal = std::min(progress, MaxLoadingProgress);
    const float shown = CurShowProgress();
    constexpr float Step = 0.02f;
    // Show a small step without Lerp(). The condition is also true for NaN: Lerp() to NaN would never end.
    if (!(goal - shown >= Step)) {
        ChangeLoadingProgress(goal, UpdateLoadingProcess);
        co_return;
    }

    const float seconds = std::min((goal - shown) / Step * 0.1f, 2.0f);
    const std::function<void(float)> show = [this](float value) {
        ChangeLoadingProgress(value, UpdateLoadingProcess, /*atOnce=*/true);
    };
    co_await Lerp(shown, goal, seconds, show);
}

void SceneLoadingManager::ChangeLoadingProgress(float progress, LoadingProType type, bool atOnce) {
    if (!m_panel) return;
    if (type == LoadingProType::UpdateLoadingProcess)
        m_panel->UpdateLoadingProcess(progress, atOnce);
    else if (type == LoadingProType::UpdateDownloadProcess)
        m_panel->UpdateDownloadProcess(progress, /*keepLook=*/false, atOnce);
}

engine::Task<> SceneLoadingManager::Lerp(float from, float end, float time,
                                         std::function<void(float)> onLerp) {
    if (BanLerp() || time <= 0) {
        onLerp(end);
        co_return;
    }

    float remaining = time;
    while (true) {
        remaining -= engine::FrameTime();
        const float share = engine::Clamp01((time - remaining) / time);
        onLerp(from + share * (end - from));
        if (remaining <= 0) co_return;
        co_await engine::NextFrame();
    }
}

engine::Task<> SceneLoadingManager::EndDownloading(bool autoChangeToLoading) {
    // With `keepLook`, the panel keeps its parts for downloads, even when the progress reaches 1.
    const std::function<void(float)> show = [this](float progress) {
        if (m_panel) m_panel->UpdateDownloadProcess(progress, /*keepLook=*/true, /*atOnce=*/true);
    };
    // Move the bar to 99 percent, then slowly to the end. Show the full bar for a frame, unless animations
    // are turned off.
    co_await Lerp(CurShowProgress(), MaxDownloadingProgress, 0.5f, show);
    co_await Lerp(CurShowProgress(), 1, 0.5f, show);
    if (!BanLerp()) co_await engine::NextFrame();

    if (!autoChangeToLoading) co_return;
    if (m_panel) m_panel->ChangeMode(/*downloadOrLoad=*/false, 0);
    if (!BanLerp()) co_await engine::NextFrame();
}

engine::Task<> SceneLoadingManager::EndLoading(float durationSec, bool close) {
    const std::function<void(float)> show = [this](float progress) {
        if (m_panel) m_panel->UpdateLoadingProcess(progress, /*atOnce=*/true);
    };
    // The bar becomes full only when the screen closes. Until then, it stops a little before the end.
    const float goal = close ? 1 : MaxPreCloseLoadingPanelProgress;
    co_await Lerp(CurShowProgress(), goal, durationSec, show);
    if (!BanLerp()) co_await engine::NextFrame();
}

// ---- Closing

bool SceneLoadingManager::IsClosing() const {
    // The only actions in the queue are those that close the screen.
    const auto closesScreen = [](const Entry& entry) { return !entry.state; };
    return m_closeTask.Running() || std::ranges::any_of(m_queue, closesScreen);
}

void SceneLoadingManager::CloseLoadingPanel(bool force) {
    const auto close = [this, force] {
        Utils::Stop(m_closeTask);
        m_closeTask = StartTask(CoCloseLoadingPanel(!force));
    };
    if (force) {
        Utils::Stop(m_queueTask);
        m_queue.clear();
        close();
    } else {
        // Show the queued states first.
        Queue({.state = std::nullopt, .action = close}, /*resetsProgress=*/false);
    }
}

engine::Task<> SceneLoadingManager::CoCloseLoadingPanel(bool animated) {
    if (!m_panel) co_return;

    // Skip the animations if the panel is hidden, for example by a dialog.
    if (animated && m_panel->Owner().ActiveInHierarchy()) {
        if (m_panel->IsDownloading()) co_await EndDownloading(/*autoChangeToLoading=*/true);
        co_await EndLoading(0.5f, /*close=*/true);
    }

    // The panel may have been destroyed during the animations.
    if (m_panel) DestroyPanel();
    RestoreSession();
    if (const auto adaptor = Adaptor())
        engine::CatchAndLog("Loading screen", [&] { adaptor->OnCloseLoadingPanel(); });

    const bool hasEntered = std::exchange(m_hasEnteredSpace, false);
    engine::MessageBus::Get().Post(LoadingMessages::OnLoadingPanelEnd, hasEntered);
}

void SceneLoadingManager::DestroyPanel() {
    engine::LogInfo("StartDestroyloading....");
    m_panel->CloseCarouseImg();
    // Let voices be heard again before the panel closes: a window with sound settings may reappear then, and
    // has to show the user's own setting.
    RtcClient::Instance()->OverrideVoiceRange(std::nullopt);
    Utils::DestroyUI(&m_panel->Owner());
    engine::LogInfo("EndDestroyloading....");
}

void SceneLoadingManager::RestoreSession() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    if (App::IsVR()) bus.Post(PlayerControlMessages::UIEnablePlayerMove);
    ApplySpeakerSetting(/*isPhone=*/true);
    ToggleGlobalVolume(/*audible=*/true);
    ToggleGlobalVolume_cinevo(/*audible=*/true);
    ClearloadingProgress();
    PlayerSetting::inputMode(/*needHand=*/true);
    ChangeSetting(/*forLoading=*/false);
    constexpr bool CanFall = true;
    bus.Post(PlayerControlMessages::ControlPlayerCollider, CanFall);
}

/// Marks the loading screen as closed without destroying it, and makes voices audible again.
void SceneLoadingManager::ClearloadingProgress() {
    m_panel = nullptr;
    IsLoading = false;
    RtcClient::Instance()->OverrideVoiceRange(std::nullopt);
}

// ---- Requests from the message bus

void SceneLoadingManager::OnSimulateLoadSceneBegin(const LoadingMessages::SimulatedLoad& load) {
    Utils::Stop(m_simulationTask);
    m_simulationTask = StartTask(SimulateLoad(load.second));
}

engine::Task<> SceneLoadingManager::SimulateLoad(float duration) {
    OpenLoadingPanel(/*startsNearlyFull=*/false, /*forceNew=*/false);
    co_await engine::NextFrame();
    co_await EndLoading(duration, /*close=*/false);
    engine::MessageBus::Get().Post(LoadingMessages::SimulateLoadSceneEnd);
}

void SceneLoadingManager::OnAskForDealDownloadFail(const LoadingMessages::DownloadFailure& failure) {
    const auto task = std::make_shared<engine::Task<>>(CoDealDownloadFail(failure, /*checkBreak=*/nullptr));
    engine::MessageBus::Get().Post(LoadingMessages::AskForDealDownloadFailEnd, task);
}

engine::Task<> SceneLoadingManager::CoDealDownloadFail(LoadingMessages::DownloadFailure data,
                                                       std::function<bool()> checkBreak) {
    struct Dialog {
        engine::Ref<engine::SceneObject> window;
        bool answered = false;
    };
    const auto dialog = std::make_shared<Dialog>();
    const Utils::Action onRetry = [dialog, retry = data.second] {
        if (retry) retry(true);
        dialog->answered = true;
    };
    const Utils::OnCreate onCreate = [dialog](engine::SceneObject& window) { dialog->window = &window; };
    const FailureTexts texts = FailureTextsFor(data.first);
    // In a headset, only the loading layer is visible. On other devices, -1 keeps the template's layers.
    const int layer = App::IsVR() ? GetVrLoadingLayer() : -1;
    Utils::ShowOneChooseWindow(texts.title, texts.content, "重试", onRetry, layer, onCreate);

    // Wait until the dialog has opened, then until the user has answered.
    while (!dialog->window.WasSet()) co_await engine::NextFrame();
    while (!dialog->answered) {
        if (checkBreak && checkBreak()) {
            Utils::DestroyUI(dialog->window.Get());
            co_return;
        }
        co_await engine::NextFrame();
    }
}

}  // namespace Telvo::Zuzi::QEL::Loading
