#include "session/LoadingScreen.h"

#include "client/config/IConfigManager.h"
#include "client/config/application/ScreenTables.h"
#include "client/core/GlobalData.h"
#include "client/core/Lang.h"
#include "client/core/Localization.h"
#include "client/core/session/NetworkManager.h"
#include "client/entrance/loading/ILoadingService.h"
#include "client/entrance/loading/LoadingPanel.h"
#include "client/entrance/loading/Utils.h"
#include "client/entrance/windows/Question.h"
#include "client/framework/App.h"
#include "client/framework/ServiceManager.h"
#include "client/player/PlayerControlMessages.h"
#include "engine/base/Settings.h"
#include "session/boards/SpaceSign.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using Config::Define::Loading::CarouseImageData;
using MetaCore::GlobalData;
using MetaCore::Localization;
using Telvo::APPFramework::ServiceManager;
using Telvo::APPFramework::Utility::App;
using Telvo::Zuzi::QEL::Loading::CarouseImage;
using Telvo::Zuzi::QEL::Loading::ILoadingService;
using Telvo::Zuzi::QEL::Loading::LoadingMode;
using Telvo::Zuzi::QEL::Loading::OpenExtra_SceneSwitch;
using Telvo::Zuzi::QEL::Loading::Utils;
using Event = Message::CoreEventType;
using Status = Message::SceneLoadingStatus;

namespace {

std::shared_ptr<CarouseImageData> PictureTable() {
    const auto& tables = GlobalData::Instance().MainConfig;
    return tables ? tables->GetConfig<CarouseImageData>() : nullptr;
}

/// Returns the key of the pictures and texts for this space in the picture table.
std::string PictureKey(uint64_t space) {
    const auto table = PictureTable();
    const bool hasOwnPictures = table && table->nameBySpace.contains(space);
    return hasOwnPictures ? table->nameBySpace.at(space) : CarouseImage::BIGWORLD;
}

}  // namespace

std::shared_ptr<LoadingScreen> LoadingScreen::Make() {
    const auto screen = std::make_shared<LoadingScreen>();
    MetaCore::Adaptor::AdaptorMgr::Inst().Register(
        typeid(Telvo::Zuzi::QEL::Loading::Adaptor::ILoadingServiceAdaptor), screen);
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Message::Type::InternalCoreEvent, {screen, &LoadingScreen::OnCoreEvent},
                  engine::Immediately);
    bus.Subscribe(SpaceSign::Chosen, {screen, &LoadingScreen::PreloadPictures}, engine::Immediately);
    return screen;
}

// ---- Opening, progress and closing

void LoadingScreen::ShowWaiting() {
    constexpr uint64_t Unknown = 0;
    if (!m_hasSpaceBehind) Open(Unknown);
}

/// Loads the pictures that the loading screen shows on the way to `space`, so that they appear together with
/// the screen. Called when the user has chosen this space.
void LoadingScreen::PreloadPictures(uint64_t space) {
    const auto table = PictureTable();
    const std::string key = PictureKey(space);
    if (table && table->imgCountDic.contains(key))
        m_pictures = CarouseImage::Fetch(key, table->imgCountDic.at(key));
}

/// Opens the loading screen, or updates it if it's already open. `space`: id of the destination; 0 if it
/// isn't known yet.
void LoadingScreen::Open(uint64_t space) {
    // Whether the loading screen is already open and has to change its pictures for the new destination.
    const bool needsNewPictures = m_panel && PictureKey(m_destination) != PictureKey(space);
    m_destination = space;
    ServiceManager::Get<ILoadingService>()->Open(LoadingMode::SceneSwitch, /*cur=*/0, /*total=*/0,
                                                 std::make_shared<OpenExtra_SceneSwitch>(space));

    if (!m_panel) return;

    // The service doesn't show the new destination if the screen was already open, so do it here.
    if (needsNewPictures)
        CheckRefreshLoadingPanel(*m_panel);  // the name of the destination and its pictures
    else
        ShowDestinationName();
}

void LoadingScreen::ShowLoading() {
    // If the screen closes while the space loads, this keeps the player from falling.
    m_hasGround = false;
    Open(GlobalData::Instance().curSpaceId);
}

/// Reports the progress of the scene switch, from 0 to 1, to the client's loading screen.
void LoadingScreen::PostProgress(Status status, float progress) {
    const auto loading = std::make_shared<Message::SceneLoading>();
    loading->targetScene = GlobalData::Instance().worldSpaceInfo->resourceName;
    loading->status = status;
    loading->progress = progress;
    GlobalData::SendCoreEvent(Event::SceneLoading, loading, /*global=*/true);
}

