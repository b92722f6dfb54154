#include "session/Menu.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "client/core/CoreEvent.h"
#include "client/core/Utils.h"
#include "client/core/assets/AssetsCenter.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/NetworkManager.h"
#include "client/entrance/Login.h"
#include "client/entrance/login/ILoginService.h"
#include "client/entrance/notices/NoticeMessage.h"
#include "client/entrance/notices/NoticeWindow.h"
#include "client/framework/App.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/device/DeviceInterface.h"
#include "client/player/rig/Player.h"
#include "client/ui/UIManager.h"
#include "client/ui/Utils.h"
#include "client/ui/tips/Tips.h"
#include "client/venue/pool/SeatsPool.h"
#include "engine/assets/Catalog.h"
#include "engine/device/Preferences.h"
#include "engine/scene/AwaitableCallback.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/events/InputSource.h"
#include "engine/ui/widgets/Selectable.h"
#include "session/Guide.h"
#include "session/UserPreferenceKey.h"
#include "session/assistant/Assistant.h"
#include "session/fitting/FittingRoom.h"
#include "session/social/Wording.h"
#include "session/talk/Calls.h"
#include "session/talk/VoiceSettings.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using engine::JsonData;
using engine::SceneObject;
using Notice::NoticeMessage;
using Notice::NoticeWindow;
using Telvo::APPFramework::ServiceManager;
using Telvo::APPFramework::Utility::App;
using CoreEvent = MetaCore::Message::CoreEvent;
using UI::UIManager;

namespace {

/// Returns the key of the preference that lists the announcements seen by the current user, one per line.
std::string SeenNoticesKey() { return UserPreferenceKey("notices_seen"); }
constexpr const char* NewsWindow = "UI/NoticeWindow.prefab";
/// Menu entries that are hidden in a theatre, because they are of no use while the player sits: the fitting
/// room, the assistant (a guide to the square), and the guide (it teaches walking).
constexpr std::array NotForSeated{"List/Look", "List/Assistant", "List/Guide"};

/// Returns a line for each current announcement in the server's response: its start time and its title.
std::vector<std::string> CurrentNotices(const std::string& answer) {
    std::vector<std::string> lines;
    JsonData facts;
    engine::CatchAndLog("Announcements", [&] { facts = JsonData::Parse(answer); });
    const JsonData* notices = facts.GetValue("data");
    if (!notices) return lines;
    for (const JsonData& notice : notices->Elements()) {
        if (NoticeWindow::IsCurrent(notice))
            lines.push_back(engine::Format("{0} {1}", notice.GetValue("begin_time", int64_t{0}),
                                           notice.GetValue("title", "")));
    }
    return lines;
}

/// Returns where the left mouse button or a finger was released in this frame; std::nullopt if none was.
std::optional<engine::Vector2> TapEnd() {
    const engine::ui::InputSource& input = engine::ui::InputSource::Current();
    for (const auto& touch : input.Touches()) {
        if (touch.phase == engine::ui::TouchPhase::Ended) return touch.position;
    }
    if (input.ButtonWentUp(0)) return input.MousePosition();
    return std::nullopt;
}

/// Returns whether a point on the screen is inside this part of a view.
bool IsInside(const SceneObject& part, engine::Vector2 place) {
    const auto canvas = part.GetComponentAbove<engine::ui::Canvas>();
    return engine::ui::ScreenPointInside(*engine::RectangleTransform::Of(part), place,
                                         canvas ? canvas->EventCamera() : nullptr);
}

/// Shows the user's name as the title of the menu's list. No other view shows it, and friends need it to find
/// the user. If the name is too long, makes the font smaller before cutting the text.
void ShowOwnName(engine::ui::Label& title) {
    const auto me = MetaCore::NetworkSetting::Me();
    if (!me || me->name().value_or("").empty()) return;
    constexpr float Smallest = 27;
    title.SetMarkup(false);
    title.SetText(*me->name());
    const float room = title.Rectangle().Size().x,
                wish = title.MeasureSize(engine::ui::Axis::Horizontal).preferred;
    if (wish > room) title.SetFontSize(std::max(Smallest, std::floor(title.FontSize() * room / wish)));
    SetTruncatedText(title, *me->name());
}

}  // namespace

