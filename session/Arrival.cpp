#include "client/core/GlobalData.h"
#include "client/core/Lang.h"
#include "client/core/Localization.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/entrance/ScenePreload.h"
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

// The part of Session that brings the local player into a space, after the server has let them in.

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

struct DialogTexts {
    std::string title, text;
};

/// Returns the title and text of the dialog with this name, from the language table.
DialogTexts TextsForKey(const std::string& name) {
    return {Localization::Get(name), Localization::Get(name + "_text")};
}

/// Thrown when a space can't be opened. what() is for the log, `texts` for the user.
struct EntryError : std::runtime_error {
    EntryError(const std::string& error, DialogTexts texts)
        : std::runtime_error(error), texts(std::move(texts)) {}
    DialogTexts texts;
};

/// Returns the dialog that tells the user why a scene switch has failed. `isDownloaded`: whether the space
/// was downloaded completely. `isClientContent`: whether the scene is part of the client's own content.
DialogTexts TextsForError(const std::string& error, bool isDownloaded, bool isClientContent) {
    // A scene switch reports errors only as texts, so recognise them by a part of the text.
    const auto contains = [&](const char* part) { return error.find(part) != error.npos; };
    if (contains("Disk full") || contains("Sharing violation"))
        return {FullDisk::Title, FullDisk::NoDownload};
    if (error == CheckTimeout::Message) return TextsForKey("space_is_slow");
    if (!isDownloaded) return TextsForKey(contains("status 404") ? "space_is_missing" : "space_is_far");
    // The space's module was made for another version of the client.
    if (contains("made for")) return TextsForKey("space_needs_update");
    if (!isClientContent) return TextsForKey("space_is_damaged");

    // If the client's own content is damaged, ask the user to restart the client: the content is only
    // repaired at the start.
    const std::string folder = ServiceManager::Get<IInternalAssetsManager>()->ResourceDir();
    const auto content = AssetsFactory::CreateAssets(folder, /*isInternal=*/true);
    const bool isContentComplete = !HotfixUpdate::IsUnfinished(*content);
    const bool isSceneMissing = isContentComplete && contains("No catalog has");
    return TextsForKey(isSceneMissing ? "space_is_missing" : "client_is_damaged");
}

}  // namespace

/// Returns whether the local player is dressed, or has no figure. The loading screen waits for this, so that
/// users see themselves from the first moment on.
static bool IsOwnFigureDressed() {
    const auto& rig = Telvo::APPFramework::InputSDK::Player::Instance()->Owner();
    const auto figure = rig.GetComponentBelow<Figure>(/*withInactive=*/true);
    return !figure || figure->IsDressed();
}

/// Cancels EnterSpace() at any point, so that the space doesn't appear later.
void Session::StopLoading() {
    // Cancel the scene switch, too: stopping the task alone wouldn't stop the download.
    SceneManager::Cancel();
    m_loading.Stop();
}

/// Loads the space into which the server has let the local player, and places the player there. If that
/// fails, the user can try again or go back to the previous space. If going back fails too, they can try
/// again or quit.
engine::Task<> Session::EnterSpace() {
    NetworkManager& manager = Manager();
    // In this state, the client creates no players. Those of the new space appear when it has loaded.
    manager.SetCurrentState(NetworkManager::State::LeaveSpace);
    UserPart<VoiceBar>().LeaveVoiceRoom();
    GlobalData& data = GlobalData::Instance();
    data.curWorldId = manager.CurrentWorld ? manager.CurrentWorld->Id : 0;
    data.curSpaceId = manager.CurrentSpace ? manager.CurrentSpace->Id : 0;

    // Whether the user has given up this space, and wants to go back to the previous one.
    bool goesBack = false;
    while (true) {
        // What to tell the user if the error has no texts of its own.
        DialogTexts dialog = TextsForKey(goesBack ? "world_is_far" : "space_is_closed");
        try {
            if (goesBack)
                co_await EnterPreviousSpace();
            else
                co_await LoadSpace();
            co_return;
        } catch (const std::exception& error) {
            engine::LogException("Can't enter the space", error);
            if (const auto* entryError = dynamic_cast<const EntryError*>(&error)) dialog = entryError->texts;
        }

        // Let the user choose between another try and a way out: back to the previous space or, if there is
        // none or it has failed too, out of the application.
        const bool canGoBack = !goesBack && PreviousSpace() != 0;
        const std::string leaveButton = canGoBack ? Localization::Get("back_to_square")
                                                  : Lang::Instance().FormatString("settings_exitApplication");
        engine::Task<bool> question = m_screen->AskToTryAgain(dialog.title, dialog.text, leaveButton);
        const bool triesAgain = co_await std::move(question);
        if (triesAgain) continue;
        if (!canGoBack) {
            Telvo::APPFramework::Native::DeviceInterface::Instance()->ExitApp();
            co_return;
        }
        goesBack = true;
    }
}

