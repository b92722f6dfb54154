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

void SceneLoadingManager::OnCreated() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    using Self = SceneLoadingManager;
    using Messages = LoadingMessages;
    bus.Subscribe(MetaCore::Message::Type::CoreEvent, {this, &Self::OnCoreEvent}, true);
    bus.Subscribe(Messages::SimulateLoadSceneBegin, {this, &Self::OnSimulateLoadSceneBegin}, true);
    bus.Subscribe(Messages::AskForDealDownloadFailBegin, {this, &Self::OnAskForDealDownloadFail}, true);
    bus.Subscribe(Messages::CloseLoadingPanel, {this, [this] { CloseLoadingPanel(); }}, true);
    bus.Subscribe(Messages::Restart, {this, [this](const engine::Message&) { Clean(); }}, true);
}

void SceneLoadingManager::OnCoreEvent(const std::shared_ptr<CoreEvent>& event) {
    if (event->type == Event::EnterSpace || event->type == Event::EnterWorld) enterWorldOrSpace = true;
}

void SceneLoadingManager::Clean() {
    for (engine::TaskHandle* task :
         {&delayShowSpaceNameTask, &dealLoadMsgs, &closeLoadingPanel, &simulateLoadSceneBegin})
        Utils::Stop(*task);
    loadStates.clear();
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
    const int own = engine::layers::ByName("VrLoading");
    return own >= 0 ? own : engine::layers::ByName("UI");
}

float SceneLoadingManager::CurShowProgress() const {
    return loadingProgress ? loadingProgress->CurShowProgress() : 0;
}

// ---- Opening

bool SceneLoadingManager::OpenLoadingPanel(bool setProcess, bool forceNew) {
    if (loadingProgress) {
        engine::SceneObject& panel = loadingProgress->Owner();
        if (!forceNew && !IsClosing()) {
            panel.SetActive(true);
            return false;
        }
        Utils::Stop(closeLoadingPanel);
        Utils::Stop(dealLoadMsgs);
        loadStates.clear();
        RefreshLoadingPanel(setProcess);
        UIManager::Instance()->Open(&panel);
        return true;
    }
    const auto source =
        engine::Resources::Load<engine::Template>(MetaCore::AssetsCenter::GetAssetsPath("UI/LoadingPanel"));
    if (!source) {
        engine::LogError("loading failed");
        return false;
    }
    loadingProgress = engine::Instantiate(source->Root())->GetComponent<LoadingPanel>();
    loadingProgress->UpdateLoadingProcess(setProcess ? MaxDownloadingProgress : 0);
    loadingProgress->CloseCarouseImg();

    // Mute the voices of other players with an override. Unlike the user's own setting, the override isn't
    // saved, so voices are back after a crash.
    RtcClient::Instance()->OverrideVoiceRange(0);
    if (App::IsVR()) engine::MessageBus::Get().Post(PlayerControlMessages::UIDisablePlayerMove);
    // Open the panel before it gets its pictures: they need its size, which comes from the canvas.
    UIManager::Instance()->Open(&loadingProgress->Owner());
    RefreshLoadingPanel(setProcess);
    ToggleGlobalVolume(false);
    ToggleGlobalVolume_cinevo(false);
    RtcClient::Instance()->SetSpeakerEnable(RtcClient::Instance()->GetSpeakerEnable(false), false);
    IsLoading = true;
    PlayerSetting::inputMode(true);
    ChangeSetting(true);
    engine::MessageBus::Get().Post(PlayerControlMessages::ControlPlayerCollider, false);
    SetBGImage(spaceId);
    if (const auto adaptor = Adaptor()) adaptor->OnOpenLoadingPanel(*loadingProgress);
    return true;
}

void SceneLoadingManager::RefreshLoadingPanel(bool setProcess) {
    const float progress = setProcess ? MaxDownloadingProgress : 0;
    if (loadingProgress->_versionInfo) loadingProgress->_versionInfo->Owner().SetActive(false);
    loadingProgress->ChangeMode(false, progress);
    loadingProgress->UpdateLoadingProcess(progress);
    if (App::IsVR()) return;
    const auto adaptor = Adaptor();
    if (adaptor && adaptor->CheckRefreshLoadingPanel(*loadingProgress)) return;
    Utils::Stop(delayShowSpaceNameTask);
    const std::string name = MetaCore::GlobalData::Instance().GetCurSpace()->name.value_or("");
    if (!name.empty())
        SetSpaceName(name);
    else
        delayShowSpaceNameTask = StartTask(WaitForSpaceName());
}

