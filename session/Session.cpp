#include "session/Session.h"

#include <algorithm>

#include "client/config/avatar/AvatarDefine.h"
#include "client/core/GlobalData.h"
#include "client/core/Message.h"
#include "client/entrance/Login.h"
#include "client/entrance/checks/CheckLogin.h"
#include "client/entrance/login/LoginRestAPI.h"
#include "client/framework/App.h"
#include "client/framework/ServiceManager.h"
#include "client/ui/Utils.h"
#include "client/world/protocol/IWorldService.h"
#include "engine/base/Settings.h"
#include "engine/device/Folders.h"
#include "engine/scene/AwaitableCallback.h"
#include "engine/scene/Background.h"
#include "outside/looks/LookGenerator.h"
#include "session/ConnectionNotices.h"
#include "session/Controls.h"
#include "session/Tables.h"
#include "session/guests/Avatars.h"
#include "session/talk/Volumes.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL::MetaCore;
using engine::JsonData;
using Telvo::APPFramework::ServiceManager;
using Telvo::APPFramework::Utility::App;
using Telvo::Zuzi::QEL::Login::ILoginService;
using Telvo::Zuzi::QEL::MetaEntrance::CheckLogin;
using Telvo::Zuzi::QEL::MetaEntrance::Login;
using Telvo::Zuzi::QEL::World::Protocol::IWorldService;
using Event = Message::CoreEventType;
namespace UI = Telvo::Zuzi::QEL::UI;

namespace {

/// Seconds to wait before a failed step is tried again.
constexpr double Pause = 3;
/// Seconds without a response after which a server counts as unreachable, and the user is told.
constexpr double ResponseTimeout = 8;

Telvo::Zuzi::QEL::Login::VerifyResult& Account() {
    return ServiceManager::Get<ILoginService>()->VerifyResult();
}

}  // namespace

void Session::OnCreated() {
    if (App::IsVR()) GlobalData::Instance().Platform = EnumPlatformType::VR;
    Manager().onCustomInstantiatePlayerAvatar = {GetComponent<Avatars>(), &Avatars::Make};
    engine::MessageBus::Get().Subscribe(Message::Type::InternalCoreEvent, {this, &Session::OnCoreEvent},
                                        true);
    // The server can describe more objects for a space, which appear later than its scene. SCLauncher creates
    // them, and posts one of these topics when it's done.
    for (const char* end : {"sceneLoadCompleteMessage", "sceneLoadCompleteWithErrorMessage"})
        engine::MessageBus::Get().Subscribe(
            end, {this, [this](const engine::Message&) { m_objectsLoaded(); }}, true);
    ForwardRequests();
    m_screen = LoadingScreen::Make();
    m_login = StartTask(LogIn(0));
}

void Session::OnCoreEvent(const std::shared_ptr<Message::CoreEvent>& event) {
    if (event->type == Event::LoginSuccessed) {
        m_refused = m_signedOut = false;
        m_timeouts = 0;
        m_loginError.Close();
        m_login.Stop();
        StopLoading();
        m_login = StartTask(EnterWorld());
    } else if (event->type == Event::LoginFailed) {
        const auto* failure = event->data.Get<std::string>();
        if (failure) engine::LogWarning("The login to the world server has failed: {0}", *failure);
        const std::string refusal = failure ? ConnectionNotices::RefusalText(*failure) : "";
        // The server won't accept this token any more, so request a new one for the next try.
        GlobalData::Instance().SetIsLogin(false);
        Account().vr_token.clear();
        m_login.Stop();
        const auto again = [this] { m_login = StartTask(LogIn(0)); };
        if (failure && m_loginError.OpenBlocked(*failure, again)) return;
        // After the first refusal, try again with a new token. After the second one in a row, let the user
        // decide. If `refusal` is empty, there was no response at all: then always go on trying.
        if (refusal.empty()) CountTimeout();
        if (refusal.empty() || !std::exchange(m_refused, true))
            m_login = StartTask(LogIn(Pause));
        else
            GetComponent<ConnectionNotices>()->OfferToTryAgain(refusal,
                                                               [this] { m_login = StartTask(LogIn(0)); });
    } else if (event->type == Event::Disconnected) {
        m_lost = true;
        m_returnTo = m_standsIn;
        m_login.Stop();
        StopLoading();
        // If the user has signed in on another device, come back only when they ask for it.
        const auto* reason = event->data.Get<std::string>();
        if (reason && *reason == "ReplaceLogout")
            GetComponent<ConnectionNotices>()->OfferToSignInAgain([this] { m_login = StartTask(LogIn(0)); });
        else
            m_login = StartTask(LogIn(Pause));
    } else if (event->type == Event::ReconnectSussess) {
        StartTask(SyncMoves());
    } else if (event->type == Event::Logout && !std::exchange(m_signedOut, true)) {
        m_returnTo = m_standsIn = 0;
        m_lost = false;
        StopLoading();
        m_loginError.Close();
        m_screen->CloseOnSignOut();
        GlobalData::Instance().isAnonymousLogin = false;
        GlobalData::Instance().vr_account_id = GlobalData::Instance().vr_token = std::nullopt;
        Account().vr_token.clear();
        GetComponent<Controls>()->Disable();
        // Mute the space, which is still there behind the sign-in window: the user can't change its volume
        // until the next sign-in.
        GetComponent<Volumes>()->Silence();
        m_login.Stop();
        m_login = StartTask(LogIn(0));
    } else if (event->type == Event::QueueProgress) {
        m_login.Stop();
        // Usually, the user is told about a delay after the second login without a response. Count one
        // timeout now, so that they are already told after the first one if they lose their place in the
        // queue.
        m_timeouts = 1;
    } else if (event->type == Event::ShowInviteCodeWindow) {
        m_login.Stop();
        const auto* reason = event->data.Get<std::string>();
        GetComponent<ConnectionNotices>()->OfferToTryAgain(reason ? *reason : "",
                                                           [this] { m_login = StartTask(LogIn(0)); });
    } else if (event->type == Event::EnterWorldSpaceSuccessed && !m_signedOut) {
        // The server has let the player in. Stop the task that asks for this: its last request may still be
        // waiting for a response.
        m_login.Stop();
        m_login = StartTask(AwaitSessionEnd());
        StopLoading();
        m_loading = StartTask(EnterSpace());
    } else if (event->type == Event::InstantiateNPC) {
        // The client has no template for this NPC, and this module has none either. So only complete the
        // request, without creating an object.
        if (const auto npc = event->data.GetShared<InstantiateNPCMessage>()) npc->onComplete();
    }
}

