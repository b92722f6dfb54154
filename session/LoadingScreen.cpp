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
    const bool hasOwn = table && table->nameBySpace.contains(space);
    return hasOwn ? table->nameBySpace.at(space) : CarouseImage::BIGWORLD;
}

}  // namespace

std::shared_ptr<LoadingScreen> LoadingScreen::Make() {
    const auto screen = std::make_shared<LoadingScreen>();
    MetaCore::Adaptor::AdaptorMgr::Inst().Register(
        typeid(Telvo::Zuzi::QEL::Loading::Adaptor::ILoadingServiceAdaptor), screen);
    engine::MessageBus::Get().Subscribe(Message::Type::InternalCoreEvent,
                                        {screen, &LoadingScreen::OnCoreEvent}, true);
    engine::MessageBus::Get().Subscribe(SpaceSign::Chosen, {screen, &LoadingScreen::PreloadPictures}, true);
    return screen;
}

// ---- Opening, progress and closing

void LoadingScreen::ShowWaiting() {
    if (!m_arrived) Open(0);
}

void LoadingScreen::PreloadPictures(uint64_t space) {
    const auto table = PictureTable();
    const std::string kind = PictureKey(space);
    if (table && table->imgCountDic.contains(kind))
        m_pictures = CarouseImage::Fetch(kind, table->imgCountDic.at(kind));
}

void LoadingScreen::Open(uint64_t space) {
    // Whether the loading screen is already open and has to change its pictures for the new destination.
    const bool turns = m_panel && PictureKey(m_space) != PictureKey(space);
    m_space = space;
    ServiceManager::Get<ILoadingService>()->Open(LoadingMode::SceneSwitch, 0, 0,
                                                 std::make_shared<OpenExtra_SceneSwitch>(space));
    if (turns && m_panel)
        CheckRefreshLoadingPanel(*m_panel);
    else if (m_panel)
        ShowDestination();
}

void LoadingScreen::ShowLoading() {
    m_hasGround = false;
    Open(GlobalData::Instance().curSpaceId);
}

void LoadingScreen::PostProgress(Status status, float progress) {
    const auto loading = std::make_shared<Message::SceneLoading>();
    loading->targetScene = GlobalData::Instance().worldSpaceInfo->resourceName;
    loading->status = status;
    loading->progress = progress;
    GlobalData::SendCoreEvent(Event::SceneLoading, loading, true);
}

engine::Task<bool> LoadingScreen::AskToTryAgain(std::string title, std::string text, std::string leave) {
    // Close the panel's own notice about a full disk, because this dialog replaces it. The notice may also
    // appear a moment later, so it's closed again after the dialog.
    Utils::CloseNotice();
    // Reset the progress bar: the next try starts from 0, however far this one has come.
    if (m_panel) m_panel->ChangeMode(false, 0);
    engine::Task<bool> question = Telvo::Vask::Internal::UI::Question::Ask(
        title, text, leave, MetaCore::Lang::Instance().FormatString("retry"));
    const bool again = co_await std::move(question);
    Utils::CloseNotice();
    if (m_panel) m_panel->_loadingText->SetText(Localization::Get("loading_waits"));
    co_return again;
}

void LoadingScreen::Close() {
    m_pictures.clear();
    m_arrived = true;
    m_hasGround = true;
    ServiceManager::Get<ILoadingService>()->Close();
}

void LoadingScreen::CloseOnSignOut() {
    m_arrived = false;
    ServiceManager::Get<ILoadingService>()->Close();
}

void LoadingScreen::OnCoreEvent(const std::shared_ptr<Message::CoreEvent>& event) {
    const auto queue =
        event->type == Event::QueueProgress ? event->data.GetShared<Message::Queue>() : nullptr;
    if (!queue) return;
    // After a lost connection, the user still sees the last space. If there is a queue, open the loading
    // screen: it shows the user why they have to wait.
    if (queue->leftUsrCount > 0 && std::exchange(m_arrived, false)) ShowWaiting();
    if (m_panel) m_panel->_loadingText->SetText(Localization::Get("queue_ahead", queue->leftUsrCount));
}

// ---- The panel

void LoadingScreen::OnOpenLoadingPanel(LoadingPanel& panel) {
    // In a headset, the loading screen doesn't call CheckRefreshLoadingPanel() by itself.
    if (App::IsVR()) CheckRefreshLoadingPanel(panel);
}

void LoadingScreen::OnCloseLoadingPanel() {
    engine::MessageBus::Get().Post(MetaCore::PlayerControlMessages::ControlPlayerCollider, m_hasGround);
}

bool LoadingScreen::CheckRefreshLoadingPanel(LoadingPanel& panel) {
    m_panel = &panel;
    ShowDestination();
    const std::string kind = PictureKey(m_space);
    const auto table = m_space != 0 ? GetConfig<CarouseImageData>() : nullptr;
    if (!table || !table->imgCountDic.contains(kind) || !table->guideTextDic.contains(kind))
        panel.carouseImageNew->OpenMainAssetLoading(CarouseImage::EXPECTED_IMG_COUNT);
    else
        panel.carouseImageNew->OpenLoading(kind, table->imgCountDic.at(kind), table->guideTextDic.at(kind));
    return true;
}

void LoadingScreen::ShowDestination() {
    const auto& space = MetaCore::NetworkManager::Instance()->CurrentSpace;
    const std::string name = m_space != 0 && space ? space->Name.value_or("") : "";
    m_panel->destination->SetText(name.empty() ? Localization::Get("to_ostrel") : name);
    // For a known destination, let the panel show its own text about the progress. It does that as soon as
    // there is any progress, so report a little.
    if (m_space == 0)
        m_panel->_loadingText->SetText(Localization::Get("loading_waits"));
    else
        m_panel->UpdateLoadingProcess(0.01f);
}

bool LoadingScreen::BanLerp() const { return true; }

std::shared_ptr<LoadingScreen::ZData> LoadingScreen::FindConfig(std::type_index type) {
    return type == typeid(CarouseImageData) ? PictureTable() : nullptr;
}

}  // namespace Hotfix
