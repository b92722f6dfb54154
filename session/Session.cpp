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
constexpr double RetryPause = 3;
/// Seconds without a response after which a server counts as unreachable, and the user is told.
constexpr double ResponseTimeout = 8;

/// Returns the account from the sign-in. Its `vr_token` is empty until FetchToken() has requested one.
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
    // Every device counts as a phone at first. Correct that for headsets.
    if (App::IsVR()) GlobalData::Instance().Platform = EnumPlatformType::VR;
    // Let Avatars create the bodies of all players.
    Manager().onCustomInstantiatePlayerAvatar = {GetComponent<Avatars>(), &Avatars::Make};
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Message::Type::InternalCoreEvent, {this, &Session::OnCoreEvent}, engine::Immediately);

    // The server can describe more objects for a space, which appear later than its scene. SCLauncher creates
    // them, and posts one of these topics at the end.
    const auto onObjectsLoaded = [this](const engine::Message&) { m_onObjectsLoaded(); };
    for (const char* topic : {"sceneLoadCompleteMessage", "sceneLoadCompleteWithErrorMessage"})
        bus.Subscribe(topic, {this, onObjectsLoaded}, engine::Immediately);

    ForwardRequestsToServer();
    m_screen = LoadingScreen::Make();
    LogInNow();
}

// ---- Core events

/// Handles the events of the login, and of the connection to the world server.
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

/// Called when the world server has accepted the login.
void Session::OnLoggedIn() {
    m_wasRefused = false;
    m_signedOut = false;
    m_timeouts = 0;
    m_loginError.Close();

    // Stop LogIn(), which has waited for this event.
    m_login.Stop();
    StopLoading();
    m_login = StartTask(EnterWorld());
}