engine::Task<bool> LoadingScreen::AskToTryAgain(std::string title, std::string text, std::string leave) {
    // Close the panel's own notice about a full disk, because this dialog replaces it. The notice may also
    // appear a moment later, so it's closed again after the dialog.
    Utils::CloseNotice();
    // Reset the progress bar: the next try starts from 0, however far this one has come.
    constexpr bool LoadingLook = false;  // and not the one for downloads
    if (m_panel) m_panel->ChangeMode(LoadingLook, /*progress=*/0);

    engine::Task<bool> question = Telvo::Vask::Internal::UI::Question::Ask(
        title, text, leave, MetaCore::Lang::Instance().FormatString("retry"));
    const bool triesAgain = co_await std::move(question);

    Utils::CloseNotice();
    if (m_panel) m_panel->_loadingText->SetText(Localization::Get("loading_waits"));
    co_return triesAgain;
}

/// Closes the loading screen, because the player has arrived in the space.
void LoadingScreen::Close() {
    // This releases the pictures.
    m_pictures.clear();
    m_hasSpaceBehind = true;
    // The space has its ground now, so the player may fall again.
    m_hasGround = true;
    ServiceManager::Get<ILoadingService>()->Close();
}

void LoadingScreen::CloseOnSignOut() {
    m_hasSpaceBehind = false;
    ServiceManager::Get<ILoadingService>()->Close();
}

void LoadingScreen::OnCoreEvent(const std::shared_ptr<Message::CoreEvent>& event) {
    if (event->type != Event::QueueProgress) return;
    const auto queue = event->data.GetShared<Message::Queue>();
    if (!queue) return;

    // After a lost connection, the user still sees the last space. If there is a queue, open the loading
    // screen: it shows the user why they have to wait.
    const bool hasToWait = queue->leftUsrCount > 0;
    if (hasToWait && m_hasSpaceBehind) {
        // ShowWaiting() only opens the screen if this is false.
        m_hasSpaceBehind = false;
        ShowWaiting();
    }
    if (m_panel) m_panel->_loadingText->SetText(Localization::Get("queue_ahead", queue->leftUsrCount));
}

// ---- The panel

void LoadingScreen::OnOpenLoadingPanel(LoadingPanel& panel) {
    // In a headset, the loading screen doesn't call CheckRefreshLoadingPanel() by itself.
    if (App::IsVR()) CheckRefreshLoadingPanel(panel);
}

/// Called after the loading screen has closed. Lets the player jump and fall again, unless the space may have
/// no ground yet.
void LoadingScreen::OnCloseLoadingPanel() {
    engine::MessageBus::Get().Post(MetaCore::PlayerControlMessages::ControlPlayerCollider, m_hasGround);
}

/// Called when the loading screen opens or starts again. Shows the name and the pictures of the destination.
bool LoadingScreen::CheckRefreshLoadingPanel(LoadingPanel& panel) {
    m_panel = &panel;
    ShowDestinationName();

    // Without pictures and texts for the destination, show those that are shipped with the client.
    const std::string key = PictureKey(m_destination);
    const auto table = m_destination != 0 ? GetConfig<CarouseImageData>() : nullptr;
    const bool hasPictures = table && table->imgCountDic.contains(key) && table->guideTextDic.contains(key);
    if (hasPictures)
        panel.carouseImageNew->OpenLoading(key, table->imgCountDic.at(key), table->guideTextDic.at(key));
    else
        panel.carouseImageNew->OpenMainAssetLoading(CarouseImage::EXPECTED_IMG_COUNT);

    constexpr bool ShowsDestinationItself = true;
    return ShowsDestinationItself;
}

/// Shows the name of the destination, and what the user is waiting for.
void LoadingScreen::ShowDestinationName() {
    const auto& space = MetaCore::NetworkManager::Instance()->CurrentSpace;
    const bool isKnown = m_destination != 0;
    const std::string name = isKnown && space ? space->Name.value_or("") : "";
    m_panel->destination->SetText(name.empty() ? Localization::Get("to_ostrel") : name);

    // For a known destination, let the panel show its own text about the progress. It does that as soon as
    // there is any progress, so report a little.
    if (isKnown)
        m_panel->UpdateLoadingProcess(0.01f);
    else
        m_panel->_loadingText->SetText(Localization::Get("loading_waits"));
}

/// Turns off the animations of the loading screen: it then closes without delay.
bool LoadingScreen::BanLerp() const { return true; }

/// Returns the configuration table for which the loading screen asks, or null.
std::shared_ptr<LoadingScreen::ZData> LoadingScreen::FindConfig(std::type_index type) {
    return type == typeid(CarouseImageData) ? PictureTable() : nullptr;
}

}  // namespace Hotfix