/// Returns the id of the space that the user can go back to: the one where the player was last, or else the
/// one where users arrive after the sign-in. Returns 0 if there is none.
uint64_t Session::PreviousSpace() const {
    const uint64_t destination = GlobalData::Instance().curSpaceId;
    // Skip the destination. After a lost connection, the player was last in that same space.
    for (const uint64_t space : {m_playerSpace, m_firstSpace}) {
        if (space != 0 && space != destination) return space;
    }
    return 0;
}

/// Asks the server to let the player into the previous space, which is then loaded by another EnterSpace().
engine::Task<> Session::EnterPreviousSpace() {
    // If the server lets the player in, it sends an event. Its handler, OnLetIntoSpace(), stops the task that
    // is waiting here, and starts a new EnterSpace().
    const auto enterSpace = [this](auto answer) {
        Manager().EnterScene(m_world, PreviousSpace(), /*zoneId=*/0, answer);
    };
    co_await SendRequest("EnterScene", enterSpace);
}

/// Opens the space's scene behind the loading screen, places the player there, and then closes the loading
/// screen.
engine::Task<> Session::LoadSpace() {
    m_screen->ShowLoading();
    // Forget that the objects of the last space have loaded.
    m_onObjectsLoaded = {};
    co_await OpenScene();

    // Add what the scene doesn't contain.
    co_await LoadNpcTemplates();
    // Load teleport targets only for the client's own scenes: scenes from packages contain their own.
    if (App::IsVR() && GlobalData::Instance().worldSpaceInfo->resourceDir.empty())
        co_await LoadTeleportTargets();
    Lamp::AddToStreetLamps();
    co_await MakeOwnPlayer(Telvo::APPFramework::InputSDK::Player::Instance()->Owner());

    // From now on, other players appear, and the user can talk to them.
    Manager().SetCurrentState(NetworkManager::State::EnterSpace);
    GlobalData::SendCoreEvent(Event::EnterSpace, {}, /*global=*/true);
    UserPart<VoiceBar>().JoinVoiceRoom();
    // Ask the server to report the players and NPCs nearby. No callback is needed: they arrive as events.
    Manager().SendUserActiveReq(nullptr);

    // Wait for the objects that the server describes for this space, which SCLauncher creates, and for the
    // local player's clothes. Open the space without them if that takes too long.
    constexpr double TimeoutSeconds = 4;
    if (engine::Scenes::Get().FindFirst<SCLauncher>()) co_await m_onObjectsLoaded.WithTimeout(TimeoutSeconds);
    co_await engine::UntilOrTimeout(TimeoutSeconds, &IsOwnFigureDressed);
    // In a theatre, wait longer for the spectators. They appear over many frames, which are slow without a
    // graphics card.
    constexpr double AudienceTimeoutSeconds = 10;
    co_await engine::UntilOrTimeout(AudienceTimeoutSeconds, &IsAudienceComplete);

    m_screen->Close();
}

/// Downloads the space's package if necessary, and opens the space's scene. Throws if that fails.
engine::Task<> Session::OpenScene() {
    const std::string scene = GlobalData::Instance().worldSpaceInfo->resourceName;
    // The folder of the space's package; empty for scenes of the client's own content.
    const std::string package = GlobalData::Instance().worldSpaceInfo->resourceDir;
    const bool isClientContent = package.empty();
    std::shared_ptr<IAssetsManager> source = ServiceManager::Get<IAssetsManager>();
    if (isClientContent) source = ServiceManager::Get<IInternalAssetsManager>();

    struct Result {
        bool isDownloaded = true;
        /// Error message of the scene switch; empty after a success, and std::nullopt if the switch has been
        /// cancelled.
        std::optional<std::string> error;
    };
    const auto result = std::make_shared<Result>();

    // Callbacks of the scene switch, in the order in which it calls them.
    const auto screen = m_screen;
    const auto onBeforeDownload = [screen] { screen->PostProgress(Status::BeginDownload, 0); };
    const auto onDownloading = [screen](float progress) {
        screen->PostProgress(Status::DownloadProgressing, progress);
    };
    const auto onDownloaded = [result, screen](const std::string& error) {
        result->isDownloaded = error.empty();
        if (error.empty()) screen->PostProgress(Status::EndDownload, 1);
    };
    const auto onBeforeLoad = [screen] { screen->PostProgress(Status::BeginLoad, 0); };
    const auto onLoading = [volumes = engine::Ref(&*GetComponent<Volumes>())](float progress) {
        // The new scene is about to open. Mute it while it's behind the loading screen.
        if (progress == 1) volumes->Silence();
    };
    const auto onLoaded = [result, screen](const std::string& error) {
        result->error = error;
        if (error.empty()) screen->PostProgress(Status::EndLoad, 1);
    };

    // Pass `package` even if it's empty, for a scene of the client's own content. The scene switch then
    // forgets the last package, and looks for updates when the user goes back there.
    engine::Task<> change = SceneManager::SwitchSceneByName(
        source, AssetsFactory::CreateAssets(package, /*isInternal=*/false), scene, /*options=*/"",
        onBeforeDownload, onDownloading, onDownloaded, onBeforeLoad, onLoading, onLoaded);
    co_await std::move(change);

    if (!result->error) throw std::runtime_error("The scene switch was cancelled");
    if (!result->error->empty())
        throw EntryError((isClientContent ? scene : package) + ": " + *result->error,
                         TextsForError(*result->error, result->isDownloaded, isClientContent));
    // Let the next start of the client preload this scene, unless it's from a package: that may be gone by
    // then.
    Telvo::Zuzi::QEL::MetaEntrance::ScenePreload::End(isClientContent ? scene : "");
}