engine::Task<> SceneLoadingManager::WaitForSpaceName() {
    while (true) {
        const auto session = MetaCore::NetworkManager::Instance();
        const std::string name = session->CurrentSpace ? session->CurrentSpace->Name.value_or("") : "";
        if (!name.empty()) co_return SetSpaceName(name);
        co_await engine::Seconds(0.1);
    }
}

void SceneLoadingManager::SetSpaceName(const std::string& name) {
    if (!loadingProgress) return;
    const auto show = [this](const char* kind, auto load, const char* shown) {
        const auto adaptor = Adaptor();
        const auto table = adaptor ? adaptor->GetConfig<CarouseImageData>() : nullptr;
        if (table && table->imgCountDic.contains(kind) && table->guideTextDic.contains(kind))
            (loadingProgress.Get()->*load)(table->imgCountDic.at(kind), table->guideTextDic.at(kind));
        loadingProgress->destination->SetText(shown);
    };
    if (name == CarouseImage::BIGWORLD)
        show(CarouseImage::BIGWORLD, &LoadingPanel::LoadBigWorldCarouseImg, "欧斯楚大世界");
    else if (name.find(CarouseImage::PERSONAL_SPACE) != std::string::npos)
        show(CarouseImage::PERSONAL_SPACE, &LoadingPanel::LoadPersonalSpaceCarouseImg, "个人空间");
    else
        loadingProgress->destination->SetText(name);
}

void SceneLoadingManager::SetBGImage(uint64_t id) {
    constexpr uint64_t First = 790273982591, Last = 790273982598;
    if (id < First || id > Last) return;
    using Load = engine::LoadRequestOf<engine::Asset<engine::Texture>>;
    const auto show = [this, id](Load& load) {
        if (!load.Result() || !loadingProgress || id != spaceId) return;
        const auto picture = engine::ui::Sprite::Of(load.Result());
        picture->pivot = {0.5f, 0.5f};
        const auto give = [&](engine::SceneObject& object) {
            if (const auto image = object.GetComponent<engine::ui::Image>()) image->SetSprite(picture);
        };
        give(loadingProgress->Owner());
        const auto& group = loadingProgress->carouselImage;
        if (group && group->ChildCount() > 2) give(group->Child(2));
        // Hide the panel's texts, because the picture already contains them.
        const auto& area = loadingProgress->loadingUI;
        if (!area || area->ChildCount() == 0) return;
        engine::SceneObject& texts = area->Child(0);
        if (const auto image = texts.GetComponent<engine::ui::Image>()) image->SetEnabled(false);
        for (size_t i = 0; i < texts.ChildCount(); ++i) texts.Child(i).SetActive(false);
    };
    engine::Catalog::OfClient().LoadAsset<engine::Texture>(engine::ToText(id))->Then({this, show});
}

// ---- Canvas, cameras and sound while the screen is open

void SceneLoadingManager::ChangeSetting(bool open) {
    if (const auto canvas = UIManager::Instance()->mCanvas()) canvas->SetSortingOrder(open ? 1 : 0);
    if (!App::IsVR()) return;
    if (open)
        HideWorld();
    else
        ShowWorld();
}

/// Returns the canvas of the windows in VaskUI, or null. These windows can appear at any time to ask the user
/// something, even during loading.
static engine::Maybe<engine::SceneObject> EntryCanvas() {
    const auto windows = engine::Scenes::Get().FindFirst<Vask::Internal::UI::VaskUI>();
    return windows ? windows->MobileTrans->Owner().Parent() : nullptr;
}

/// Attaches the UI to the player, and hides everything except the UI and the windows in VaskUI. For headsets.
void SceneLoadingManager::HideWorld() {
    const int layer = GetVrLoadingLayer();
    engine::SceneObject& root = UIManager::Instance()->Owner();
    nowSiblingIndex = root.SiblingIndex();
    root.SetParent(&Player::Instance()->trackingOriginTransform->Owner());
    // Change the layers of all objects below the UI's root, because each nested canvas is drawn on its own
    // layer.
    m_layers.clear();
    Utils::SetLayer(root, layer, &m_layers);
    if (const auto entry = EntryCanvas()) Utils::SetLayer(*entry, layer, &m_layers);
    UIManager::Instance()->ChangeUiFollowTime(0.5f);
    for (engine::Camera* camera : engine::Scenes::Get().FindAll<engine::Camera>()) {
        // Don't change cameras that draw into textures. Windows that stay open may show these textures.
        if (camera->target) continue;
        cameradic[camera] = camera->cullingMask;
        camera->cullingMask = engine::layers::Mask(layer);
        camera->clear = engine::CameraClear::Colour;
        camera->background = engine::Colour::Black();
    }
}

