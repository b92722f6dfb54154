#include "outside/logic/hotfix/Session.h"

#include "client/core/GlobalData.h"
#include "client/core/Message.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/entrance/Login.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/modules/AssetsManager.h"
#include "engine/base/Settings.h"
#include "engine/render/Camera.h"
#include "engine/scene/Application.h"
#include "outside/logic/hotfix/Avatars.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL::MetaCore;
using engine::JsonData;
using Telvo::APPFramework::ServiceManager;
using Telvo::APPFramework::Protocol::IInternalAssetsManager;
using Telvo::Zuzi::QEL::MetaEntrance::Login;
using Event = Message::CoreEventType;

namespace {

/// Seconds until the next try after a refusal.
constexpr double Pause = 3;

NetworkManager& Manager() { return *NetworkManager::Instance(); }

void TellLoading(const std::string& scene, Message::SceneLoadingStatus status, float progress) {
    const auto loading = std::make_shared<Message::SceneLoading>();
    loading->targetScene = scene;
    loading->status = status;
    loading->progress = progress;
    GlobalData::SendCoreEvent(Event::SceneLoading, loading, true);
}

}  // namespace

void Session::OnCreated() {
    Manager().onCustomInstantiatePlayerAvatar = {GetComponent<Avatars>(), &Avatars::Make};
    engine::MessageBus::Get().Subscribe(Message::Type::InternalCoreEvent, {this, &Session::OnCoreEvent},
                                        true);
    TakeOrders();
    m_login = StartTask(LogIn(0));
}

void Session::OnCoreEvent(const engine::Message& message) {
    const auto event = message.payload.Record<Message::CoreEvent>();
    if (!event) return;
    if (event->type == Event::LoginSuccessed) {
        m_login.Stop();
        m_login = StartTask(GoIn());
    } else if (event->type == Event::LoginFailed) {
        if (const auto* reason = event->data.Get<std::string>())
            engine::LogWarning("No world login: {0}", *reason);
        m_login.Stop();
        m_login = StartTask(LogIn(Pause));
    } else if (event->type == Event::Disconnected) {
        m_login.Stop();
        m_loading.Stop();
        // Whoever signed in elsewhere wants to be there.
        const auto* reason = event->data.Get<std::string>();
        if (!reason || *reason != "ReplaceLogout") m_login = StartTask(LogIn(Pause));
    } else if (event->type == Event::EnterWorldSpaceSuccessed) {
        m_loading.Stop();
        m_loading = StartTask(EnterSpace());
    } else if (event->type == Event::InstantiateNPC) {
        // There are no other templates than those of the space.
        if (const auto npc = event->data.Record<InstantiateNPCMessage>()) npc->onComplete();
    }
}

// ---- Into the world

engine::Task Session::LogIn(double pause) {
    if (pause > 0) co_await engine::Seconds(pause);
    Login::CheckLoginGameServer();
}

engine::Task Session::Ask(std::string what, std::function<void(NetworkManager::Answer)> request) {
    struct Answer {
        bool there = false;
        NetworkErrorCode code{};
        std::string text;
    };
    const auto answer = std::make_shared<Answer>();
    request([answer](NetworkErrorCode code, const Text& text) { *answer = {true, code, text.value_or("")}; });
    constexpr double Limit = 30;
    const auto there = [answer] { return answer->there; };
    co_await engine::Until(there, Limit);
    if (!answer->there) answer->code = NetworkErrorCode::Timeout;
    m_answer = answer->text;
    if (answer->code != NetworkErrorCode::Success)
        throw std::runtime_error(what + ": " + ToString(answer->code) + " " + m_answer);
}

engine::Task Session::GoIn() {
    while (true) {
        try {
            co_await ChooseRole();
            co_await ChoosePlace();
            co_await Ask("EnterScene",
                         [this](auto answer) { Manager().EnterScene(m_world, m_space, 0, answer); });
            co_return;
        } catch (const std::exception& error) {
            engine::LogException("Way into the world", error);
        }
        co_await engine::Seconds(Pause);
    }
}

engine::Task Session::ChooseRole() {
    const auto list = [](auto answer) { Manager().GetRoleList(answer); };
    co_await Ask("GetRoleList", list);
    const auto none = [this] {
        const JsonData roles = JsonData::Parse(m_answer);
        const JsonData* entries = roles.GetValue("List");
        return !entries || entries->Elements().empty();
    };
    if (!none()) co_return;
    co_await CreateRole();
    // The list makes the new role the current one.
    co_await Ask("GetRoleList", list);
}