void Menu::OnCreated() {
    const auto wire = [this](SceneObject& bar) {
        CentreInHeadset(*bar.Find("TopRight"));
        bar.Find("TopRight/Menu")->GetComponent<engine::ui::Button>()->onClick += {this, &Menu::ToggleList};
        StartTask(HideBehindWindows(bar.Find("TopRight/Menu").Get()));
    };
    m_bar.Init(*this, "UI/StatusBar.prefab", wire);
    using Rig = Telvo::APPFramework::InputSDK::Player;
    const auto follow = [this](Rig::MoveEventType move) {
        if (move == Rig::MoveEventType::StopTeleport || move == Rig::MoveEventType::StopRotate)
            m_bar.MoveToUser();
    };
    if (App::IsVR()) Rig::Instance()->AddMoveListener({this, follow}, false);
    const auto left = [this](const std::shared_ptr<CoreEvent>& event) {
        if (event->type != MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed) return;
        // Drop all toasts: they are about the space that the user has just left.
        UI::Tips::DropAll();
        // After a lost connection, the user comes back to the same space and goes on there: close nothing.
        if (std::exchange(m_space, SidePanel::CurrentSpaceId()) == SidePanel::CurrentSpaceId()) return;
        // Find inactive objects too, because the loading screen may already hide these views.
        if (const auto news = engine::Scenes::Get().FindFirst<NoticeWindow>(true)) news->Close();
        if (const auto list = engine::Scenes::Get().FindFirst<SettingsPart>(true)) list->Owner().Destroy();
        if (const auto room = engine::Scenes::Get().FindFirst<FittingRoom>(true)) room->AskToClose();
    };
    engine::MessageBus::Get().Subscribe(MetaCore::Message::Type::InternalCoreEvent, {this, left}, true);
    GetComponent<Guide>()->onEnded += {this, [this] {
                                           if (!std::exchange(m_asked, true))
                                               m_news = StartTask(ShowUnseenNews());
                                       }};
}

void Menu::ToggleList() {
    SceneObject& corner = *m_bar.Object()->Find("TopRight");
    if (const auto list = corner.Find("SettingsPart")) return list->Destroy();
    GetComponent<Guide>()->EndHint();
    // If the user has turned a little, they may see the menu button, but not the whole list that is about to
    // open. So move the UI in front of them.
    if (App::IsVR()) m_bar.MoveToUser();
    m_isOpening = true;
    const auto place = [self = engine::Ref(this), corner = engine::Ref(&corner)](const auto& load) {
        if (self) self->m_isOpening = false;
        const engine::Ref<SceneObject> list = load->Result();
        if (!list) return;
        if (!corner || corner->Find("SettingsPart")) return list->Destroy();
        list->SetParent(corner.Get(), false);
        list->Transform().SetLocalPosition({});
        if (!engine::Scenes::Get().FindFirst<SeatsPool>()) return;
        for (const char* entry : NotForSeated) list->Find(entry)->SetActive(false);
    };
    MetaCore::Utils::LoadPrefab(MetaCore::AssetsCenter::GetAssetsPath("UI/SettingsPart.prefab"), place);
}

void SettingsPart::OnCreated() {
    auto& title = *Owner().Find("List/Title")->GetComponent<engine::ui::Label>();
    if (!App::IsVR()) {
        Owner().Find("Outside")->SetActive(false);
        return ShowOwnName(title);
    }
    Owner().AddComponent<SidePanel>()->close = {this, [this] { Owner().Destroy(); }};
    // In a headset, the menu's list hangs above the menu button, some metres away from the user. Make its
    // texts larger there.
    constexpr float Larger = 1.25f, Above = 24;
    SceneObject& list = *Owner().Find("List");
    for (auto* text : list.GetComponentsBelow<engine::ui::Label>(true))
        text->SetFontSize(text->FontSize() * Larger);
    ShowOwnName(title);
    engine::RectangleTransform& place = *engine::RectangleTransform::Of(list);
    place.SetPivot({0.5f, 0});
    place.SetAnchoredPosition({CornerMiddle, Above});
}

void SettingsPart::OnAfterFrame() {
    if (App::IsVR()) return;
    const auto panel = SidePanel::FindOpen();
    if (panel) (m_moved = panel)->PlaceOnLeft(true);
    const auto beside = std::exchange(m_beside, panel);
    if (!std::exchange(m_acceptsClicks, true)) return;
    const std::optional<engine::Vector2> place = TapEnd();
    if (!place || IsInside(*Owner().Find("List"), *place)) return;
    if (!beside || !IsInside(beside->Owner(), *place)) Owner().Destroy();
}

void SettingsPart::OnDestroyed() {
    if (m_moved) m_moved->PlaceOnLeft(false);
}

void SettingsPart::Choose(const std::string& entry) {
    const auto menu = engine::Scenes::Get().FindFirst<Menu>();
    Owner().Destroy();
    if (menu) menu->Choose(entry);
}

