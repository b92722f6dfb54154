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
#include "engine/scene/Answer.h"
#include "engine/scene/Background.h"
#include "outside/looks/Composer.h"
#include "session/Controls.h"
#include "session/Notices.h"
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

/// Seconds until the next try after a refusal.
constexpr double Pause = 3;
/// Nobody who is there says nothing for so many seconds.
constexpr double Silence = 8;

Telvo::Zuzi::QEL::Login::VerifyResult& Account() {
    return ServiceManager::Get<ILoginService>()->VerifyResult();
}

}  // namespace

void Session::OnCreated() {
    if (App::IsVR()) GlobalData::Instance().Platform = EnumPlatformType::VR;
    Manager().onCustomInstantiatePlayerAvatar = {GetComponent<Avatars>(), &Avatars::Make};
    engine::MessageBus::Get().Subscribe(Message::Type::InternalCoreEvent, {this, &Session::OnCoreEvent},
                                        true);
    // What the server has described comes after the space itself.
    for (const char* end : {"sceneLoadCompleteMessage", "sceneLoadCompleteWithErrorMessage"})
        engine::MessageBus::Get().Subscribe(end, {this, [this](const engine::Message&) { m_built(); }}, true);
    TakeOrders();
    m_screen = Loading::Make();
    m_login = StartTask(LogIn(0));
}

void Session::OnCoreEvent(const std::shared_ptr<Message::CoreEvent>& event) {
    if (event->type == Event::LoginSuccessed) {
        m_refused = m_signedOut = false;
        m_silences = 0;
        m_trouble.Close();
        m_login.Stop();
        StopLoading();
        m_login = StartTask(GoIn());
    } else if (event->type == Event::LoginFailed) {
        const auto* failure = event->data.Get<std::string>();
        if (failure) engine::LogWarning("No world login: {0}", *failure);
        const std::string refusal = failure ? Notices::RefusalIn(*failure) : "";
        // A token that was refused once is refused always, but a new one may do.
        GlobalData::Instance().SetIsLogin(false);
        Account().vr_token.clear();
        m_login.Stop();
        const auto again = [this] { m_login = StartTask(LogIn(0)); };
        if (failure && m_trouble.OpenBlocked(*failure, again)) return;
        // Without an answer nothing was refused: trying goes on.
        if (refusal.empty()) CountSilence();
        if (refusal.empty() || !std::exchange(m_refused, true))
            m_login = StartTask(LogIn(Pause));
        else
            GetComponent<Notices>()->OfferToTryAgain(refusal, [this] { m_login = StartTask(LogIn(0)); });
    } else if (event->type == Event::Disconnected) {
        m_lost = true;
        m_left = m_stands;
        m_login.Stop();
        StopLoading();
        // Whoever signed in elsewhere wants to be there, or says otherwise.
        const auto* reason = event->data.Get<std::string>();
        if (reason && *reason == "ReplaceLogout")
            GetComponent<Notices>()->OfferToComeBack([this] { m_login = StartTask(LogIn(0)); });
        else
            m_login = StartTask(LogIn(Pause));
    } else if (event->type == Event::ReconnectSussess) {
        StartTask(CatchUp());
    } else if (event->type == Event::Logout && !std::exchange(m_signedOut, true)) {
        m_left = m_stands = 0;
        m_lost = false;
        StopLoading();
        m_trouble.Close();
        m_screen->Abandon();
        GlobalData::Instance().isAnonymousLogin = false;
        GlobalData::Instance().vr_account_id = GlobalData::Instance().vr_token = std::nullopt;
        Account().vr_token.clear();
        GetComponent<Controls>()->TakeAway();
        // The space stays behind the sign-in, where nobody could turn it down.
        GetComponent<Volumes>()->Silence();
        m_login.Stop();
        m_login = StartTask(LogIn(0));
    } else if (event->type == Event::QueueProgress) {
        m_login.Stop();
        // Whoever has a place in the queue hears at once when it is lost.
        m_silences = 1;
    } else if (event->type == Event::ShowInviteCodeWindow) {
        m_login.Stop();
        const auto* reason = event->data.Get<std::string>();
        GetComponent<Notices>()->OfferToTryAgain(reason ? *reason : "",
                                                 [this] { m_login = StartTask(LogIn(0)); });
    } else if (event->type == Event::EnterWorldSpaceSuccessed && !m_signedOut) {
        // The way in ends here, whatever has become of the answer to its last request.
        m_login.Stop();
        m_login = StartTask(Stay());
        StopLoading();
        m_loading = StartTask(EnterSpace());
    } else if (event->type == Event::InstantiateNPC) {
        // There are no other templates than those of the space.
        if (const auto npc = event->data.Record<InstantiateNPCMessage>()) npc->onComplete();
    }
}

