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
std::string SeenAnnouncementsKey() { return UserPreferenceKey("notices_seen"); }
/// The window with the announcements.
constexpr const char* AnnouncementWindow = "UI/NoticeWindow.prefab";
/// Menu entries that are hidden in a theatre, because they are of no use while the player sits: the fitting
/// room, the assistant (a guide to the square), and the guide (it teaches walking).
constexpr std::array HiddenInTheatre{"List/Look", "List/Assistant", "List/Guide"};

/// Returns a line for each current announcement in the server's response: its start time and its title, which
/// together identify it.
std::vector<std::string> CurrentAnnouncements(const std::string& response) {
    std::vector<std::string> lines;
    JsonData json;
    engine::CatchAndLog("Announcements", [&] { json = JsonData::Parse(response); });
    const JsonData* announcements = json.GetValue("data");
    if (!announcements) return lines;
    for (const JsonData& announcement : announcements->Elements()) {
        if (NoticeWindow::IsCurrent(announcement))
            lines.push_back(engine::Format("{0} {1}", announcement.GetValue("begin_time", int64_t{0}),
                                           announcement.GetValue("title", "")));
    }
    return lines;
}

/// Returns where the left mouse button or a finger was released in this frame; std::nullopt if none was.
std::optional<engine::Vector2> ReleasedAt() {
    const engine::ui::InputSource& input = engine::ui::InputSource::Current();
    for (const auto& touch : input.Touches()) {
        if (touch.phase == engine::ui::TouchPhase::Ended) return touch.position;
    }
    constexpr int LeftButton = 0;
    if (input.ButtonWentUp(LeftButton)) return input.MousePosition();
    return std::nullopt;
}

/// Returns whether a point on the screen is inside this part of a view.
bool IsInside(const SceneObject& part, engine::Vector2 point) {
    const auto canvas = part.GetComponentAbove<engine::ui::Canvas>();
    return engine::ui::ScreenPointInside(*engine::RectangleTransform::Of(part), point,
                                         canvas ? canvas->EventCamera() : nullptr);
}

/// Shows the user's name as the title of the menu's list. No other view shows it, and friends need it to find
/// the user. If the name is too long, makes the font smaller before cutting the text.
void ShowOwnName(engine::ui::Label& title) {
    const auto me = MetaCore::NetworkSetting::Me();
    if (!me || me->name().value_or("").empty()) return;
    // The name may look like markup.
    title.SetMarkup(false);
    title.SetText(*me->name());

    constexpr float SmallestFont = 27;
    const float availableWidth = title.Rectangle().Size().x;
    const float textWidth = title.MeasureSize(engine::ui::Axis::Horizontal).preferred;
    if (textWidth > availableWidth) {
        const float fittingFont = std::floor(title.FontSize() * availableWidth / textWidth);
        title.SetFontSize(std::max(SmallestFont, fittingFont));
    }
    SetTruncatedText(title, *me->name());
}

/// Adds the menu's list, which has just loaded, to `corner`, the object with the menu button. Destroys the
/// list if it's no longer needed. `list` is null if the list couldn't be loaded.
void PlaceOrDestroyList(const engine::Ref<SceneObject>& list, const engine::Ref<SceneObject>& corner) {
    if (!list) return;
    // If the user has pressed the button again during the load, another list may be open already.
    const bool isNeeded = corner && !corner->Find("SettingsPart");
    if (!isNeeded) {
        list->Destroy();
        return;
    }
    list->SetParent(corner.Get(), /*keepWorld=*/false);
    list->Transform().SetLocalPosition({});

    const bool isTheatre = static_cast<bool>(engine::Scenes::Get().FindFirst<SeatsPool>());
    if (!isTheatre) return;
    for (const char* entry : HiddenInTheatre) list->Find(entry)->SetActive(false);
}

}  // namespace

