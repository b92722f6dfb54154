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

/// Returns the ids in the server's list of worlds or spaces, which is JSON.
std::vector<uint64_t> ReadIds(const std::string& response) {
    std::vector<uint64_t> ids;
    const JsonData json = JsonData::Parse(response);
    for (const JsonData& entry : json.At("list").Elements()) ids.push_back(entry.At("id").AsUnsigned());
    return ids;
}

}  // namespace

void Session::OnCreated() {
    if (App::IsVR()) GlobalData::Instance().Platform = EnumPlatformType::VR;
    Manager().onCustomInstantiatePlayerAvatar = {GetComponent<Avatars>(), &Avatars::Make};
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Message::Type::InternalCoreEvent, {this, &Session::OnCoreEvent}, /*immediate=*/true);

    // The server can describe more objects for a space, which appear later than its scene. SCLauncher creates
    // them, and posts one of these topics when it's done.
    const auto onObjectsLoaded = [this](const engine::Message&) { m_objectsLoaded(); };
    for (const char* topic : {"sceneLoadCompleteMessage", "sceneLoadCompleteWithErrorMessage"})
        bus.Subscribe(topic, {this, onObjectsLoaded}, /*immediate=*/true);

    ForwardRequests();
    m_screen = LoadingScreen::Make();
    LogInNow();
}

// ---- Core events

void Session::OnCoreEvent(const std::shared_ptr<Message::CoreEvent>& event) {
    const std::string& type = event->type;
    // The text that comes with some of the events, such as the reason for a failure; null for all others.
    const auto* text = event->data.Get<std::string>();

    if (type == Event::LoginSuccessed)
        OnLoggedIn();
    else if (type == Event::LoginFailed)
        OnLoginFailed(text);
    else if (type == Event::Disconnected)
        OnDisconnected(text);
    else if (type == Event::ReconnectSussess)
        StartTask(SyncMoves());
    else if (type == Event::Logout)
        OnSignedOut();
    else if (type == Event::QueueProgress)
        OnQueued();
    else if (type == Event::ShowInviteCodeWindow)
        OnInvitationRefused(text);
    else if (type == Event::EnterWorldSpaceSuccessed)
        OnLetIntoSpace();
    else if (type == Event::InstantiateNPC)
        CompleteNpcRequest(event->data);
}

void Session::OnLoggedIn() {
    m_wasRefused = false;
    m_signedOut = false;
    m_timeouts = 0;
    m_loginError.Close();

    m_login.Stop();
    StopLoading();
    m_login = StartTask(EnterWorld());
}

void Session::OnLoginFailed(const std::string* failure) {
    if (failure) engine::LogWarning("The login to the world server has failed: {0}", *failure);
    // Empty if the server hasn't refused the login, but couldn't be reached.
    const std::string refusal = failure ? ConnectionNotices::RefusalText(*failure) : "";

    // The server won't accept this token any more, so request a new one for the next try.
    GlobalData::Instance().SetIsLogin(false);
    Account().vr_token.clear();
    m_login.Stop();

    // If the account is banned, this opens a window that tells the user so. The next try is up to them.
    const bool isBanned = failure && m_loginError.OpenBlocked(*failure, [this] { LogInNow(); });
    if (isBanned) return;

    // While the server can't be reached, always go on trying.
    if (refusal.empty()) {
        CountTimeout();
        LogInAfterPause();
        return;
    }

    // After the first refusal, try again with a new token. After the second one in a row, let the user
    // decide.
    const bool isFirstRefusal = !m_wasRefused;
    m_wasRefused = true;
    if (isFirstRefusal)
        LogInAfterPause();
    else
        GetComponent<ConnectionNotices>()->OfferToTryAgain(refusal, [this] { LogInNow(); });
}

void Session::OnDisconnected(const std::string* reason) {
    m_wasDisconnected = true;
    // After the next login, ChooseSpace() tries to take the user back to this space.
    m_returnSpace = m_playerSpace;
    m_login.Stop();
    StopLoading();

    // If the user has signed in on another device, come back only when they ask for it.
    const bool isSignedInElsewhere = reason && *reason == "ReplaceLogout";
    if (isSignedInElsewhere)
        GetComponent<ConnectionNotices>()->OfferToSignInAgain([this] { LogInNow(); });
    else
        LogInAfterPause();
}