void Session::CountTimeout() {
    if (++m_timeouts > 1) ShowDelayToast();
}

void Session::ShowDelayToast() {
    // Show no toast while the notice about the lost connection is visible.
    if (!GetComponent<ConnectionNotices>()->ShowsConnectionLost()) UI::Utils::ShowTips("way_blocked");
}

// ---- From the sign-in into the world

engine::Task<> Session::LogIn(double pause) {
    while (true) {
        if (pause > 0) co_await engine::Seconds(pause);
        try {
            engine::Task<> step = SignIn();
            co_await std::move(step);
            break;
        } catch (const std::exception& error) {
            engine::LogException("Sign-in", error);
        }
        CountTimeout();
        pause = Pause;
    }
    // The result of the login arrives as a core event, whose handler stops this task.
    while (true) {
        co_await engine::Seconds(ResponseTimeout);
        ShowDelayToast();
    }
}

engine::Task<> Session::SignIn() {
    const GlobalData& data = GlobalData::Instance();
    while (!data.accountInfo->isLogin || data.vr_token.value_or("").empty()) {
        // The user is already known in three cases: as a visitor, who needs no account; with a token from a
        // sign-in on a web page; or if the account SDK knows them. Otherwise, for example after a sign-out,
        // they have to sign in.
        const bool known = data.isAnonymousLogin || !Account().vr_token.empty() ||
                           ServiceManager::Get<ILoginService>()->IsLogin();
        if (!known && !data.vr_account_id.value_or("").empty()) {
            // The account's sign-in has expired, and another user may sign in next. So sign the account out.
            // That starts this task again.
            Login::OnLogout();
            co_await engine::NextFrame();
        }
        if (!known) co_await CheckLogin::Create();
        m_screen->ShowWaiting();
        const std::string refusal = co_await FetchToken();
        if (!refusal.empty()) {
            co_await ShowRefusal(refusal);
            // If the server refuses visitors without an account, let the user choose again how to sign in.
            if (CheckLogin::IsRefusal(refusal)) GlobalData::Instance().isAnonymousLogin = false;
        } else if (Account().vr_token.empty()) {
            CountTimeout();
            co_await engine::Seconds(Pause);
        } else {
            Login::OnLoginSucceed(Account().vr_account_id, Account().vr_token);
        }
    }
    m_screen->ShowWaiting();
    Login::CheckLoginGameServer();
}

engine::Task<std::string> Session::FetchToken() {
    // The user may already have got a token by signing in.
    if (!Account().vr_token.empty()) co_return "";
    const engine::AwaitableCallback<std::string> done;
    Telvo::Zuzi::QEL::Login::LoginRestAPI::Login(
        GlobalData::Instance().isAnonymousLogin, [done] { done(""); }, done);
    const std::optional<std::string> answer = co_await done.WithTimeout(ResponseTimeout);
    // If there was no response, count two timeouts: one here, and one in the caller. The user is then told at
    // once, because they have already waited for `ResponseTimeout` seconds. If the token arrives later, the
    // next try uses it.
    if (!answer) ++m_timeouts;
    const std::string failure = answer.value_or("");
    if (failure.empty()) co_return "";
    engine::LogWarning("Can't get a login token: {0}", failure);
    // A status code of 0 means that the server couldn't be reached. That isn't a refusal.
    const bool refused = JsonData::Parse(failure).GetValue("status_code", 0) != 0;
    co_return refused ? failure : "";
}