void Menu::OnCreated() {
    const auto onBarLoaded = [this](SceneObject& bar) {
        CentreInHeadset(*bar.Find("TopRight"));
        bar.Find("TopRight/Menu")->GetComponent<engine::ui::Button>()->onClick += {this, &Menu::ToggleList};
        StartTask(HideBehindWindows(bar.Find("TopRight/Menu").Get()));
    };
    m_bar.Init(*this, "UI/StatusBar.prefab", onBarLoaded);

    // In a headset, move the menu button in front of users who have turned or moved.
    using Rig = Telvo::APPFramework::InputSDK::Player;
    const auto onMove = [this](Rig::MoveEventType move) {
        const bool hasMoved =
            move == Rig::MoveEventType::StopTeleport || move == Rig::MoveEventType::StopRotate;
        if (hasMoved) m_bar.MoveToUser();
    };
    constexpr bool ReportsCurrentMove = false;
    if (App::IsVR()) Rig::Instance()->AddMoveListener({this, onMove}, ReportsCurrentMove);

    const auto onCoreEvent = [this](const std::shared_ptr<CoreEvent>& event) {
        if (event->type == MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed) OnSpaceEntered();
    };
    engine::MessageBus::Get().Subscribe(MetaCore::Message::Type::InternalCoreEvent, {this, onCoreEvent},
                                        engine::Immediately);
    // New users see the announcements only after the guide.
    GetComponent<Guide>()->onEnded += {this, &Menu::ShowAnnouncementsOnce};
}

/// Removes what belongs to the last space: its toasts and, if the user has gone to another space, open views.
void Menu::OnSpaceEntered() {
    // Drop all toasts: they are about the space that the user has just left.
    UI::Tips::DropAll();

    // After a lost connection, the user comes back to the same space and goes on there: close nothing.
    const uint64_t lastSpace = std::exchange(m_space, SidePanel::CurrentSpaceId());
    if (m_space == lastSpace) return;

    // Find inactive objects too, because the loading screen may already hide these views.
    constexpr bool WithInactive = true;
    const engine::Scenes& scenes = engine::Scenes::Get();
    if (const auto window = scenes.FindFirst<NoticeWindow>(WithInactive)) window->Close();
    if (const auto list = scenes.FindFirst<SettingsPart>(WithInactive)) list->Owner().Destroy();
    if (const auto room = scenes.FindFirst<FittingRoom>(WithInactive)) room->AskToClose();
}

/// Opens the menu's list, or closes it if it's open.
void Menu::ToggleList() {
    SceneObject& corner = *m_bar.Object()->Find("TopRight");
    if (const auto openList = corner.Find("SettingsPart")) {
        openList->Destroy();
        return;
    }

    GetComponent<Guide>()->EndHint();
    // If the user has turned a little, they may see the menu button, but not the whole list that is about to
    // open. So move the UI in front of them.
    if (App::IsVR()) m_bar.MoveToUser();

    // Keep the announcements from opening until the list is open.
    m_isListLoading = true;
    // If the user signs out during the load, `self` is null, and the list still has to be destroyed.
    const auto onLoaded = [self = engine::Ref(this), corner = engine::Ref(&corner)](const auto& load) {
        if (self) self->m_isListLoading = false;
        PlaceOrDestroyList(load->Result(), corner);
    };
    MetaCore::Utils::LoadPrefab(MetaCore::AssetsCenter::GetAssetsPath("UI/SettingsPart.prefab"), onLoaded);
}

// ---- The menu's list

void SettingsPart::OnCreated() {
    auto& title = *Owner().Find("List/Title")->GetComponent<engine::ui::Label>();
    if (!App::IsVR()) {
        // Without a headset, OnAfterFrame() closes the list, and the invisible button around it isn't needed.
        Owner().Find("Outside")->SetActive(false);
        ShowOwnName(title);
        return;
    }

    // In a headset, the user can't see two views side by side. So the list counts as a side panel, of which
    // only one can be open.
    Owner().AddComponent<SidePanel>()->customClose = {this, [this] { Owner().Destroy(); }};

    // The list hangs above the menu button there, some metres away from the user. Make its texts larger.
    constexpr float FontFactor = 1.25f, HeightAboveButton = 24;
    SceneObject& list = *Owner().Find("List");
    for (auto* text : list.GetComponentsBelow<engine::ui::Label>(/*withInactive=*/true))
        text->SetFontSize(text->FontSize() * FontFactor);
    ShowOwnName(title);

    // Place the middle of the list's lower edge above the button.
    engine::RectangleTransform& rectangle = *engine::RectangleTransform::Of(list);
    rectangle.SetPivot({0.5f, 0});
    rectangle.SetAnchoredPosition({CornerMiddleX, HeightAboveButton});
}