/// Tries to log in again, or lets the user decide about that. `failure`: the server's reason as JSON, or a
/// text for the user; null if there is none.
void Session::OnLoginFailed(const std::string* failure) {
    if (failure) engine::LogWarning("The login to the world server has failed: {0}", *failure);
    // Empty if the server hasn't refused the login, but couldn't be reached.
    const std::string refusal = failure ? ConnectionNotices::RefusalText(*failure) : "";

    // Let SignIn() request a new token for the next try: the server may no longer accept this one.
    GlobalData::Instance().SetIsLogin(false);
    Account().vr_token.clear();
    m_login.Stop();

    // If the account is banned, this opens a window that tells the user so. The next try is up to them.
    const bool isBanned = failure && m_loginError.ShowIfBanned(*failure, [this] { LogInNow(); });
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

/// Logs in again, unless the user has signed in elsewhere. `reason`: why the connection has ended; null if
/// that's unknown.
void Session::OnDisconnected(const std::string* reason) {
    // After the next login, ChooseSpace() tries to take the user back to this space. MakeOwnPlayer() then
    // leaves the player where they are.
    m_wasDisconnected = true;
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
    // Do this only once until the next successful login.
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

    // Let the next user sign in.
    m_login.Stop();
    LogInNow();
}

/// Called each time that the server reports the user's place in its queue.
void Session::OnQueued() {
    // Stop LogIn(), which would show toasts about a delay.
    m_login.Stop();
    // Count the queue as one login without a response. If the user loses their place in it, the next such
    // login then causes a toast.
    m_timeouts = 1;
}

/// Called when the account still needs an invitation to the world. `reason` is a text for the user; null if
/// there is none.
void Session::OnInvitationRefused(const std::string* reason) {
    m_login.Stop();
    GetComponent<ConnectionNotices>()->OfferToTryAgain(reason ? *reason : "", [this] { LogInNow(); });
}

/// Called when the server has let the local player into a space.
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

/// Counts a login without a response. From the second one in a row on, tells the user about the delay.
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

void Session::LogInAfterPause() { m_login = StartTask(LogIn(RetryPause)); }

/// Signs the user in after a pause, and then starts the login to the world server. Tries again after errors.
/// Never ends by itself: the handlers of the login's result, such as OnLoggedIn(), stop this task.
engine::Task<> Session::LogIn(double pauseSeconds) {
    while (true) {
        if (pauseSeconds > 0) co_await engine::Seconds(pauseSeconds);
        try {
            co_await SignIn();
            break;
        } catch (const std::exception& error) {
            engine::LogException("Sign-in", error);
        }
        // From the second failure in a row on, this tells the user about the delay.
        CountTimeout();
        pauseSeconds = RetryPause;
    }

    // Tell the user about the delay until the result of the login arrives as a core event.
    while (true) {
        co_await engine::Seconds(ResponseTimeout);
        ShowDelayToast();
    }
}

/// Signs the user in if necessary, and then starts the login to the world server. Doesn't wait for its
/// result.
engine::Task<> Session::SignIn() {
    const GlobalData& data = GlobalData::Instance();
    const auto isSignedIn = [&data] {
        return data.accountInfo->isLogin && !data.vr_token.value_or("").empty();
    };
    while (!isSignedIn()) {
        // Three kinds of users don't have to sign in: visitors, who need no account; users with a token from
        // a sign-in on a web page; and users whom the account SDK still knows.
        const bool mustSignIn = !(data.isAnonymousLogin || !Account().vr_token.empty() ||
                                  ServiceManager::Get<ILoginService>()->IsLogin());
        const bool hasSignInExpired = mustSignIn && !data.vr_account_id.value_or("").empty();
        if (hasSignInExpired) {
            // Another user may sign in next, so sign the old account out. That usually starts this task
            // again; see OnSignedOut().
            Login::OnLogout();
            co_await engine::NextFrame();
        }
        // Wait until the user has signed in.
        if (mustSignIn) co_await CheckLogin::Create();

        m_screen->ShowWaiting();
        const std::string refusal = co_await FetchToken();
        if (!refusal.empty()) {
            co_await ShowRefusal(refusal);
            // If the server refuses visitors without an account, let the user choose again how to sign in.
            if (CheckLogin::IsRefusal(refusal)) GlobalData::Instance().isAnonymousLogin = false;
        } else if (Account().vr_token.empty()) {
            // There was no response.
            CountTimeout();
            co_await engine::Seconds(RetryPause);
        } else {
            Login::OnLoginSucceed(Account().vr_account_id, Account().vr_token);
        }
    }

    m_screen->ShowWaiting();
    // This logs in to the world server, unless the account still needs an invitation.
    Login::CheckLoginGameServer();
}

/// Requests a token for the world server, unless there is one already. If the server refuses the request,
/// returns its reason as JSON. Otherwise, returns an empty text, even if there was no response.
engine::Task<std::string> Session::FetchToken() {
    const std::string noRefusal;
    // The user may already have got a token by signing in.
    if (!Account().vr_token.empty()) co_return noRefusal;

    // Called with an empty text when the token has arrived, otherwise with the reason for the failure.
    const engine::AwaitableCallback<std::string> onResponse;
    const auto onSuccess = [onResponse] { onResponse(""); };
    Telvo::Zuzi::QEL::Login::LoginRestAPI::Login(GlobalData::Instance().isAnonymousLogin, onSuccess,
                                                 onResponse);
    const std::optional<std::string> response = co_await onResponse.WithTimeout(ResponseTimeout);

    // SignIn() counts a missing response as one timeout, and tells the user about a delay from the second one
    // on. Count another one here, so that they are told at once: they have already waited long enough. If the
    // token arrives later, the next try uses it.
    if (!response) ++m_timeouts;

    const std::string failure = response.value_or("");
    if (failure.empty()) co_return noRefusal;
    engine::LogWarning("Can't get a login token: {0}", failure);
    // A status code of 0 means that the server couldn't be reached. That isn't a refusal.
    const bool isRefusal = JsonData::Parse(failure).GetValue("status_code", 0) != 0;
    co_return isRefusal ? failure : noRefusal;
}

/// Shows `refusal`, the server's reason for not sending a token. Then waits until the user wants to try
/// again.
engine::Task<> Session::ShowRefusal(std::string refusal) {
    m_wantsToRetry = false;
    m_loginError.Open(refusal, [this] { m_wantsToRetry = true; });
    co_await engine::Until([this] { return m_wantsToRetry; });
}

/// Sends a request and returns the text of the response. Throws if the server refuses the request or doesn't
/// respond. `requestName` is for the error message. `request` has to send the request with the given
/// callback.
engine::Task<std::string> Session::SendRequest(std::string requestName,
                                               std::function<void(NetworkManager::Answer)> request) {
    constexpr double TimeoutSeconds = 30;
    const engine::AwaitableCallback<NetworkErrorCode, Text> answer;
    request(answer);
    const auto response = co_await answer.WithTimeout(TimeoutSeconds);

    const std::tuple noResponse(NetworkErrorCode::Timeout, Text());
    const auto [code, text] = response.value_or(noResponse);
    if (code != NetworkErrorCode::Success)
        throw std::runtime_error(requestName + ": " + ToString(code) + " " + text.value_or(""));
    co_return text.value_or("");
}

/// Continues after the login: chooses the user's character and a space, and asks the server to let the player
/// in. Then waits for the end of the session.
engine::Task<> Session::EnterWorld() {
    // Load the configuration tables, unless that has begun already. This is a task of its own, so it goes on
    // if the connection is lost and EnterWorld() is stopped.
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
        co_await engine::Seconds(RetryPause);
    }
    co_await AwaitSessionEnd();
}