void Session::CountSilence() {
    if (++m_silences > 1) TellOfDelay();
}

void Session::TellOfDelay() {
    // Who stands in a space reads already that the line is lost.
    if (!GetComponent<Notices>()->TellsOfLostLine()) UI::Utils::ShowTips("way_blocked");
}

// ---- Into the world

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
        CountSilence();
        pause = Pause;
    }
    // Whatever the login leads to is an event that ends this task.
    while (true) {
        co_await engine::Seconds(Silence);
        TellOfDelay();
    }
}

engine::Task<> Session::SignIn() {
    const GlobalData& data = GlobalData::Instance();
    while (!data.accountInfo->isLogin || data.vr_token.value_or("").empty()) {
        // A visitor needs no account, and the account SDK doesn't know who has signed in on a web page;
        // whoever signed out chooses anew.
        const bool known = data.isAnonymousLogin || !Account().vr_token.empty() ||
                           ServiceManager::Get<ILoginService>()->IsLogin();
        if (!known && !data.vr_account_id.value_or("").empty()) {
            // The account's time is over, and somebody else may come next. This task begins anew.
            Login::OnLogout();
            co_await engine::NextFrame();
        }
        if (!known) co_await CheckLogin::Create();
        m_screen->Wait();
        const std::string refusal = co_await FetchToken();
        if (!refusal.empty()) {
            co_await TellRefusal(refusal);
            // Such a visitor chooses anew.
            if (CheckLogin::IsRefusal(refusal)) GlobalData::Instance().isAnonymousLogin = false;
        } else if (Account().vr_token.empty()) {
            CountSilence();
            co_await engine::Seconds(Pause);
        } else {
            Login::OnLoginSucceed(Account().vr_account_id, Account().vr_token);
        }
    }
    m_screen->Wait();
    Login::CheckLoginGameServer();
}

engine::Task<std::string> Session::FetchToken() {
    // One that the sign-in has brought will do.
    if (!Account().vr_token.empty()) co_return "";
    const engine::Answer<std::string> done;
    Telvo::Zuzi::QEL::Login::LoginRestAPI::Login(
        GlobalData::Instance().isAnonymousLogin, [done] { done(""); }, done);
    const std::optional<std::string> answer = co_await done.Within(Silence);
    // That was long enough to hear of it. A token that comes late is there for the next try.
    if (!answer) ++m_silences;
    const std::string failure = answer.value_or("");
    if (failure.empty()) co_return "";
    engine::LogWarning("No token: {0}", failure);
    // Servers that can't be reached refuse nobody.
    const bool refused = JsonData::Parse(failure).GetValue("status_code", 0) != 0;
    co_return refused ? failure : "";
}

engine::Task<> Session::TellRefusal(std::string refusal) {
    m_triesAgain = false;
    m_trouble.Open(refusal, [this] { m_triesAgain = true; });
    co_await engine::Until([this] { return m_triesAgain; });
}

engine::Task<std::string> Session::Ask(std::string what,
                                       std::function<void(NetworkManager::Answer)> request) {
    constexpr double Limit = 30;
    const engine::Answer<NetworkErrorCode, Text> answer;
    request(answer);
    const auto [code, text] =
        (co_await answer.Within(Limit)).value_or(std::tuple(NetworkErrorCode::Timeout, Text()));
    if (code != NetworkErrorCode::Success)
        throw std::runtime_error(what + ": " + ToString(code) + " " + text.value_or(""));
    co_return text.value_or("");
}