/// Without a headset, makes room for the list beside a side panel, and closes the list after a click outside
/// of it.
void SettingsPart::OnAfterFrame() {
    if (App::IsVR()) return;

    // Make room for the list beside an open side panel.
    const auto openPanel = SidePanel::FindOpen();
    if (openPanel) {
        m_movedPanel = openPanel;
        openPanel->PlaceOnLeft(true);
    }
    const engine::Ref<SidePanel> panelInLastFrame = std::exchange(m_panelInLastFrame, openPanel);

    // The click that has opened the list is still reported in the list's first frame. It must not close it.
    const bool isFirstFrame = std::exchange(m_isFirstFrame, false);
    if (isFirstFrame) return;

    // Close the list after a click outside of it and of the side panel. The same click may have closed the
    // panel, so use the one that was open in the last frame.
    const std::optional<engine::Vector2> click = ReleasedAt();
    if (!click || IsInside(*Owner().Find("List"), *click)) return;
    const bool isOnPanel = panelInLastFrame && IsInside(panelInLastFrame->Owner(), *click);
    if (!isOnPanel) Owner().Destroy();
}

void SettingsPart::OnDestroyed() {
    // The side panel doesn't have to make room for the list any more.
    if (m_movedPanel) m_movedPanel->PlaceOnLeft(false);
}

/// Closes the list, and runs the action of the entry that the user has chosen.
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
                   {"news", &Menu::OpenAnnouncements},  {"update", &Menu::LookForUpdate},
                   {"signOut", &Menu::SignOut},         {"quit", &Menu::Quit}};
    for (const auto& [name, action] : Entries) {
        if (entry == name) {
            (this->*action)();
            return;
        }
    }
    // An empty name isn't an error: the invisible button around the menu's list sends it.
    if (!entry.empty()) engine::LogWarning("The menu has no entry \"{0}\"", entry);
}

void Menu::OpenFittingRoom() { FittingRoom::Open(); }

void Menu::OpenAssistant() { GetComponent<Assistant>()->Open(); }

void Menu::OpenVoiceSettings() { VoiceSettings::Open(); }

void Menu::OpenGuide() { GetComponent<Guide>()->Open(); }

// ---- Announcements

void Menu::OpenAnnouncements() { UIManager::Instance()->OpenWindow(AnnouncementWindow); }

/// Returns whether announcements have to wait: because something else is open, or because the user is on the
/// way to a space or sits in a theatre.
bool Menu::IsUserBusy() const {
    using MetaCore::NetworkManager;
    const engine::Scenes& scenes = engine::Scenes::Get();
    const bool isInSpace = NetworkManager::Instance()->CurrentState() == NetworkManager::State::EnterSpace;
    if (!isInSpace) return true;
    // The user sits in a theatre.
    if (scenes.FindFirst<SeatsPool>()) return true;

    // The menu's list or another view is open, or is about to open.
    if (m_isListLoading || scenes.FindFirst<SettingsPart>()) return true;
    if (SidePanel::FindOpen()) return true;
    if (UIManager::Instance()->HasShowingWindow<UI::BaseUI>() || UIManager::Instance()->IsLoading())
        return true;

    // The user is looking for an update, sees the guide or the card of a player, or has a call.
    if (m_updateCheck.Running() || GetComponent<Guide>()->IsShown()) return true;
    return GetComponent<Calls>()->CurrentState() != Calls::State::Closed;
}