void Menu::Choose(const std::string& entry) {
    static constexpr struct {
        const char* name;
        void (Menu::*action)();
    } Entries[] = {{"look", &Menu::OpenFittingRoom},    {"assistant", &Menu::OpenAssistant},
                   {"voice", &Menu::OpenVoiceSettings}, {"guide", &Menu::OpenGuide},
                   {"news", &Menu::OpenNews},           {"update", &Menu::LookForUpdate},
                   {"signOut", &Menu::SignOut},         {"quit", &Menu::Quit}};
    for (const auto& [name, action] : Entries) {
        if (entry == name) return (this->*action)();
    }
    // An empty name isn't an error: the invisible button around the menu's list sends it.
    if (!entry.empty()) engine::LogWarning("The menu has no entry \"{0}\"", entry);
}

void Menu::OpenFittingRoom() { FittingRoom::Open(); }

void Menu::OpenAssistant() { GetComponent<Assistant>()->Open(); }

void Menu::OpenVoiceSettings() { VoiceSettings::Open(); }

void Menu::OpenGuide() { GetComponent<Guide>()->Open(); }

// ---- Announcements

void Menu::OpenNews() { UIManager::Instance()->OpenWindow(NewsWindow); }

bool Menu::IsUserBusy() const {
    using MetaCore::NetworkManager;
    const engine::Scenes& scenes = engine::Scenes::Get();
    return NetworkManager::Instance()->CurrentState() != NetworkManager::State::EnterSpace ||
           scenes.FindFirst<SeatsPool>() || m_isOpening || scenes.FindFirst<SettingsPart>() ||
           SidePanel::FindOpen() || UIManager::Instance()->HasShowingWindow<UI::BaseUI>() ||
           UIManager::Instance()->IsLoading() || m_update.Running() || GetComponent<Guide>()->IsShown() ||
           GetComponent<Calls>()->CurrentState() != Calls::State::Closed;
}

engine::Task<> Menu::ShowUnseenNews() {
    const engine::AwaitableCallback<std::string> done;
    NoticeMessage::GetNotice(done, [done](const std::string&) { done("{}"); });
    const std::vector<std::string> present = CurrentNotices((co_await done.WithTimeout(20)).value_or("{}"));
    engine::Preferences& preferences = engine::Preferences::Get();
    const std::vector<std::string> seen = engine::Split(preferences.GetText(SeenNoticesKey()), "\n");
    const auto isSeen = [&](const std::string& line) { return std::ranges::find(seen, line) != seen.end(); };
    if (std::ranges::all_of(present, isSeen)) co_return;
    // Load the window's template in advance, and keep it until the window is open. Otherwise the user might
    // open something else while the window loads.
    const std::string file = MetaCore::AssetsCenter::GetAssetsPath(NewsWindow);
    const auto source = engine::Catalog::OfClient().LoadAsset<engine::Template>(file);
    co_await source;
    // The announcements appear when no other view has been open for this many seconds. Don't open them
    // sooner: some views open a moment after another one has closed, such as the assistant after the guide,
    // or a view that the user has chosen in the menu.
    constexpr int Calm = 3;
    bool hasRead = false;
    for (int seconds = 0; seconds < Calm; seconds = IsUserBusy() ? 0 : seconds + 1) {
        co_await engine::Seconds(1);
        if (engine::Scenes::Get().FindFirst<NoticeWindow>()) hasRead = true;
    }
    preferences.SetText(SeenNoticesKey(), engine::Join(present, "\n"));
    if (!hasRead) UIManager::Instance()->OpenWindow(NewsWindow, [source](const auto&) {});
}

// ---- Updates of the application

void Menu::LookForUpdate() {
    if (!m_update.Running()) m_update = StartTask(CheckForUpdate());
}

engine::Task<> Menu::CheckForUpdate() {
    const auto check = MetaEntrance::CheckPackageUpdate::Create();
    co_await engine::Until([&check = *check] { return check.IsDone() || !check.Package().empty(); });
    if (!check->Package().empty())
        UI::Utils::ShowTips("version_loaded", check->Package());
    else if (check->HasFailed())
        UI::Utils::ShowTips("version_unknown");
    else if (!check->HasUpdate())
        UI::Utils::ShowTips("version_newest");
}

// ---- Signing out and quitting

void Menu::SignOut() {
    ServiceManager::Get<Login::ILoginService>()->Logout();
    MetaEntrance::Login::OnLogout();
}

void Menu::Quit() { Telvo::APPFramework::Native::DeviceInterface::Instance()->ExitApp(); }

}  // namespace Hotfix