/// Loads and registers the templates of the assistant's character: in day clothes (skin 0) and in evening
/// clothes (skin 1). Each space needs this again, because the registry is destroyed with the scene.
engine::Task<> Session::LoadNpcTemplates() {
    static constexpr struct {
        PoolKey key;
        const char* prefab;
    } Npcs[] = {{{.staticID = 1, .skinID = 0}, "mobile/Npc/Guide.prefab"},
                {{.staticID = 1, .skinID = 1}, "mobile/Npc/GuideEvening.prefab"}};
    for (const auto& [key, prefab] : Npcs) {
        const auto load =
            ServiceManager::Get<IInternalAssetsManager>()->LoadAssetAsync<engine::Template>(prefab);
        co_await load;
        if (load->Result()) NetworkSettingGlobal::Instance()->ObjectPrefabsDict[key] = load->Result();
    }
}

/// Creates the targets to which users with a headset can teleport. They are loaded after the scene, and
/// destroyed with it.
engine::Task<> Session::LoadTeleportTargets() {
    const auto load = ServiceManager::Get<IInternalAssetsManager>()->LoadAssetAsync<engine::Template>(
        "Assets/Arts/Prefabs/Teleport/" + GlobalData::Instance().worldSpaceInfo->resourceName +
        "Targets.prefab");
    co_await load;
    if (load->Result()) engine::Instantiate(load->Result()->Root());
}

/// Places the local player in the space. Also creates the player, unless a matching one exists. `rig` is the
/// object that carries the user's cameras, hands and avatar.
engine::Task<> Session::MakeOwnPlayer(engine::SceneObject& rig) {
    const uint64_t space = GlobalData::Instance().curSpaceId;
    const bool isBackAfterDisconnect = m_wasDisconnected && m_playerSpace == space;
    m_playerSpace = space;
    m_wasDisconnected = false;
    // Place the player where the server wants them. But if they come back to the same space after a lost
    // connection, leave them where they are: the client sends their position to the server.
    if (!isBackAfterDisconnect) {
        rig.Transform().SetPosition(Manager().InitPosition);
        rig.Transform().SetRotation(Manager().InitRotation.value_or(engine::Quaternion()));
    }

    // Disable the scene's own cameras, except those that draw into a texture. They are only for viewing the
    // scene without a player. The user looks through the local player's camera, which belongs to `rig`.
    for (engine::Camera* camera : engine::Scenes::Get().FindAll<engine::Camera>()) {
        const bool drawsTexture = static_cast<bool>(camera->target);
        if (!drawsTexture && !camera->Owner().IsWithin(rig)) camera->SetEnabled(false);
    }
    GetComponent<Controls>()->Show();

    // Keep the existing player, unless the user has logged in again. InitRole(), the server's data about the
    // player, is then a new object, and the existing player wouldn't get its changes.
    const auto& me = GlobalData::Instance().Me;
    const bool isPlayerCurrent = me && me->playerInfo == NetworkManager::InitRole();
    if (isPlayerCurrent) co_return;

    const engine::AwaitableCallback<> onCreated;
    Manager().CreatePlayer(&rig, onCreated);
    // If the avatar takes longer than this, the player enters the space without it.
    constexpr double TimeoutSeconds = 15;
    co_await onCreated.WithTimeout(TimeoutSeconds);
}

/// Updates positions after a short loss of the connection: sends the local player's position, and ends jumps
/// of other players.
engine::Task<> Session::SyncMoves() {
    // Wait a moment after the reconnect. If the connection was lost while the player was entering a space,
    // the server lets them in again. EnterSpace() then updates everything, and this task has nothing to do.
    co_await engine::Seconds(0.5);
    const auto& me = GlobalData::Instance().Me;
    if (!me || m_loading.Running()) co_return;

    // This move only tells the server where the player is.
    me->SendStartMove(me->CurrentPosition, EWalkAction::None);
    // End the other players' jumps: the server sends their positions again, but not that they have landed.
    for (const auto& player : NetworkSetting::Instance()->GetAllPlayer()) {
        if (player->Avatar && player->Avatar->IsJumping()) player->Avatar->StopJump();
    }
}

}  // namespace Hotfix
