#include <string_view>

#include "client/core/GlobalData.h"
#include "client/core/Lang.h"
#include "client/core/Localization.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/framework/App.h"
#include "client/framework/PathUtils.h"
#include "client/framework/device/DeviceInterface.h"
#include "client/framework/modules/SceneSwitch.h"
#include "client/framework/update/HotfixUpdate.h"
#include "client/player/rig/Player.h"
#include "client/scene/SCLauncher.h"
#include "client/venue/pool/SeatsPool.h"
#include "engine/device/Files.h"
#include "engine/render/Camera.h"
#include "outside/logic/hotfix/Controls.h"
#include "outside/logic/hotfix/Lamp.h"
#include "outside/logic/hotfix/Session.h"
#include "outside/logic/hotfix/guests/Seating.h"
#include "outside/logic/hotfix/talk/VoiceBar.h"
#include "outside/logic/hotfix/talk/Volumes.h"

// From the server's word that the own player is in a space until the user stands there.

namespace Hotfix {

using namespace Telvo::Zuzi::QEL::MetaCore;
using Telvo::APPFramework::AssetsFactory;
using Telvo::APPFramework::SceneManager;
using Telvo::APPFramework::ServiceManager;
using Telvo::APPFramework::Protocol::IAssetsManager;
using Telvo::APPFramework::Protocol::IInternalAssetsManager;
using Telvo::APPFramework::Utility::App;
using Event = Message::CoreEventType;
using Status = Message::SceneLoadingStatus;

namespace {

NetworkManager& Manager() { return *NetworkManager::Instance(); }

constexpr std::string_view Damaged = "space_is_damaged";

/// Which texts tell the user of an error, by what it says somewhere.
std::string TextsFor(const std::string& trouble) {
    static constexpr std::pair<const char*, std::string_view> Known[] = {
        {"Disk full", "space_needs_room"},
        {"Sharing violation", "space_needs_room"},
        {"progress timeout", "space_is_slow"},
        {"status 404", "space_is_missing"},
        {"No catalog has", "space_is_missing"},
        {"made for", "space_needs_update"},
        {"own content is damaged", "client_is_damaged"},
        {"checksum", Damaged},
        {"its file ", Damaged},
        {"MD5", Damaged},
        {"No download", "space_is_far"},
        {"EnterScene", "world_is_far"},
    };
    for (const auto& [sign, texts] : Known) {
        if (trouble.find(sign) != trouble.npos) return std::string(texts);
    }
    return "space_is_closed";
}

}  // namespace

void Session::StopLoading() {
    // Its updater would go on by itself.
    SceneManager::Cancel();
    m_loading.Stop();
}

engine::Task<> Session::EnterSpace() {
    NetworkManager& manager = Manager();
    manager.SetCurrentState(NetworkManager::State::LeaveSpace);
    GetComponent<VoiceBar>()->Leave();
    GlobalData& data = GlobalData::Instance();
    data.curWorldId = manager.CurrentWorld ? manager.CurrentWorld->Id : 0;
    data.curSpaceId = manager.CurrentSpace ? manager.CurrentSpace->Id : 0;

    engine::Task<> step = Arrive();
    while (true) {
        const std::string trouble = co_await TroubleIn("The way into a space", std::move(step));
        if (trouble.empty()) co_return;
        const bool again = co_await AskWhatNow(trouble);
        if (again)
            step = Arrive();
        else if (WayBack() != 0)
            step = GoBack();
        else
            co_return Telvo::APPFramework::Native::DeviceInterface::Instance()->ExitApp();
    }
}

engine::Task<bool> Session::AskWhatNow(std::string trouble) {
    const std::string texts = TextsFor(trouble);
    const std::string leave = WayBack() != 0 ? Localization::Get("back_to_square")
                                             : Lang::Instance().FormatString("settings_exitApplication");
    return m_screen->AskToTryAgain(Localization::Get(texts), Localization::Get(texts + "_text"), leave);
}

uint64_t Session::WayBack() const {
    const uint64_t here = GlobalData::Instance().curSpaceId;
    // A lost line may have led straight back here.
    for (const uint64_t space : {m_stands, m_first}) {
        if (space != 0 && space != here) return space;
    }
    return 0;
}

engine::Task<> Session::GoBack() {
    // The next EnterSpace() takes this one's place.
    co_await Ask("EnterScene", [this](auto answer) { Manager().EnterScene(m_world, WayBack(), 0, answer); });
}

engine::Task<> Session::Arrive() {
    m_screen->BeginLoad();
    m_built = {};
    co_await OpenScene();

    co_await ShowTemplates();
    // Who has a seat stays there.
    if (App::IsVR() && !engine::Scenes::Get().FindFirst<SeatsPool>()) co_await ShowTargets();
    Lamp::WireUp();
    co_await MakeOwnPlayer(Telvo::APPFramework::InputSDK::Player::Instance()->Owner());
    Manager().SetCurrentState(NetworkManager::State::EnterSpace);
    GlobalData::SendCoreEvent(Event::EnterSpace, {}, true);
    GetComponent<VoiceBar>()->Join();
    Manager().SendUserActiveReq(nullptr);
    /// Seconds: longer than this nobody waits for what is only furniture.
    constexpr double Patience = 4;
    if (engine::Scenes::Get().FindFirst<SCLauncher>()) co_await m_built.Within(Patience);
    // An audience comes in over many frames, which are long ones without a graphics card.
    constexpr double MostPatience = 10;
    co_await engine::Within(MostPatience, &AudienceIsComplete);
    m_screen->Close();
}

engine::Task<> Session::OpenScene() {
    const std::string scene = GlobalData::Instance().worldSpaceInfo->resourceName;
    const std::string package = GlobalData::Instance().worldSpaceInfo->resourceDir;
    std::shared_ptr<IAssetsManager> manager = ServiceManager::Get<IAssetsManager>();
    if (package.empty()) manager = ServiceManager::Get<IInternalAssetsManager>();

    struct Way {
        bool complete = true;
        std::string error = "Somebody has cancelled it";
    };
    const auto way = std::make_shared<Way>();
    const auto tell = [screen = m_screen](Status status) {
        return [=](float progress) { screen->Tell(status, progress); };
    };
    const auto begin = [tell](Status status) { return [=] { tell(status)(0); }; };
    const auto onDownloaded = [way, tell](const std::string& error) {
        way->complete = error.empty();
        if (error.empty()) tell(Status::EndDownload)(1);
    };
    const auto onLoading = [volumes = engine::Ref(&*GetComponent<Volumes>())](float progress) {
        if (progress == 1) volumes->Silence();
    };
    const auto onLoaded = [way, tell](const std::string& error) {
        way->error = error;
        if (error.empty()) tell(Status::EndLoad)(1);
    };
    // Without a package of its own the space is the client's, and the next visit to any package looks for a
    // new version.
    engine::Task<> change = SceneManager::SwitchSceneByName(
        manager, AssetsFactory::CreateAssets(package, false), scene, "", begin(Status::BeginDownload),
        tell(Status::DownloadProgressing), onDownloaded, begin(Status::BeginLoad), onLoading, onLoaded);
    co_await std::move(change);
    if (way->error.empty()) co_return;
    if (!way->complete) throw std::runtime_error("No download: " + way->error);
    if (TextsFor(way->error) != Damaged) throw std::runtime_error(way->error);
    Doubt(manager->ResourceDir());
    // Only the next start loads that anew.
    if (package.empty()) throw std::runtime_error("The client's own content is damaged: " + way->error);
    throw std::runtime_error(way->error);
}

void Session::Doubt(const std::string& package) {
    using Telvo::APPFramework::Utility::PathUtils;
    using namespace Telvo::APPFramework::Core;
    SceneManager::SetCurrentCustomResourceDir("");
    engine::Guarded("Doubtful package", [&] {
        const std::string list =
            PathUtils::GetPersistentDataPath(package + "/" + HotfixUpdate::VersionConfig);
        if (engine::files::Exists(list)) engine::files::Write(list, VersionList::Write("0.0.0.0", {}, true));
    });
}

engine::Task<> Session::ShowTemplates() {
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

/// Where somebody with a headset can land. They come after the space, and leave with it.
engine::Task<> Session::ShowTargets() {
    const auto load = ServiceManager::Get<IInternalAssetsManager>()->LoadAssetAsync<engine::Template>(
        "Assets/Arts/Prefabs/Teleport/PlazaTargets.prefab");
    co_await load;
    if (load->Result()) engine::Instantiate(load->Result()->Root());
}

engine::Task<> Session::MakeOwnPlayer(engine::SceneObject& rig) {
    // Whoever comes back stands where they stood; the world hears of it from the player's binder.
    const uint64_t space = GlobalData::Instance().curSpaceId;
    const bool returns = std::exchange(m_stands, space) == space && m_lost;
    m_lost = false;
    if (!returns) {
        rig.Transform().SetPosition(Manager().InitPosition);
        rig.Transform().SetRotation(Manager().InitRotation.value_or(engine::Quaternion()));
    }
    // The rig looks; the scene's own view is for those who only look at the scene.
    for (engine::Camera* camera : engine::Scenes::Get().FindAll<engine::Camera>()) {
        if (!camera->Owner().IsWithin(rig)) camera->SetEnabled(false);
    }
    GetComponent<Controls>()->Show();
    const auto& me = GlobalData::Instance().Me;
    // The world has a new record of the player after each login, and only that one is kept up to date.
    if (me && me->playerInfo == NetworkManager::InitRole()) co_return;

    const engine::Answer<> there;
    Manager().CreatePlayer(&rig, there);
    // Better without a body than nowhere.
    constexpr double Limit = 15;
    co_await there.Within(Limit);
}

}  // namespace Hotfix