void Session::OnSignedOut() {
    if (m_signedOut) return;
    m_signedOut = true;

    // Forget the space: the next user starts in the first one.
    m_returnSpace = 0;
    m_playerSpace = 0;
    m_wasDisconnected = false;
    StopLoading();
    m_loginError.Close();
    m_screen->CloseOnSignOut();

    // Forget the account.
    GlobalData& data = GlobalData::Instance();
    data.isAnonymousLogin = false;
    data.vr_token = std::nullopt;
    data.vr_account_id = std::nullopt;
    Account().vr_token.clear();

    GetComponent<Controls>()->Disable();
    // Mute the space, which is still there behind the sign-in window: the user can't change its volume until
    // the next sign-in.
    GetComponent<Volumes>()->Silence();

    m_login.Stop();
    LogInNow();
}

void Session::OnQueued() {
    m_login.Stop();
    // Usually, the user is told about a delay after the second login without a response. Count one timeout
    // now, so that they are already told after the first one if they lose their place in the queue.
    m_timeouts = 1;
}

void Session::OnInvitationRefused(const std::string* reason) {
    m_login.Stop();
    GetComponent<ConnectionNotices>()->OfferToTryAgain(reason ? *reason : "", [this] { LogInNow(); });
}

void Session::OnLetIntoSpace() {
    // The user may have signed out before the server's message arrived.
    if (m_signedOut) return;

    // Stop the task that asks for the entry: its last request may still be waiting for a response.
    m_login.Stop();
    // From now on, only wait for the end of the session, to log in again.
    m_login = StartTask(AwaitSessionEnd());

    StopLoading();
    m_loading = StartTask(EnterSpace());
}

void Session::CompleteNpcRequest(const engine::Payload& request) {
    // The client has no template for this NPC, and this module has none either. So only complete the request,
    // without creating an object.
    if (const auto npc = request.GetShared<InstantiateNPCMessage>()) npc->onComplete();
}

// ---- Delays

void Session::CountTimeout() {
    ++m_timeouts;
    if (m_timeouts > 1) ShowDelayToast();
}

void Session::ShowDelayToast() {
    // Show no toast while the notice about the lost connection is visible.
    if (!GetComponent<ConnectionNotices>()->ShowsConnectionLost()) UI::Utils::ShowTips("way_blocked");
}

// ---- From the sign-in into the world

void Session::LogInNow() { m_login = StartTask(LogIn(0)); }

void Session::LogInAfterPause() { m_login = StartTask(LogIn(Pause)); }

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
        // From the second failure in a row on, this tells the user about the delay.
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
        const bool isKnown = data.isAnonymousLogin || !Account().vr_token.empty() ||
                             ServiceManager::Get<ILoginService>()->IsLogin();
        const bool hasSignInExpired = !isKnown && !data.vr_account_id.value_or("").empty();
        if (hasSignInExpired) {
            // Another user may sign in next, so sign the account out. That starts this task again.
            Login::OnLogout();
            co_await engine::NextFrame();
        }
        if (!isKnown) co_await CheckLogin::Create();

        m_screen->ShowWaiting();
        const std::string refusal = co_await FetchToken();
        if (!refusal.empty()) {
            co_await ShowRefusal(refusal);
            // If the server refuses visitors without an account, let the user choose again how to sign in.
            if (CheckLogin::IsRefusal(refusal)) GlobalData::Instance().isAnonymousLogin = false;
        } else if (Account().vr_token.empty()) {
            // There was no response.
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
    const std::string noRefusal;
    // The user may already have got a token by signing in.
    if (!Account().vr_token.empty()) co_return noRefusal;

    // Completed with an empty text when the token has arrived, otherwise with the reason for the failure.
    const engine::AwaitableCallback<std::string> done;
    const auto onSuccess = [done] { done(""); };
    Telvo::Zuzi::QEL::Login::LoginRestAPI::Login(GlobalData::Instance().isAnonymousLogin, onSuccess, done);
    const std::optional<std::string> answer = co_await done.WithTimeout(ResponseTimeout);

    // If there was no response, count two timeouts: one here, and one in the caller. The user is then told at
    // once, because they have already waited for `ResponseTimeout` seconds. If the token arrives later, the
    // next try uses it.
    if (!answer) ++m_timeouts;

    const std::string failure = answer.value_or("");
    if (failure.empty()) co_return noRefusal;
    engine::LogWarning("Can't get a login token: {0}", failure);
    // A status code of 0 means that the server couldn't be reached. That isn't a refusal.
    const bool isRefusal = JsonData::Parse(failure).GetValue("status_code", 0) != 0;
    co_return isRefusal ? failure : noRefusal;
}