engine::Task<> Session::ShowRefusal(std::string refusal) {
    m_triesAgain = false;
    m_loginError.Open(refusal, [this] { m_triesAgain = true; });
    co_await engine::Until([this] { return m_triesAgain; });
}

engine::Task<std::string> Session::SendRequest(std::string what,
                                               std::function<void(NetworkManager::Answer)> request) {
    constexpr double Limit = 30;
    const engine::AwaitableCallback<NetworkErrorCode, Text> answer;
    request(answer);
    const auto [code, text] =
        (co_await answer.WithTimeout(Limit)).value_or(std::tuple(NetworkErrorCode::Timeout, Text()));
    if (code != NetworkErrorCode::Success)
        throw std::runtime_error(what + ": " + ToString(code) + " " + text.value_or(""));
    co_return text.value_or("");
}

engine::Task<> Session::EnterWorld() {
    if (!GlobalData::Instance().MainConfig) m_tables = App::Instance()->StartTask(LoadTables());
    co_await m_tables;
    while (true) {
        try {
            co_await ChooseRole();
            co_await ChooseSpace();
            co_await SendRequest("EnterScene",
                                 [this](auto answer) { Manager().EnterScene(m_world, m_space, 0, answer); });
            break;
        } catch (const std::exception& error) {
            engine::LogException("Can't enter the world, trying again", error);
            UI::Utils::ShowTips("way_blocked");
        }
        co_await engine::Seconds(Pause);
    }
    co_await AwaitSessionEnd();
}

engine::Task<> Session::AwaitSessionEnd() {
    // Check this every second, because MetaEntrance::Initialize() ends the session without an event.
    while (ServiceManager::Get<IWorldService>()->GetCurrentPlayer()) co_await engine::Seconds(1);
    co_await LogIn(Pause);
}

engine::Task<> Session::ChooseRole() {
    const auto list = [](auto answer) { Manager().GetRoleList(answer); };
    const JsonData roles = JsonData::Parse(co_await SendRequest("GetRoleList", list));
    const JsonData* entries = roles.GetValue("List");
    if (entries && !entries->Elements().empty()) co_return;
    co_await CreateRole();
    // Request the list of roles again: its response makes the new role the current one.
    co_await SendRequest("GetRoleList", list);
}

engine::Task<std::string> Session::ChooseName() {
    const engine::Settings& settings = engine::Settings::Get();
    const std::string wanted = settings.isGuest ? "" : settings.user;
    std::string name = wanted.empty() ? RandomRoleName() : wanted;
    // Try several names, because the server refuses names that are already taken.
    for (int next = 2; next < 10; ++next) {
        try {
            co_await SendRequest("CheckUserName",
                                 [&](auto answer) { Manager().CheckUserName(name, answer); });
            break;
        } catch (const std::exception& error) {
            engine::LogException("Can't use the name for the new role", error);
        }
        // First add a number to the wanted name. If all numbers are taken too, use a random name.
        name = wanted.empty() || next == 9 ? RandomRoleName() : wanted + engine::ToText(next);
    }
    co_return name;
}

engine::Task<> Session::CreateRole() {
    // Choose gender and look by a hash of the account id, so that they differ between users.
    const uint64_t number = std::hash<std::string>()(GlobalData::Instance().vr_account_id.value_or(""));
    const int32_t gender = static_cast<int32_t>(number % 2);
    const std::string name = co_await ChooseName();
    const bool isWoman = gender == 1;
    using Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarDefine;
    const uint64_t body =
        isWoman ? AvatarDefine::AVATAR_STANDARD_FEMALE_ID : AvatarDefine::AVATAR_STANDARD_MALE_ID;
    const auto look =
        engine::RunInBackground([number, isWoman, assets = engine::folders::Content() + "/assets"] {
            return outside::looks::LookGenerator({assets}).MakePerson(number, isWoman);
        });
    const outside::looks::Person person = co_await look;
    co_await SendRequest("CreateRole", [&](auto answer) {
        Manager().CreateRole(name, body, gender, 0, "", person.Equipment(), person.Surface(), answer);
    });
}

engine::Task<> Session::ChooseSpace() {
    const auto idsIn = [](const std::string& answer) {
        std::vector<uint64_t> ids;
        const JsonData list = JsonData::Parse(answer);
        for (const JsonData& entry : list.At("list").Elements()) ids.push_back(entry.At("id").AsUnsigned());
        return ids;
    };
    m_world = idsIn(co_await SendRequest("GetWorldList", [](auto answer) {
                  Manager().GetWorldList(answer);
              })).at(0);
    const auto list = [this](auto answer) { Manager().GetSpaceList(m_world, answer); };
    const std::vector<uint64_t> spaces = idsIn(co_await SendRequest("GetSpaceList", list));
    m_first = spaces.at(0);
    const uint64_t left = std::exchange(m_returnTo, 0);
    m_space = std::ranges::find(spaces, left) != spaces.end() ? left : m_first;
}

}  // namespace Hotfix