void SceneLoadingManager::ShowWorld() {
    for (const auto& [camera, mask] : std::exchange(cameradic, {})) {
        if (!camera) continue;
        camera->cullingMask = mask;
        camera->clear = engine::CameraClear::Sky;
    }
    engine::SceneObject& root = UIManager::Instance()->Owner();
    root.SetParent(nullptr);
    // Make the UI's root survive scene loads again. It has lost that property while it was below the player.
    root.SurviveSceneLoads();
    root.SetSiblingIndex(nowSiblingIndex);
    if (const auto entry = EntryCanvas()) Utils::RecoverLayer(*entry, m_layers);
    Utils::RecoverLayer(root, std::exchange(m_layers, {}));
    root.SetLayer(engine::layers::ByName("UI"));
    UIManager::Instance()->ChangeUiFollowTime(1);
    PlayerSetting::inputMode(true);
}

void SceneLoadingManager::OnAfterFrame() {
    const auto isAsked = [] {
        const auto windows = Vask::Internal::UI::VaskUI::ExistingInstance();
        return engine::Scenes::Get().FindFirst<UI::CommonRemindWindow>() || (windows && windows->HasNotice());
    };
    const bool wanted = IsLoading && App::IsVR() && isAsked();
    if (wanted == std::exchange(m_showsHands, wanted)) return;
    PlayerSetting::inputMode(true);
    Utils::HandLayerMgr& hands = Utils::handLayerMgr;
    hands.SetVRHandlayer(wanted ? GetVrLoadingLayer() : hands.VROriHandLayer());
    engine::MessageBus::Get().Post(MetaCore::Message::Type::OnVRHandLayerChanged, !wanted);
}

void SceneLoadingManager::ToggleGlobalVolume(bool audible) {
    if (audible == std::exchange(toggleGlobalVolume, audible)) return;
    // Store the user's volume, to restore it later. If the volume is still fading in, keep the value that is
    // already stored.
    if (!audible && !lerpGlobalVolme.Running()) tempGlobalVolume = engine::AudioListener::Volume();
    Utils::Stop(lerpGlobalVolme);
    lerpGlobalVolme = StartTask(LerpGlobalVolme(audible ? tempGlobalVolume : 0));
}

engine::Task<> SceneLoadingManager::LerpGlobalVolme(float end) {
    return Lerp(engine::AudioListener::Volume(), end, 1, &engine::AudioListener::SetVolume);
}

void SceneLoadingManager::ToggleGlobalVolume_cinevo(bool audible) {
    if (audible == std::exchange(toggleGlobalVolume_cinevo, audible)) return;
    if (!audible) tempGlobalVolume_cinevo = engine::VideoPlayer::MasterVolume();
    engine::VideoPlayer::SetMasterVolume(audible ? tempGlobalVolume_cinevo : 0);
}

// ---- The queue of progress states

void SceneLoadingManager::OnCoreEvent_SceneLoading(const State& state, bool isOpenLoadingByThis) {
    Queue({state, nullptr}, isOpenLoadingByThis);
}

void SceneLoadingManager::Queue(Entry entry, bool isOpenLoadingByThis) {
    loadStates.push_back(std::move(entry));
    if (!dealLoadMsgs.Running()) dealLoadMsgs = StartTask(DealLoadStates(isOpenLoadingByThis));
}

engine::Task<> SceneLoadingManager::DealLoadStates(bool isOpenLoadingByThis) {
    // Wait for the next frame, so that `dealLoadMsgs`, the handle of this task, is set before a state is
    // shown. Otherwise, Queue() could start a second task in the meantime.
    co_await engine::NextFrame();
    std::optional<State> previous;
    while (!loadStates.empty()) {
        const Entry entry = std::move(loadStates.front());
        loadStates.pop_front();
        if (!entry.state) {
            entry.action();
            continue;
        }
        const State& state = *entry.state;
        const bool progresses = state.status == Status::DownloadProgressing ||
                                state.status == Status::LoadProgressing ||
                                state.status == Status::LoadProgressingCustom;
        if (previous && previous->status == state.status &&
            (!progresses || previous->progress == state.progress))
            continue;
        co_await ShowState(state, isOpenLoadingByThis);
        previous = state;
    }
}

