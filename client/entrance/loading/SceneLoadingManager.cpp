#include "client/entrance/loading/SceneLoadingManager.h"

#include <algorithm>

#include "client/config/application/ScreenTables.h"
#include "client/core/GlobalData.h"
#include "client/core/assets/AssetsCenter.h"
#include "client/core/session/NetworkManager.h"
#include "client/entrance/loading/LoadingPanel.h"
#include "client/entrance/loading/Utils.h"
#include "client/entrance/windows/FullDisk.h"
#include "client/framework/App.h"
#include "client/player/PlayerControlMessages.h"
#include "client/ui/UIManager.h"
#include "client/voice/RtcClient.h"
#include "engine/assets/Resources.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::Loading {

using APPFramework::Utility::App;
using Config::Define::Loading::CarouseImageData;
using MetaCore::PlayerControlMessages;
using Rtc::RtcClient;
using UI::UIManager;
using Event = MetaCore::Message::CoreEventType;
using Status = MetaCore::Message::SceneLoadingStatus;

namespace {

/// Argument of LoadingPanel::ChangeMode(): show the panel's look for loading, not the one for downloads.
constexpr bool LoadingLook = false;

/// Shows `texture` as the background of the loading screen, and hides the screen's texts.
void ShowBackground(LoadingPanel& panel, const engine::Asset<engine::Texture>& texture) {
    const auto picture = engine::ui::Sprite::Of(texture);
    picture->pivot = {0.5f, 0.5f};
    const auto setPicture = [&picture](engine::SceneObject& object) {
        if (const auto image = object.GetComponent<engine::ui::Image>()) image->SetSprite(picture);
    };
    setPicture(panel.Owner());
    // `carouselImage` contains the panel's parts for downloads. In the template, the third one is a picture.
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
    // Compare the text in lower case.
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
    engine::MessageBus& bus = engine::MessageBus::Get();
    using Self = SceneLoadingManager;
    using Messages = LoadingMessages;
    bus.Subscribe(MetaCore::Message::Type::CoreEvent, {this, &Self::OnCoreEvent}, engine::Immediately);
    bus.Subscribe(Messages::SimulateLoadSceneBegin, {this, &Self::OnSimulateLoadSceneBegin},
                  engine::Immediately);
    bus.Subscribe(Messages::AskForDealDownloadFailBegin, {this, &Self::OnAskForDealDownloadFail},
                  engine::Immediately);
    bus.Subscribe(Messages::CloseLoadingPanel, {this, [this] { CloseLoadingPanel(); }}, engine::Immediately);
    bus.Subscribe(Messages::Restart, {this, [this](const engine::Message&) { Clean(); }},
                  engine::Immediately);
}

void SceneLoadingManager::OnCoreEvent(const std::shared_ptr<CoreEvent>& event) {
    if (event->type == Event::EnterSpace || event->type == Event::EnterWorld) m_hasEnteredSpace = true;
}

/// Stops everything that is going on, but leaves the loading screen as it is. Called when the client
/// restarts.
void SceneLoadingManager::Clean() {
    for (engine::TaskHandle* task : {&m_spaceNameTask, &m_showStatesTask, &m_closeTask, &m_simulationTask})
        Utils::Stop(*task);
    m_stateQueue.clear();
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
    // If the bar starts nearly full, this call makes the panel update its text while the bar moves.
    // RefreshLoadingPanel() sets the same progress later, but that wouldn't start the updates.
    m_panel->UpdateLoadingProcess(startsNearlyFull ? MaxDownloadingProgress : 0);
    // Show no pictures until SetSpaceName() loads those for the destination.
    m_panel->CloseCarouseImg();

    // Mute the voices of other players with an override. Unlike the user's own setting, the override isn't
    // saved, so voices are back after a crash.
    RtcClient::Instance()->OverrideVoiceRange(0);
    if (App::IsVR()) engine::MessageBus::Get().Post(PlayerControlMessages::UIDisablePlayerMove);
    // Open the panel before it gets its pictures: they need its size, which comes from the canvas.
    UIManager::Instance()->Open(&m_panel->Owner());
    RefreshLoadingPanel(startsNearlyFull);

    // Mute all sounds, and keep the player from falling, until the screen closes.
    SuspendSession();
    SetBGImage(spaceId);
    if (const auto adaptor = Adaptor()) adaptor->OnOpenLoadingPanel(*m_panel);
    return true;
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

    // Forget the progress of the previous scene switch.
    Utils::Stop(m_closeTask);
    Utils::Stop(m_showStatesTask);
    m_stateQueue.clear();
    RefreshLoadingPanel(startsNearlyFull);
    UIManager::Instance()->Open(&panelObject);
    return true;
}

/// Prepares the panel for a new scene switch: its look, its progress and the name of the destination.
void SceneLoadingManager::RefreshLoadingPanel(bool startsNearlyFull) {
    const float progress = startsNearlyFull ? MaxDownloadingProgress : 0;
    // Only updates show the client's version.
    if (m_panel->_versionInfo) m_panel->_versionInfo->Owner().SetActive(false);
    m_panel->ChangeMode(LoadingLook, progress);
    // ChangeMode() does nothing if the template has no look for downloads, so set the progress here as well.
    m_panel->UpdateLoadingProcess(progress);
    if (!App::IsVR()) ShowDestination();
}

/// Shows the name of the space that the user is going to, as soon as it's known.
void SceneLoadingManager::ShowDestination() {
    // A downloaded module may show the destination in its own way.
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

/// Shows the name of the destination as soon as the session knows it. If the session never does, the task
/// runs until Clean() or the next ShowDestination() stops it.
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

/// Shows the name of the destination. The big world and personal spaces have internal names, so shows a
/// readable name for them, and also their pictures.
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

/// Returns the number of pictures for a kind of space, for example CarouseImage::BIGWORLD, and their texts.
/// Null if the loading screen has no table, or the table no entry for it.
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
    // In the catalog, the key of the picture is the space's id.
    engine::Catalog::OfClient().LoadAsset<engine::Texture>(engine::ToText(id))->Then({this, onLoaded});
}

// ---- The queue of progress states

void SceneLoadingManager::OnCoreEvent_SceneLoading(const State& state, bool resetsProgress) {
    Queue({.state = state, .action = nullptr}, resetsProgress);
}

void SceneLoadingManager::Queue(Entry entry, bool resetsProgress) {
    m_stateQueue.push_back(std::move(entry));
    if (!m_showStatesTask.Running()) m_showStatesTask = StartTask(DealLoadStates(resetsProgress));
}

/// Shows the queued progress states, one after the other. Ends when the queue is empty.
engine::Task<> SceneLoadingManager::DealLoadStates(bool resetsProgress) {
    // Wait for the next frame, so that `m_showStatesTask`, the handle of this task, is set before a state is
    // shown. Otherwise, Queue() could start a second task in the meantime.
    co_await engine::NextFrame();
    std::optional<State> previous;
    while (!m_stateQueue.empty()) {
        const Entry entry = std::move(m_stateQueue.front());
        m_stateQueue.pop_front();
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

/// Shows a progress state. Ends when its animation has ended. `resetsProgress`: whether loading begins with
/// an empty bar; false if the screen was open already, and only continues.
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
            co_await EndLoading(/*durationSec=*/0.5f, /*close=*/false);
            break;
        default:
            // The other states change nothing on the screen.
            break;
    }
}

/// Moves the progress bar to `progress`, but stops it before the end: the scene hasn't loaded yet.
engine::Task<> SceneLoadingManager::ShowLoadProgress(float progress) {
    using enum LoadingProType;
    const float goal = std::min(progress, MaxLoadingProgress);
    const float shown = CurShowProgress();
    constexpr float Step = 0.02f, SecondsPerStep = 0.1f, MaxSeconds = 2;
    // For a small step, the panel's own animation is enough. This condition is also true for NaN, with which
    // Lerp() would never end.
    if (!(goal - shown >= Step)) {
        ChangeLoadingProgress(goal, UpdateLoadingProcess);
        co_return;
    }

    const float seconds = std::min((goal - shown) / Step * SecondsPerStep, MaxSeconds);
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
    // With `keepLook`, the panel keeps its look for downloads, even when the progress reaches 1.
    const std::function<void(float)> show = [this](float progress) {
        if (m_panel) m_panel->UpdateDownloadProcess(progress, /*keepLook=*/true, /*atOnce=*/true);
    };
    // Move the bar to 99 percent, then slowly to the end. Show the full bar for a frame, unless animations
    // are turned off.
    co_await Lerp(CurShowProgress(), MaxDownloadingProgress, 0.5f, show);
    co_await Lerp(CurShowProgress(), 1, 0.5f, show);
    if (!BanLerp()) co_await engine::NextFrame();

    if (!autoChangeToLoading) co_return;
    if (m_panel) m_panel->ChangeMode(LoadingLook, 0);
    if (!BanLerp()) co_await engine::NextFrame();
}

engine::Task<> SceneLoadingManager::EndLoading(float durationSec, bool close) {
    const std::function<void(float)> show = [this](float progress) {
        if (m_panel) m_panel->UpdateLoadingProcess(progress, /*atOnce=*/true);
    };
    // The bar becomes full only when the screen closes. Until then, it stops a little before the end.
    const float goal = close ? 1 : MaxPreCloseLoadingPanelProgress;
    co_await Lerp(CurShowProgress(), goal, durationSec, show);
    // Let the user see the final progress for a frame, unless animations are turned off.
    if (!BanLerp()) co_await engine::NextFrame();
}

// ---- Closing

/// Returns whether the screen is closing, or will close after the queued states.
bool SceneLoadingManager::IsClosing() const {
    // The only actions in the queue are those that close the screen.
    const auto closesScreen = [](const Entry& entry) { return !entry.state; };
    return m_closeTask.Running() || std::ranges::any_of(m_stateQueue, closesScreen);
}

void SceneLoadingManager::CloseLoadingPanel(bool force) {
    const auto startClosing = [this, force] {
        Utils::Stop(m_closeTask);
        m_closeTask = StartTask(CoCloseLoadingPanel(/*animated=*/!force));
    };
    if (force) {
        Utils::Stop(m_showStatesTask);
        m_stateQueue.clear();
        startClosing();
    } else {
        Queue({.state = std::nullopt, .action = startClosing}, /*resetsProgress=*/false);
    }
}

/// Closes the screen, gives the user back sound, movement and the view of the world, and announces that. If
/// `animated` is true, first fills the progress bar.
engine::Task<> SceneLoadingManager::CoCloseLoadingPanel(bool animated) {
    if (!m_panel) co_return;

    // Skip the animations if the panel is hidden, for example by a dialog.
    if (animated && m_panel->Owner().ActiveInHierarchy()) {
        if (m_panel->IsDownloading()) co_await EndDownloading(/*autoChangeToLoading=*/true);
        co_await EndLoading(/*durationSec=*/0.5f, /*close=*/true);
    }

    // The panel may have been destroyed during the animations.
    if (m_panel) DestroyPanel();
    RestoreSession();
    if (const auto adaptor = Adaptor())
        engine::CatchAndLog("Loading screen", [&] { adaptor->OnCloseLoadingPanel(); });

    const bool hasEnteredSpace = std::exchange(m_hasEnteredSpace, false);
    engine::MessageBus::Get().Post(LoadingMessages::OnLoadingPanelEnd, hasEnteredSpace);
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

void SceneLoadingManager::ClearloadingProgress() {
    m_panel = nullptr;
    IsLoading = false;
    // Make the voices of nearby players audible again.
    RtcClient::Instance()->OverrideVoiceRange(std::nullopt);
}

// ---- Requests from the message bus

void SceneLoadingManager::OnSimulateLoadSceneBegin(const LoadingMessages::SimulatedLoad& load) {
    Utils::Stop(m_simulationTask);
    m_simulationTask = StartTask(SimulateLoad(load.second));
}

/// Shows a loading screen for `duration` seconds, although nothing is being loaded. Downloaded modules can
/// request this. They have to close the screen when they get the message SimulateLoadSceneEnd.
engine::Task<> SceneLoadingManager::SimulateLoad(float duration) {
    OpenLoadingPanel(/*startsNearlyFull=*/false, /*forceNew=*/false);
    co_await engine::NextFrame();
    co_await EndLoading(duration, /*close=*/false);
    engine::MessageBus::Get().Post(LoadingMessages::SimulateLoadSceneEnd);
}

/// Responds with a task that asks the user to try again. The sender of the request has to start it.
void SceneLoadingManager::OnAskForDealDownloadFail(const LoadingMessages::DownloadFailure& failure) {
    const auto task = std::make_shared<engine::Task<>>(CoDealDownloadFail(failure, /*checkBreak=*/nullptr));
    engine::MessageBus::Get().Post(LoadingMessages::AskForDealDownloadFailEnd, task);
}

/// Tells the user that a download has failed. Ends when the user wants to try again, or when `checkBreak`
/// returns true. `checkBreak` may be null.
engine::Task<> SceneLoadingManager::CoDealDownloadFail(LoadingMessages::DownloadFailure failure,
                                                       std::function<bool()> checkBreak) {
    const auto& [error, onAnswer] = failure;
    struct Dialog {
        engine::Ref<engine::SceneObject> window;
        bool answered = false;
    };
    const auto dialog = std::make_shared<Dialog>();
    const Utils::Action onRetry = [dialog, onAnswer = onAnswer] {
        if (onAnswer) onAnswer(/*triesAgain=*/true);
        dialog->answered = true;
    };
    const Utils::OnCreate onCreate = [dialog](engine::SceneObject& window) { dialog->window = &window; };
    const FailureTexts texts = FailureTextsFor(error);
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
