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

std::string ConnectionNotices::RefusalText(const std::string& failure) {
    engine::JsonData facts;
    try {
        facts = engine::JsonData::Parse(failure);
    } catch (const engine::JsonError&) {
        // `failure` isn't JSON, so it's already a text for the user.
        return failure;
    }
    const int32_t code = facts.GetValue("detailErrorCode", 0);
    if (code == 0) return "";
    return Lang::Instance().FormatErrorString(MetaCore::ToString(MetaCore::NetworkErrorCode{code}),
                                              "Login_CommonError");
}

void ConnectionNotices::OnCreated() {
    engine::MessageBus::Get().Subscribe(MetaCore::Message::Type::InternalCoreEvent,
                                        {this, &ConnectionNotices::OnCoreEvent}, true);
}

void ConnectionNotices::OnCoreEvent(const std::shared_ptr<CoreEvent>& event) {
    // Show the notice only if the user is signed in. After a sign-out, the connection doesn't matter to them.
    if (event->type == Event::Reconnecting)
        return SetConnectionLost(MetaCore::GlobalData::Instance().IsLogin());
    if (event->type == Event::ReconnectSussess) return SetConnectionLost(false);
    if (event->type == Event::Logout || event->type == Event::QueueProgress)
        HideLostNotice();
    else if (event->type == Event::LoginSuccessed)
        SetConnectionLost(false);
    else
        return;
    m_question.Close();
}

void ConnectionNotices::SetConnectionLost(bool lost) {
    if (lost == m_lost) return;
    if (lost) return ShowLostNotice();
    HideLostNotice();
    UI::Utils::ShowTips("line_back");
}

void ConnectionNotices::ShowLostNotice() {
    m_lost = true;
    const auto keep = [this](engine::SceneObject& notice) {
        if (!m_lost || m_notice) return notice.Destroy();
        notice.Find("Text")->GetComponent<engine::ui::TextGraphic>()->SetText(
            MetaCore::Localization::Get("line_lost"));
        m_notice = &notice;
    };
    UI::TipsManager::Instance().ShowCustomTips("UI/LineLost.prefab", false, {this, keep});
}

void ConnectionNotices::HideLostNotice() {
    m_lost = false;
    if (m_notice) m_notice->Destroy();
}

// ---- Dialogs

void ConnectionNotices::OfferToSignInAgain(Action comeBack) {
    HideLostNotice();
    m_question.Ask(Lang::Instance().FormatString("warm_prompt"),
                   Lang::Instance().FormatString("replacelogout_exception"), "",
                   MetaCore::Localization::Get("come_back"),
                   [comeBack = std::move(comeBack)](bool) { comeBack(); });
}

void ConnectionNotices::OfferToTryAgain(const std::string& refusal, Action tryAgain) {
    m_question.Ask(Lang::Instance().FormatString("error_prompt"), refusal, "",
                   Lang::Instance().FormatString("retry"),
                   [tryAgain = std::move(tryAgain)](bool) { tryAgain(); });
}

}  // namespace Hotfix
