#include "client/core/GlobalData.h"
#include "client/core/Lang.h"
#include "client/core/Localization.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/entrance/WayBack.h"
#include "client/entrance/windows/FullDisk.h"
#include "client/framework/App.h"
#include "client/framework/device/DeviceInterface.h"
#include "client/framework/modules/SceneSwitch.h"
#include "client/framework/update/CheckTimeout.h"
#include "client/framework/update/HotfixUpdate.h"
#include "client/player/rig/Player.h"
#include "client/scene/SCLauncher.h"
#include "engine/render/Camera.h"
#include "session/Controls.h"
#include "session/Lamp.h"
#include "session/Session.h"
#include "session/User.h"
#include "session/figure/Figure.h"
#include "session/guests/Seating.h"
#include "session/talk/VoiceBar.h"
#include "session/talk/Volumes.h"

// From the server's word that the own player is in a space until the user stands there.

namespace Hotfix {

using namespace Telvo::Zuzi::QEL::MetaCore;
using Telvo::APPFramework::AssetsFactory;
using Telvo::APPFramework::SceneManager;
using Telvo::APPFramework::ServiceManager;
using Telvo::APPFramework::Core::CheckTimeout;
using Telvo::APPFramework::Core::HotfixUpdate;
using Telvo::APPFramework::Protocol::IAssetsManager;
using Telvo::APPFramework::Protocol::IInternalAssetsManager;
using Telvo::APPFramework::Utility::App;
namespace FullDisk = Telvo::Zuzi::QEL::FullDisk;
using Event = Message::CoreEventType;
using Status = Message::SceneLoadingStatus;

namespace {

/// Title and text of a question.
using Words = std::pair<std::string, std::string>;

/// By their name in the language table.
Words WordsOf(const std::string& name) {
    return {Localization::Get(name), Localization::Get(name + "_text")};
}

/// Why a space can't be shown. The message is for the log.
struct Blocked : std::runtime_error {
    Blocked(const std::string& error, Words words) : std::runtime_error(error), words(std::move(words)) {}
    Words words;
};

/// What the user hears of an error that a scene switch has told. `complete`: all that there is to download is
/// there.
Words WordsFor(const std::string& error, bool complete, bool isOwn) {
    const auto has = [&](const char* sign) { return error.find(sign) != error.npos; };
    if (has("Disk full") || has("Sharing violation")) return {FullDisk::Title, FullDisk::NoDownload};
    if (error == CheckTimeout::Message) return WordsOf("space_is_slow");
    if (!complete) return WordsOf(has("status 404") ? "space_is_missing" : "space_is_far");
    if (has("made for")) return WordsOf("space_needs_update");
    if (!isOwn) return WordsOf("space_is_damaged");
    // Only the next start loads the client's own content anew.
    const std::string own = ServiceManager::Get<IInternalAssetsManager>()->ResourceDir();
    const bool isWhole = !HotfixUpdate::IsUnfinished(*AssetsFactory::CreateAssets(own, true));
    return WordsOf(isWhole && has("No catalog has") ? "space_is_missing" : "client_is_damaged");
}

}  // namespace

/// Users see themselves from the first moment on.
static bool OwnFigureIsDressed() {
    const auto& rig = Telvo::APPFramework::InputSDK::Player::Instance()->Owner();
    const auto figure = rig.GetComponentBelow<Figure>(true);
    return !figure || figure->IsDressed();
}

void Session::StopLoading() {
    // Its updater would go on by itself.
    SceneManager::Cancel();
    m_loading.Stop();
}

engine::Task<> Session::EnterSpace() {
    NetworkManager& manager = Manager();
    manager.SetCurrentState(NetworkManager::State::LeaveSpace);
    Model<VoiceBar>().Leave();
    GlobalData& data = GlobalData::Instance();
    data.curWorldId = manager.CurrentWorld ? manager.CurrentWorld->Id : 0;
    data.curSpaceId = manager.CurrentSpace ? manager.CurrentSpace->Id : 0;

    bool goesBack = false;
    while (true) {
        Words words = WordsOf(goesBack ? "world_is_far" : "space_is_closed");
        try {
            engine::Task<> way = goesBack ? GoBack() : Arrive();
            co_await std::move(way);
            co_return;
        } catch (const std::exception& error) {
            engine::LogException("The way into a space", error);
            if (const auto* blocked = dynamic_cast<const Blocked*>(&error)) words = blocked->words;
        }
        const bool canGoBack = !goesBack && WayBack() != 0;
        const std::string leave = canGoBack ? Localization::Get("back_to_square")
                                            : Lang::Instance().FormatString("settings_exitApplication");
        engine::Task<bool> question = m_screen->AskToTryAgain(words.first, words.second, leave);
        const bool again = co_await std::move(question);
        if (again) continue;
        if (!canGoBack) co_return Telvo::APPFramework::Native::DeviceInterface::Instance()->ExitApp();
        goesBack = true;
    }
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
    // A scene that comes in a package brings its own.
    if (App::IsVR() && GlobalData::Instance().worldSpaceInfo->resourceDir.empty()) co_await ShowTargets();
    Lamp::WireUp();
    co_await MakeOwnPlayer(Telvo::APPFramework::InputSDK::Player::Instance()->Owner());
    Manager().SetCurrentState(NetworkManager::State::EnterSpace);
    GlobalData::SendCoreEvent(Event::EnterSpace, {}, true);
    Model<VoiceBar>().Join();
    Manager().SendUserActiveReq(nullptr);
    /// Seconds: longer than this nobody waits for what is only furniture.
    constexpr double Patience = 4;
    if (engine::Scenes::Get().FindFirst<SCLauncher>()) co_await m_built.Within(Patience);
    co_await engine::Within(Patience, &OwnFigureIsDressed);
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
        /// None when somebody has cancelled it.
        std::optional<std::string> error;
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
    if (!way->error) throw std::runtime_error("Somebody has cancelled it");
    if (!way->error->empty())
        throw Blocked((package.empty() ? scene : package) + ": " + *way->error,
                      WordsFor(*way->error, way->complete, package.empty()));
    Telvo::Zuzi::QEL::MetaEntrance::WayBack::End(package.empty() ? scene : "");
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
        "Assets/Arts/Prefabs/Teleport/" + GlobalData::Instance().worldSpaceInfo->resourceName +
        "Targets.prefab");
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
        if (!camera->target && !camera->Owner().IsWithin(rig)) camera->SetEnabled(false);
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

engine::Task<> Session::CatchUp() {
    // Whoever was on the way to a space hears first that it begins anew.
    constexpr double Moment = 0.5;
    co_await engine::Seconds(Moment);
    const auto& me = GlobalData::Instance().Me;
    if (!me || m_loading.Running()) co_return;
    me->SendStartMove(me->CurrentPosition, EWalkAction::None);
    // The world tells again where others are, but not that they have landed.
    for (const auto& player : NetworkSetting::Instance()->GetAllPlayer()) {
        if (player->Avatar && player->Avatar->IsJumping()) player->Avatar->StopJump();
    }
}

}  // namespace Hotfix