engine::Task<> SceneLoadingManager::ShowState(State state, bool isOpenLoadingByThis) {
    using enum LoadingProType;
    switch (state.status) {
        case Status::BeginDownload:
            ChangeLoadingProgress(0, UpdateDownloadProcess, true);
            break;
        case Status::DownloadProgressing:
            ChangeLoadingProgress(std::min(state.progress, MaxDownloadingProgress), UpdateDownloadProcess);
            break;
        case Status::EndDownload:
            co_await EndDownloading(true);
            break;
        case Status::BeginLoad:
            if (isOpenLoadingByThis) ChangeLoadingProgress(0, UpdateLoadingProcess, true);
            break;
        case Status::LoadProgressing: {
            const float goal = std::min(state.progress, MaxLoadingProgress), shown = CurShowProgress();
            constexpr float Step = 0.02f;
            // Show a small step without Lerp(). The condition is also true for NaN: Lerp() to NaN would never
            // end.
            if (!(goal - shown >= Step)) {
                ChangeLoadingProgress(goal, UpdateLoadingProcess);
                break;
            }
            const std::function<void(float)> show = [this](float progress) {
                ChangeLoadingProgress(progress, UpdateLoadingProcess, true);
            };
            co_await Lerp(shown, goal, std::min((goal - shown) / Step * 0.1f, 2.0f), show);
            break;
        }
        case Status::EndLoad:
            co_await EndLoading(BanLerp() ? 0.1f : 0.5f, false);
            break;
        default:
            // Other states need no action. It's not necessary to free assets here, because each is freed with
            // its last reference.
            break;
    }
}

void SceneLoadingManager::ChangeLoadingProgress(float progress, LoadingProType type,
                                                bool changeRenderProgress) {
    if (!loadingProgress) return;
    if (type == LoadingProType::UpdateLoadingProcess)
        loadingProgress->UpdateLoadingProcess(progress, changeRenderProgress);
    else if (type == LoadingProType::UpdateDownloadProcess)
        loadingProgress->UpdateDownloadProcess(progress, false, changeRenderProgress);
}

engine::Task<> SceneLoadingManager::Lerp(float from, float end, float time,
                                         std::function<void(float)> onLerp) {
    if (BanLerp() || time <= 0) {
        onLerp(end);
        co_return;
    }
    for (float timer = time;;) {
        timer -= engine::FrameTime();
        onLerp(from + engine::Clamp01(std::max(time - timer, 0.0f) / time) * (end - from));
        if (timer <= 0) co_return;
        co_await engine::NextFrame();
    }
}

engine::Task<> SceneLoadingManager::EndDownloading(bool autoChangeToLoading) {
    const std::function<void(float)> show = [this](float progress) {
        if (loadingProgress) loadingProgress->UpdateDownloadProcess(progress, true, true);
    };
    co_await Lerp(CurShowProgress(), MaxDownloadingProgress, 0.5f, show);
    co_await Lerp(CurShowProgress(), 1, 0.5f, show);
    if (!BanLerp()) co_await engine::NextFrame();
    if (!autoChangeToLoading) co_return;
    if (loadingProgress) loadingProgress->ChangeMode(false, 0);
    if (!BanLerp()) co_await engine::NextFrame();
}

engine::Task<> SceneLoadingManager::EndLoading(float durationSec, bool close) {
    const std::function<void(float)> show = [this](float progress) {
        if (loadingProgress) loadingProgress->UpdateLoadingProcess(progress, true);
    };
    co_await Lerp(CurShowProgress(), close ? 1 : MaxPreCloseLoadingPanelProgress, durationSec, show);
    if (!BanLerp()) co_await engine::NextFrame();
}

// ---- Closing

bool SceneLoadingManager::IsClosing() const {
    return closeLoadingPanel.Running() ||
           std::ranges::any_of(loadStates, [](const Entry& entry) { return !entry.state; });
}