/// Called when the guide has ended, and at each later arrival in a space. Only the first call after a sign-in
/// has an effect.
void Menu::ShowAnnouncementsOnce() {
    if (m_hasRequestedAnnouncements) return;
    m_hasRequestedAnnouncements = true;
    m_announcementsTask = StartTask(ShowUnseenAnnouncements());
}

/// Requests the announcements, and opens their window if there are any that the user hasn't seen.
engine::Task<> Menu::ShowUnseenAnnouncements() {
    // Request the announcements. Without a response, there are none.
    constexpr double TimeoutSeconds = 20;
    const std::string noAnnouncements = "{}";
    const engine::AwaitableCallback<std::string> onResponse;
    const auto onError = [onResponse, noAnnouncements](const std::string&) { onResponse(noAnnouncements); };
    NoticeMessage::GetNotice(onResponse, onError);
    const std::optional<std::string> response = co_await onResponse.WithTimeout(TimeoutSeconds);
    const std::vector<std::string> current = CurrentAnnouncements(response.value_or(noAnnouncements));

    engine::Preferences& preferences = engine::Preferences::Get();
    const std::vector<std::string> seen = engine::Split(preferences.GetText(SeenAnnouncementsKey()), "\n");
    const auto isSeen = [&](const std::string& line) { return std::ranges::find(seen, line) != seen.end(); };
    if (std::ranges::all_of(current, isSeen)) co_return;

    // Load the window's template in advance, and keep it until the window is open. Otherwise the user might
    // open something else while the window loads.
    const std::string file = MetaCore::AssetsCenter::GetAssetsPath(AnnouncementWindow);
    const auto windowTemplate = engine::Catalog::OfClient().LoadAsset<engine::Template>(file);
    co_await windowTemplate;

    // The announcements appear when no other view has been open for this many seconds. Don't open them
    // sooner: some views open a moment after another one has closed, such as the assistant after the guide,
    // or a view that the user has chosen in the menu.
    constexpr int RequiredSeconds = 3;
    int secondsWithoutView = 0;
    // Whether the user has opened the announcements from the menu in the meantime.
    bool hasRead = false;
    while (secondsWithoutView < RequiredSeconds) {
        co_await engine::Seconds(1);
        if (engine::Scenes::Get().FindFirst<NoticeWindow>()) hasRead = true;
        secondsWithoutView = IsUserBusy() ? 0 : secondsWithoutView + 1;
    }

    preferences.SetText(SeenAnnouncementsKey(), engine::Join(current, "\n"));
    const auto keepTemplate = [windowTemplate](const auto&) {};
    if (!hasRead) UIManager::Instance()->OpenWindow(AnnouncementWindow, keepTemplate);
}

// ---- Updates of the application

void Menu::LookForUpdate() {
    if (!m_updateCheck.Running()) m_updateCheck = StartTask(CheckForUpdate());
}

/// Looks for a newer version of the application, and tells the user about the result.
engine::Task<> Menu::CheckForUpdate() {
    // This also offers the newer version to the user, and downloads it.
    const auto check = MetaEntrance::CheckPackageUpdate::Create();
    // After a download, the check doesn't end: somebody has to install the package.
    const auto isOver = [&check = *check] { return check.IsDone() || !check.Package().empty(); };
    co_await engine::Until(isOver);

    // If the user has refused the newer version, there is nothing to tell them.
    if (!check->Package().empty())
        UI::Utils::ShowTips("version_loaded", check->Package());
    else if (check->HasFailed())
        UI::Utils::ShowTips("version_unknown");
    else if (!check->HasUpdate())
        UI::Utils::ShowTips("version_newest");
}

// ---- Signing out and quitting

void Menu::SignOut() {
    // Sign out of the account service, and then of the world server.
    ServiceManager::Get<Login::ILoginService>()->Logout();
    MetaEntrance::Login::OnLogout();
}

void Menu::Quit() { Telvo::APPFramework::Native::DeviceInterface::Instance()->ExitApp(); }

}  // namespace Hotfix
