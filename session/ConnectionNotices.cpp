#include "session/ConnectionNotices.h"

#include "client/core/CoreEvent.h"
#include "client/core/GlobalData.h"
#include "client/core/Lang.h"
#include "client/core/NetworkEvent.h"
#include "client/ui/Utils.h"
#include "client/ui/tips/TipsManager.h"
#include "engine/ui/widgets/Label.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using MetaCore::Lang;
using Event = MetaCore::Message::CoreEventType;

namespace {

/// For Question::Ask(): the dialog only has the button that confirms.
constexpr const char* NoCancelButton = "";

}  // namespace

std::string ConnectionNotices::RefusalText(const std::string& failure) {
    engine::JsonData json;
    try {
        json = engine::JsonData::Parse(failure);
    } catch (const engine::JsonError&) {
        // `failure` isn't JSON, so it's already a text for the user.
        return failure;
    }
    const int32_t code = json.GetValue("detailErrorCode", 0);
    // Without an error code, it isn't the server that has refused the login: it couldn't be reached.
    if (code == 0) return "";
    return Lang::Instance().FormatErrorString(MetaCore::ToString(MetaCore::NetworkErrorCode{code}),
                                              "Login_CommonError");
}

void ConnectionNotices::OnCreated() {
    engine::MessageBus::Get().Subscribe(MetaCore::Message::Type::InternalCoreEvent,
                                        {this, &ConnectionNotices::OnCoreEvent}, engine::Immediately);
}

void ConnectionNotices::OnCoreEvent(const std::shared_ptr<CoreEvent>& event) {
    if (event->type == Event::Reconnecting) {
        // Show the notice only if the user is signed in. After a sign-out, the connection doesn't matter to
        // them.
        SetConnectionLost(MetaCore::GlobalData::Instance().IsLogin());
    } else if (event->type == Event::ReconnectSussess) {
        SetConnectionLost(false);
    } else if (event->type == Event::LoginSuccessed) {
        SetConnectionLost(false);
        m_loginQuestion.Close();
    } else if (event->type == Event::Logout || event->type == Event::QueueProgress) {
        // Hide the notice without the toast that the connection is back.
        HideLostNotice();
        m_loginQuestion.Close();
    }
}

/// Shows the notice that the connection is lost, or replaces it by a toast that the connection is back.
void ConnectionNotices::SetConnectionLost(bool lost) {
    if (lost == m_isConnectionLost) return;
    if (lost) {
        ShowLostNotice();
    } else {
        HideLostNotice();
        UI::Utils::ShowTips("line_back");
    }
}

/// Loads and shows the notice that the connection is lost.
void ConnectionNotices::ShowLostNotice() {
    m_isConnectionLost = true;
    const auto onLoaded = [this](engine::SceneObject& notice) {
        // While the notice was loading, the connection may have come back. If it was then lost again, there
        // may already be another notice.
        const bool isNeeded = m_isConnectionLost && !m_notice;
        if (!isNeeded) {
            notice.Destroy();
            return;
        }
        notice.Find("Text")->GetComponent<engine::ui::TextGraphic>()->SetText(
            MetaCore::Localization::Get("line_lost"));
        m_notice = &notice;
    };
    UI::TipsManager::Instance().ShowCustomTips("UI/LineLost.prefab", /*isAutoDestroy=*/false,
                                               {this, onLoaded});
}

void ConnectionNotices::HideLostNotice() {
    m_isConnectionLost = false;
    if (m_notice) m_notice->Destroy();
}

// ---- Dialogs

void ConnectionNotices::OfferToSignInAgain(Action comeBack) {
    // The dialog takes the place of the notice about the lost connection.
    HideLostNotice();
    const auto onAnswer = [comeBack = std::move(comeBack)](bool) { comeBack(); };
    m_loginQuestion.Ask(Lang::Instance().FormatString("warm_prompt"),
                        Lang::Instance().FormatString("replacelogout_exception"), NoCancelButton,
                        MetaCore::Localization::Get("come_back"), onAnswer);
}

void ConnectionNotices::OfferToTryAgain(const std::string& refusal, Action tryAgain) {
    const auto onAnswer = [tryAgain = std::move(tryAgain)](bool) { tryAgain(); };
    m_loginQuestion.Ask(Lang::Instance().FormatString("error_prompt"), refusal, NoCancelButton,
                        Lang::Instance().FormatString("retry"), onAnswer);
}

}  // namespace Hotfix