engine::Task<> Session::ShowRefusal(std::string refusal) {
    m_wantsToRetry = false;
    m_loginError.Open(refusal, [this] { m_wantsToRetry = true; });
    co_await engine::Until([this] { return m_wantsToRetry; });
}

engine::Task<std::string> Session::SendRequest(std::string what,
                                               std::function<void(NetworkManager::Answer)> request) {
    constexpr double Limit = 30;
    const engine::AwaitableCallback<NetworkErrorCode, Text> answer;
    request(answer);
    const auto response = co_await answer.WithTimeout(Limit);

    const std::tuple noResponse(NetworkErrorCode::Timeout, Text());
    const auto [code, text] = response.value_or(noResponse);
    if (code != NetworkErrorCode::Success)
        throw std::runtime_error(what + ": " + ToString(code) + " " + text.value_or(""));
    co_return text.value_or("");
}

engine::Task<> Session::EnterWorld() {
    // The application runs the task that loads the tables. So it goes on if the connection is lost and this
    // task is stopped.
    if (!GlobalData::Instance().MainConfig) m_tables = App::Instance()->StartTask(LoadTables());
    co_await m_tables;

    const auto enterSpace = [this](auto answer) {
        Manager().EnterScene(m_world, m_space, /*zoneId=*/0, answer);
    };
    while (true) {
        try {
            co_await ChooseRole();
            co_await ChooseSpace();
            co_await SendRequest("EnterScene", enterSpace);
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

// ---- Role and space

engine::Task<> Session::ChooseRole() {
    const auto requestRoles = [](auto answer) { Manager().GetRoleList(answer); };
    const JsonData response = JsonData::Parse(co_await SendRequest("GetRoleList", requestRoles));
    const JsonData* roles = response.GetValue("List");
    const bool hasRole = roles && !roles->Elements().empty();
    if (hasRole) co_return;

    co_await CreateRole();
    // Request the list of roles again: its response makes the new role the current one.
    co_await SendRequest("GetRoleList", requestRoles);
}

engine::Task<std::string> Session::ChooseName() {
    const engine::Settings& settings = engine::Settings::Get();
    const std::string wanted = settings.isGuest ? "" : settings.user;
    std::string name = wanted.empty() ? RandomRoleName() : wanted;

    // Try several names, because the server refuses names that are already taken. First add the numbers from
    // 2 to `LastNumber` to the wanted name. If all of these names are taken too, use a random one.
    constexpr int LastNumber = 8;
    for (int number = 2; number <= LastNumber + 1; ++number) {
        try {
            const auto checkName = [&](auto answer) { Manager().CheckUserName(name, answer); };
            co_await SendRequest("CheckUserName", checkName);
            break;
        } catch (const std::exception& error) {
            engine::LogException("Can't use the name for the new role", error);
        }
        const bool needsRandomName = wanted.empty() || number > LastNumber;
        name = needsRandomName ? RandomRoleName() : wanted + engine::ToText(number);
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

    const auto makePerson = [number, isWoman, assets = engine::folders::Content() + "/assets"] {
        return outside::looks::LookGenerator({assets}).MakePerson(number, isWoman);
    };
    const auto making = engine::RunInBackground(makePerson);
    const outside::looks::Person person = co_await making;

    const auto createRole = [&](auto answer) {
        Manager().CreateRole(name, body, gender, /*faceModeId=*/0, /*faces=*/"", person.Equipment(),
                             person.Surface(), answer);
    };
    co_await SendRequest("CreateRole", createRole);
}

engine::Task<> Session::ChooseSpace() {
    // If one of the lists is empty, at() throws an exception, and EnterWorld() tries again.
    const auto requestWorlds = [](auto answer) { Manager().GetWorldList(answer); };
    const std::vector<uint64_t> worlds = ReadIds(co_await SendRequest("GetWorldList", requestWorlds));
    m_world = worlds.at(0);

    const auto requestSpaces = [this](auto answer) { Manager().GetSpaceList(m_world, answer); };
    const std::vector<uint64_t> spaces = ReadIds(co_await SendRequest("GetSpaceList", requestSpaces));
    m_firstSpace = spaces.at(0);

    // Go back to the space where the connection was lost, if it still exists. Try that only once.
    const uint64_t lastSpace = std::exchange(m_returnSpace, 0);
    const bool canReturn = std::ranges::find(spaces, lastSpace) != spaces.end();
    m_space = canReturn ? lastSpace : m_firstSpace;
}

}  // namespace Hotfix
