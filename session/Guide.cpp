#include "session/Guide.h"

#include "client/core/CoreEvent.h"
#include "client/core/MessageNames.h"
#include "client/entrance/guide/BeginnerGuideMobile.h"
#include "client/entrance/guide/BeginnerGuidePC.h"
#include "client/entrance/guide/BeginnerGuideVR.h"
#include "client/entrance/guide/GuideMessages.h"
#include "client/entrance/loading/SceneLoadingManager.h"
#include "client/framework/App.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/modules/AssetsManager.h"
#include "client/ui/UIManager.h"
#include "client/ui/Utils.h"
#include "client/venue/pool/SeatsPool.h"
#include "engine/device/Preferences.h"
#include "engine/ui/widgets/Selectable.h"
#include "session/SidePanel.h"
#include "session/UserPreferenceKey.h"
#include "session/assistant/Assistant.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using BeginnerGuide::GuideMessages;
using engine::SceneObject;
using MetaCore::Message::CoreEvent;
using MetaCore::Message::CoreEventType;
using Telvo::APPFramework::ServiceManager;
using Telvo::APPFramework::Protocol::IInternalAssetsManager;
using Telvo::APPFramework::Utility::App;
using Telvo::Zuzi::QEL::Loading::LoadingMessages;

namespace {

/// Returns the key of the preference that is 1 once the current user has closed a guide.
std::string SeenKey() { return UserPreferenceKey("guide_seen"); }

/// Shows or hides the main UI: the buttons and panels that are visible while the user is in a space.
void ShowMainUI(bool shown) { engine::MessageBus::Get().Post(GuideMessages::BeginnerGuideShowMainUI, shown); }

const char* TemplatePath() {
    if (App::IsVR()) return "mobile/UI/BeginnerGuideVR.prefab";
    return App::IsPC() ? "mobile/UI/BeginnerGuidePC.prefab" : "mobile/UI/BeginnerGuideMobile.prefab";
}

/// Calls `onEnd` when the guide is over. Does nothing if `guide` doesn't have the component T, which is the
/// guide for another kind of device.
template <typename T>
void SubscribeToEnd(const SceneObject& guide, const engine::Event<>::Handler& onEnd) {
    if (const auto component = guide.GetComponent<T>()) component->onComplete += onEnd;
}

}  // namespace

void Guide::OnCreated() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(LoadingMessages::OnLoadingPanelEnd, {this, &Guide::OnLoadingScreenClosed},
                  engine::Immediately);
    bus.Subscribe(GuideMessages::BeginnerGuideShowBubleTip, {this, &Guide::ShowHint}, engine::Immediately);
    const auto onCoreEvent = [this](const std::shared_ptr<CoreEvent>& event) {
        // The server has let the user into a space, which is going to load now.
        if (event->type == CoreEventType::EnterWorldSpaceSuccessed) Cancel();
    };
    bus.Subscribe(MetaCore::Message::Type::InternalCoreEvent, {this, onCoreEvent}, engine::Immediately);
    // The hint disappears when the user opens a side panel.
    SidePanel::onOpened += {this, &Guide::EndHint};
}

/// Opens the guide if a new user has arrived in a space. `hasArrived` is false if the loading screen has
/// closed for another reason.
void Guide::OnLoadingScreenClosed(bool hasArrived) {
    if (!hasArrived || IsOpen()) return;

    const bool hasSeenGuide = engine::Preferences::Get().GetInt(SeenKey()) == 1;
    if (hasSeenGuide) {
        // Menu waits for this event before it shows the announcements.
        onEnded.Raise();
        return;
    }
    // In a theatre, the user sits, and the guide teaches walking.
    const bool isTheatre = static_cast<bool>(engine::Scenes::Get().FindFirst<SeatsPool>());
    if (!isTheatre) Open();
}

void Guide::Open() {
    if (!IsOpen()) m_loading = StartTask(Load());
}

/// Loads and opens the guide for this kind of device.
engine::Task<> Guide::Load() {
    // On phones, the guide hides the main UI and the side panel. Hide them before the guide has loaded, or
    // they would be visible for a moment.
    const bool hidesMainUI = !App::IsVR() && !App::IsPC();
    if (hidesMainUI) {
        if (const auto panel = SidePanel::FindOpen()) panel->Close();
        ShowMainUI(false);
    }

    const auto load =
        ServiceManager::Get<IInternalAssetsManager>()->LoadAssetAsync<engine::Template>(TemplatePath());
    co_await load;
    if (!load->Result()) {
        // Go on as if the user had closed the guide, but show it again next time.
        if (hidesMainUI) ShowMainUI(true);
        onEnded.Raise();
        co_return;
    }

    m_guide = engine::Instantiate(load->Result()->Root());
    const engine::Event<>::Handler onEnd(this, &Guide::Close);
    SubscribeToEnd<BeginnerGuide::BeginnerGuideMobile>(*m_guide, onEnd);
    SubscribeToEnd<BeginnerGuide::BeginnerGuidePC>(*m_guide, onEnd);
    SubscribeToEnd<BeginnerGuide::BeginnerGuideVR>(*m_guide, onEnd);

    // Only the guide for phones has this button, which calls the assistant and ends the guide.
    m_callsAssistant = false;
    if (const auto button = m_guide->Find("Background/Assistant/Nollo"))
        button->GetComponent<engine::ui::Button>()->onClick += {this, [this] { m_callsAssistant = true; }};

    UI::UIManager::Instance()->Open(m_guide.Get());
    // In a headset, the guide closes when a side panel opens, and the other way round.
    if (App::IsVR()) m_guide->AddComponent<SidePanel>()->customClose = {this, &Guide::Close};
}

/// Shows a hint that the guide contains. Before that, moves it out of the guide, which is about to be
/// destroyed. The hint disappears by itself after a while.
void Guide::ShowHint(const engine::Ref<SceneObject>& hint) {
    const auto guide = hint->GetComponentAbove<UI::BaseUI>();
    hint->SetParent(guide->Owner().Parent());
    hint->SetActive(true);
    m_hint = hint;
}

void Guide::EndHint() {
    if (m_hint) m_hint->Destroy();
}

void Guide::Cancel() {
    EndHint();
    if (!IsOpen()) return;
    m_loading.Stop();
    if (m_guide) {
        UI::UIManager::Instance()->Close(m_guide.Get());
        m_guide->Destroy();
    }
    // The guide for phones hides the main UI, and shows it again only at its end.
    ShowMainUI(true);
}

void Guide::Close() {
    if (!m_guide) return;
    engine::Preferences::Get().SetInt(SeenKey(), 1);
    UI::UIManager::Instance()->Close(m_guide.Get());
    m_guide->Destroy();
    if (m_callsAssistant) GetComponent<Assistant>()->Open();
    onEnded.Raise();
}

}  // namespace Hotfix