engine::Task<> Session::GoIn() {
    if (!GlobalData::Instance().MainConfig) m_tables = App::Instance()->StartTask(LoadTables());
    co_await m_tables;
    while (true) {
        try {
            co_await ChooseRole();
            co_await ChoosePlace();
            co_await Ask("EnterScene",
                         [this](auto answer) { Manager().EnterScene(m_world, m_space, 0, answer); });
            break;
        } catch (const std::exception& error) {
            engine::LogException("Way into the world", error);
            UI::Utils::ShowTips("way_blocked");
        }
        co_await engine::Seconds(Pause);
    }
    co_await Stay();
}

engine::Task<> Session::Stay() {
    // A soft reset ends the session without an event.
    while (ServiceManager::Get<IWorldService>()->GetCurrentPlayer()) co_await engine::Seconds(1);
    co_await LogIn(Pause);
}

engine::Task<> Session::ChooseRole() {
    const auto list = [](auto answer) { Manager().GetRoleList(answer); };
    const JsonData roles = JsonData::Parse(co_await Ask("GetRoleList", list));
    const JsonData* entries = roles.GetValue("List");
    if (entries && !entries->Elements().empty()) co_return;
    co_await CreateRole();
    // The list makes the new role the current one.
    co_await Ask("GetRoleList", list);
}

engine::Task<std::string> Session::ChooseName() {
    const engine::Settings& settings = engine::Settings::Get();
    const std::string wanted = settings.isGuest ? "" : settings.user;
    std::string name = wanted.empty() ? RandomRoleName() : wanted;
    // The server refuses a name that somebody has.
    for (int next = 2; next < 10; ++next) {
        try {
            co_await Ask("CheckUserName", [&](auto answer) { Manager().CheckUserName(name, answer); });
            break;
        } catch (const std::exception& error) {
            engine::LogException("Role name", error);
        }
        // Where everybody has the same name, any other will do in the end.
        name = wanted.empty() || next == 9 ? RandomRoleName() : wanted + engine::ToText(next);
    }
    co_return name;
}

engine::Task<> Session::CreateRole() {
    // Anything that differs from device to device.
    const uint64_t number = std::hash<std::string>()(GlobalData::Instance().vr_account_id.value_or(""));
    const int32_t gender = static_cast<int32_t>(number % 2);
    const std::string name = co_await ChooseName();
    const bool isWoman = gender == 1;
    using Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarDefine;
    const uint64_t body =
        isWoman ? AvatarDefine::AVATAR_STANDARD_FEMALE_ID : AvatarDefine::AVATAR_STANDARD_MALE_ID;
    const auto look = engine::Background([number, isWoman, assets = engine::folders::Content() + "/assets"] {
        return outside::looks::Composer({assets}).Make(number, isWoman);
    });
    const outside::looks::Person person = co_await look;
    co_await Ask("CreateRole", [&](auto answer) {
        Manager().CreateRole(name, body, gender, 0, "", person.Equipment(), person.Surface(), answer);
    });
}

engine::Task<> Session::ChoosePlace() {
    const auto idsIn = [](const std::string& answer) {
        std::vector<uint64_t> ids;
        const JsonData list = JsonData::Parse(answer);
        for (const JsonData& entry : list.At("list").Elements()) ids.push_back(entry.At("id").AsUnsigned());
        return ids;
    };
    m_world = idsIn(co_await Ask("GetWorldList", [](auto answer) { Manager().GetWorldList(answer); })).at(0);
    const auto list = [this](auto answer) { Manager().GetSpaceList(m_world, answer); };
    const std::vector<uint64_t> spaces = idsIn(co_await Ask("GetSpaceList", list));
    m_first = spaces.at(0);
    const uint64_t left = std::exchange(m_left, 0);
    m_space = std::ranges::find(spaces, left) != spaces.end() ? left : m_first;
}

}  // namespace Hotfix