void SceneLoadingManager::CloseLoadingPanel(bool force) {
    const auto close = [this, force] {
        Utils::Stop(closeLoadingPanel);
        closeLoadingPanel = StartTask(CoCloseLoadingPanel(!force));
    };
    if (!force) return Queue({std::nullopt, close}, false);
    Utils::Stop(dealLoadMsgs);
    loadStates.clear();
    close();
}

engine::Task<> SceneLoadingManager::CoCloseLoadingPanel(bool animated) {
    if (!loadingProgress) co_return;
    // Skip the animations if the panel is hidden, for example by a dialog.
    if (animated && loadingProgress->Owner().ActiveInHierarchy()) {
        if (loadingProgress->IsDownloading()) co_await EndDownloading(true);
        co_await EndLoading(0.5f, true);
    }
    if (loadingProgress) {
        engine::LogInfo("StartDestroyloading....");
        loadingProgress->CloseCarouseImg();
        // Let voices be heard again before the panel closes: a window with sound settings may reappear then,
        // and has to show the user's own setting.
        RtcClient::Instance()->OverrideVoiceRange(std::nullopt);
        Utils::DestroyUI(&loadingProgress->Owner());
        engine::LogInfo("EndDestroyloading....");
    }
    engine::MessageBus& bus = engine::MessageBus::Get();
    if (App::IsVR()) bus.Post(PlayerControlMessages::UIEnablePlayerMove);
    RtcClient::Instance()->SetSpeakerEnable(RtcClient::Instance()->GetSpeakerEnable(true), true);
    ToggleGlobalVolume(true);
    ToggleGlobalVolume_cinevo(true);
    ClearloadingProgress();
    PlayerSetting::inputMode(true);
    ChangeSetting(false);
    bus.Post(PlayerControlMessages::ControlPlayerCollider, true);
    if (const auto adaptor = Adaptor())
        engine::CatchAndLog("Loading screen", [&] { adaptor->OnCloseLoadingPanel(); });
    bus.Post(LoadingMessages::OnLoadingPanelEnd, std::exchange(enterWorldOrSpace, false));
}

void SceneLoadingManager::ClearloadingProgress() {
    loadingProgress = nullptr;
    IsLoading = false;
    RtcClient::Instance()->OverrideVoiceRange(std::nullopt);
}

// ---- Requests from the message bus

void SceneLoadingManager::OnSimulateLoadSceneBegin(const LoadingMessages::SimulatedLoad& load) {
    Utils::Stop(simulateLoadSceneBegin);
    simulateLoadSceneBegin = StartTask(SimulateLoad(load.second));
}

engine::Task<> SceneLoadingManager::SimulateLoad(float duration) {
    OpenLoadingPanel(false, false);
    co_await engine::NextFrame();
    co_await EndLoading(duration, false);
    engine::MessageBus::Get().Post(LoadingMessages::SimulateLoadSceneEnd);
}

void SceneLoadingManager::OnAskForDealDownloadFail(const LoadingMessages::DownloadFailure& failure) {
    engine::MessageBus::Get().Post(LoadingMessages::AskForDealDownloadFailEnd,
                                   std::make_shared<engine::Task<>>(CoDealDownloadFail(failure, nullptr)));
}

engine::Task<> SceneLoadingManager::CoDealDownloadFail(LoadingMessages::DownloadFailure data,
                                                       std::function<bool()> checkBreak) {
    std::string error = data.first;
    std::ranges::transform(error, error.begin(), [](unsigned char c) { return std::tolower(c); });
    const auto has = [&](const char* words) { return error.find(words) != std::string::npos; };
    const char *title = "下载失败", *content = "请检查网络设置";
    if (has("disk") || has("sharing violation")) {
        title = FullDisk::Title;
        content = FullDisk::NoDownload;
    } else if (error == "progress timeout") {
        title = "等待超时";
        content = "等待超时，请重试";
    }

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
    Utils::ShowOneChooseWindow(title, content, "重试", onRetry, App::IsVR() ? GetVrLoadingLayer() : -1,
                               onCreate);
    while (!dialog->window.WasSet()) co_await engine::NextFrame();
    while (!dialog->answered) {
        if (checkBreak && checkBreak()) co_return Utils::DestroyUI(dialog->window.Get());
        co_await engine::NextFrame();
    }
}

}  // namespace Telvo::Zuzi::QEL::Loading