/// Waits until the session with the world server ends, then logs in again.
engine::Task<> Session::AwaitSessionEnd() {
    // Check this every second, because MetaEntrance::Initialize() ends the session without an event.
    while (ServiceManager::Get<IWorldService>()->GetCurrentPlayer()) co_await engine::Seconds(1);
    co_await LogIn(RetryPause);
}

// ---- Role and space

/// Makes the account's role, the user's character, the current one. Creates it first if there is none yet.
engine::Task<> Session::ChooseRole() {
    const auto requestRoles = [](auto answer) { Manager().GetRoleList(answer); };
    const JsonData response = JsonData::Parse(co_await SendRequest("GetRoleList", requestRoles));
    const JsonData* roles = response.GetValue("List");
    // If there is a role, this request has made it the current one.
    const bool hasRole = roles && !roles->Elements().empty();
    if (hasRole) co_return;

    co_await CreateRole();
    // Request the list again, to make the new role the current one.
    co_await SendRequest("GetRoleList", requestRoles);
}

/// Returns a name for a new role: the one from the settings if possible, otherwise a random one.
engine::Task<std::string> Session::ChooseName() {
    const engine::Settings& settings = engine::Settings::Get();
    const std::string wanted = settings.isGuest ? "" : settings.user;
    std::string name = wanted.empty() ? RandomRoleName() : wanted;

    // The server refuses names that are taken. So try "Mia", "Mia2" and so on. If "Mia8" is taken too, use a
    // random name without checking it.
    constexpr int LastNumber = 8;
    for (int nextNumber = 2; nextNumber <= LastNumber + 1; ++nextNumber) {
        try {
            const auto checkName = [&](auto answer) { Manager().CheckUserName(name, answer); };
            co_await SendRequest("CheckUserName", checkName);
            break;
        } catch (const std::exception& error) {
            engine::LogException("Can't use the name for the new role", error);
        }
        const bool needsRandomName = wanted.empty() || nextNumber > LastNumber;
        name = needsRandomName ? RandomRoleName() : wanted + engine::ToText(nextNumber);
    }
    co_return name;
}

/// Creates the user's character, with a gender and a look that depend on the account.
engine::Task<> Session::CreateRole() {
    // Choose gender and look by a hash of the account id, so that they differ between users.
    const uint64_t seed = std::hash<std::string>()(GlobalData::Instance().vr_account_id.value_or(""));
    const int32_t gender = static_cast<int32_t>(seed % 2);
    const std::string name = co_await ChooseName();
    const bool isWoman = gender == 1;
    using Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarDefine;
    const uint64_t body =
        isWoman ? AvatarDefine::AVATAR_STANDARD_FEMALE_ID : AvatarDefine::AVATAR_STANDARD_MALE_ID;

    const auto makePerson = [seed, isWoman, assets = engine::folders::Content() + "/assets"] {
        return outside::looks::LookGenerator({assets}).MakePerson(seed, isWoman);
    };
    const auto making = engine::RunInBackground(makePerson);
    const outside::looks::Person person = co_await making;

    const auto createRole = [&](auto answer) {
        Manager().CreateRole(name, body, gender, /*faceModeId=*/0, /*faces=*/"", person.Equipment(),
                             person.Surface(), answer);
    };
    co_await SendRequest("CreateRole", createRole);
}

/// Stores in `m_world` and `m_space` where to go: to the space where the connection was lost, or else to the
/// first one in the server's list.
engine::Task<> Session::ChooseSpace() {
    // If one of the lists is empty, at() throws an exception, and EnterWorld() tries again.
    const auto requestWorlds = [](auto answer) { Manager().GetWorldList(answer); };
    const std::vector<uint64_t> worlds = ReadIds(co_await SendRequest("GetWorldList", requestWorlds));
    m_world = worlds.at(0);

    const auto requestSpaces = [this](auto answer) { Manager().GetSpaceList(m_world, answer); };
    const std::vector<uint64_t> spaces = ReadIds(co_await SendRequest("GetSpaceList", requestSpaces));
    m_firstSpace = spaces.at(0);

    // Go back to the space where the connection was lost, if it still exists. Try that only once.
    const uint64_t returnSpace = std::exchange(m_returnSpace, 0);
    const bool canReturn = std::ranges::find(spaces, returnSpace) != spaces.end();
    m_space = canReturn ? returnSpace : m_firstSpace;
}

}  // namespace Hotfix
