#include "session/Loading.h"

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

/// The pictures and texts for the way to one of the server's spaces.
std::string PicturesFor(uint64_t space) {
    const auto table = PictureTable();
    const bool hasOwn = table && table->nameBySpace.contains(space);
    return hasOwn ? table->nameBySpace.at(space) : CarouseImage::BIGWORLD;
}

}  // namespace

std::shared_ptr<Loading> Loading::Make() {
    const auto screen = std::make_shared<Loading>();
    MetaCore::Adaptor::AdaptorMgr::Inst().Register(
        typeid(Telvo::Zuzi::QEL::Loading::Adaptor::ILoadingServiceAdaptor), screen);
    engine::MessageBus::Get().Subscribe(Message::Type::InternalCoreEvent, {screen, &Loading::OnCoreEvent},
                                        true);
    engine::MessageBus::Get().Subscribe(SpaceSign::Chosen, {screen, &Loading::Expect}, true);
    return screen;
}

// ---- The way

void Loading::Wait() {
    if (!m_arrived) Open(0);
}

void Loading::Expect(uint64_t space) {
    const auto table = PictureTable();
    const std::string kind = PicturesFor(space);
    if (table && table->imgCountDic.contains(kind))
        m_pictures = CarouseImage::Fetch(kind, table->imgCountDic.at(kind));
}

void Loading::Open(uint64_t space) {
    // A page that stands already shows the place before.
    const bool turns = m_panel && PicturesFor(m_space) != PicturesFor(space);
    m_space = space;
    ServiceManager::Get<ILoadingService>()->Open(LoadingMode::SceneSwitch, 0, 0,
                                                 std::make_shared<OpenExtra_SceneSwitch>(space));
    if (turns && m_panel)
        CheckRefreshLoadingPanel(*m_panel);
    else if (m_panel)
        Name();
}

void Loading::BeginLoad() {
    m_hasGround = false;
    Open(GlobalData::Instance().curSpaceId);
}

void Loading::Tell(Status status, float progress) {
    const auto loading = std::make_shared<Message::SceneLoading>();
    loading->targetScene = GlobalData::Instance().worldSpaceInfo->resourceName;
    loading->status = status;
    loading->progress = progress;
    GlobalData::SendCoreEvent(Event::SceneLoading, loading, true);
}

engine::Task<bool> Loading::AskToTryAgain(std::string title, std::string text, std::string leave) {
    // The panel tells of a full disk as well, now or in a moment.
    Utils::CloseNotice();
    // However far a download has come, the next try begins anew.
    if (m_panel) m_panel->ChangeMode(false, 0);
    engine::Task<bool> question = Telvo::Vask::Internal::UI::Question::Ask(
        title, text, leave, MetaCore::Lang::Instance().FormatString("retry"));
    const bool again = co_await std::move(question);
    Utils::CloseNotice();
    if (m_panel) m_panel->_loadingText->SetText(Localization::Get("loading_waits"));
    co_return again;
}

void Loading::Close() {
    m_pictures.clear();
    m_arrived = true;
    m_hasGround = true;
    ServiceManager::Get<ILoadingService>()->Close();
}

void Loading::Abandon() {
    m_arrived = false;
    ServiceManager::Get<ILoadingService>()->Close();
}

void Loading::OnCoreEvent(const std::shared_ptr<Message::CoreEvent>& event) {
    const auto queue = event->type == Event::QueueProgress ? event->data.Record<Message::Queue>() : nullptr;
    if (!queue) return;
    // After a lost line the space can still be seen, but nothing says why it stands still for so long.
    if (queue->leftUsrCount > 0 && std::exchange(m_arrived, false)) Wait();
    if (m_panel) m_panel->_loadingText->SetText(Localization::Get("queue_ahead", queue->leftUsrCount));
}

// ---- The panel

void Loading::OnOpenLoadingPanel(LoadingPanel& panel) {
    // In a headset nobody has asked yet.
    if (App::IsVR()) CheckRefreshLoadingPanel(panel);
}

void Loading::OnCloseLoadingPanel() {
    engine::MessageBus::Get().Post(MetaCore::PlayerControlMessages::ControlPlayerCollider, m_hasGround);
}

bool Loading::CheckRefreshLoadingPanel(LoadingPanel& panel) {
    m_panel = &panel;
    Name();
    const std::string kind = PicturesFor(m_space);
    const auto table = m_space != 0 ? GetConfig<CarouseImageData>() : nullptr;
    if (!table || !table->imgCountDic.contains(kind) || !table->guideTextDic.contains(kind))
        panel.carouseImageNew->OpenMainAssetLoading(CarouseImage::EXPECTED_IMG_COUNT);
    else
        panel.carouseImageNew->OpenLoading(kind, table->imgCountDic.at(kind), table->guideTextDic.at(kind));
    return true;
}

void Loading::Name() {
    const auto& space = MetaCore::NetworkManager::Instance()->CurrentSpace;
    const std::string name = m_space != 0 && space ? space->Name.value_or("") : "";
    m_panel->destination->SetText(name.empty() ? Localization::Get("to_ostrel") : name);
    // The panel's own words follow as soon as there is some progress.
    if (m_space == 0)
        m_panel->_loadingText->SetText(Localization::Get("loading_waits"));
    else
        m_panel->UpdateLoadingProcess(0.01f);
}

bool Loading::BanLerp() const { return true; }

std::shared_ptr<Loading::ZData> Loading::FindConfig(std::type_index type) {
    return type == typeid(CarouseImageData) ? PictureTable() : nullptr;
}

}  // namespace Hotfix