engine::Task Session::CreateRole() {
    // Anything that differs from device to device.
    const uint64_t number = std::hash<std::string>()(GlobalData::Instance().vr_account_id.value_or(""));
    const uint64_t look = number % Avatars::People + 1;
    std::string name = engine::Settings::Get().user;
    if (name.empty()) name = engine::Format("访客{0}", 1000 + number / Avatars::People % 9000);
    bool refused = false;
    try {
        co_await Ask("CheckUserName", [&](auto answer) { Manager().CheckUserName(name, answer); });
    } catch (const std::exception& error) {
        engine::LogException("Role name", error);
        refused = true;
    }
    if (refused) name += engine::ToText(1 + number % 999);
    const int32_t gender = look % 2 == 1 ? 0 : 1;
    co_await Ask("CreateRole",
                 [&](auto answer) { Manager().CreateRole(name, look, gender, 0, "", "", "", answer); });
}

engine::Task Session::ChoosePlace() {
    const auto first = [this] {
        const JsonData answer = JsonData::Parse(m_answer);
        return answer.At("list").At(size_t{0}).At("id").AsUnsigned();
    };
    co_await Ask("GetWorldList", [](auto answer) { Manager().GetWorldList(answer); });
    m_world = first();
    co_await Ask("GetSpaceList", [this](auto answer) { Manager().GetSpaceList(m_world, answer); });
    m_space = first();
}

// ---- Into the space

engine::Task Session::EnterSpace() {
    NetworkManager& manager = Manager();
    manager.SetCurrentState(NetworkManager::State::LeaveSpace);
    GlobalData& data = GlobalData::Instance();
    data.curWorldId = manager.CurrentWorld ? manager.CurrentWorld->Id : 0;
    data.curSpaceId = manager.CurrentSpace ? manager.CurrentSpace->Id : 0;

    const std::string scene = data.worldSpaceInfo->resourceName;
    TellLoading(scene, Message::SceneLoadingStatus::BeginLoad, 0);
    // Opened only here: when the user has gone on to another space meanwhile, this one must not appear.
    const auto load = ServiceManager::Get<IInternalAssetsManager>()->LoadSceneAsync(
        scene, engine::SceneMode::Single, false);
    while (load->KeepWaiting()) {
        co_await engine::NextFrame();
        TellLoading(scene, Message::SceneLoadingStatus::LoadProgressing, load->Progress());
    }
    if (load->Status() == engine::LoadStatus::Failed)
        engine::LogError("The space can't be shown: {0}", load->Error());
    else
        load->Activate();
    TellLoading(scene, Message::SceneLoadingStatus::EndLoad, 1);

    co_await ShowTemplates();
    if (engine::SceneObject* rig = engine::Scenes::Get().Find("Player")) co_await MakeOwnPlayer(*rig);
    manager.SetCurrentState(NetworkManager::State::EnterSpace);
    GlobalData::SendCoreEvent(Event::EnterSpace, {}, true);
    manager.SendUserActiveReq(nullptr);
}

engine::Task Session::ShowTemplates() {
    static constexpr struct {
        PoolKey key;
        const char* prefab;
    } Npcs[] = {{{1, 0}, "mobile/Npc/Guide.prefab"}, {{1, 1}, "mobile/Npc/GuideEvening.prefab"}};
    for (const auto& [key, prefab] : Npcs) {
        const auto load =
            ServiceManager::Get<IInternalAssetsManager>()->LoadAssetAsync<engine::Template>(prefab);
        co_await load;
        if (load->Result()) NetworkSettingGlobal::Instance()->ObjectPrefabsDict[key] = load->Result();
    }
}

engine::Task Session::MakeOwnPlayer(engine::SceneObject& rig) {
    rig.Transform().SetPosition(Manager().InitPosition);
    rig.Transform().SetRotation(Manager().InitRotation.value_or(engine::Quaternion()));
    // The rig looks; the scene's own view is for those who only look at the scene.
    for (engine::Camera* camera : engine::Scenes::Get().FindAll<engine::Camera>()) {
        if (!camera->Owner().IsWithin(rig)) camera->SetEnabled(false);
    }
    const auto& me = GlobalData::Instance().Me;
    // The world has a new record of the player after each login, and only that one is kept up to date.
    if (me && me->playerInfo == NetworkManager::InitRole()) co_return;

    const auto there = std::make_shared<bool>(false);
    Manager().CreatePlayer(&rig, [there] { *there = true; });
    // Better without a body than nowhere.
    constexpr double Limit = 15;
    const auto done = [there] { return *there; };
    co_await engine::Until(done, Limit);
}

}  // namespace Hotfix
