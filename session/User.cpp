#include "session/User.h"

#include "client/core/CoreEvent.h"
#include "client/core/GlobalData.h"
#include "client/core/MessageNames.h"
#include "client/ui/UIManager.h"
#include "client/ui/tips/Tips.h"
#include "session/Guide.h"
#include "session/Menu.h"
#include "session/assistant/Assistant.h"
#include "session/guests/Theatre.h"
#include "session/social/Contacts.h"
#include "session/social/Talks.h"
#include "session/talk/Calls.h"
#include "session/talk/VoiceBar.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using UI::UIManager;

void User::OnCreated() {
    const auto onCoreEvent = [this](const std::shared_ptr<MetaCore::Message::CoreEvent>& event) {
        using Event = MetaCore::Message::CoreEventType;
        if (event->type == Event::LoginSuccessed) CreateParts();
        if (event->type == Event::Logout) DestroyParts();
    };
    engine::MessageBus::Get().Subscribe(MetaCore::Message::Type::InternalCoreEvent, {this, onCoreEvent},
                                        engine::Immediately);
}

/// Creates all components that belong to the signed-in user, unless they still exist.
void User::CreateParts() {
    const std::string account = MetaCore::GlobalData::Instance().vr_account_id.value_or("");
    // After a lost connection, the same user usually comes back, and keeps all parts.
    const bool isSameUser = m_parts && account == m_account;
    if (isSameUser) return;
    if (m_parts) DestroyParts();
    m_account = account;

    m_parts = engine::SceneObject::Create("User");
    m_parts->SurviveSceneLoads();
    m_parts->AddComponent<Guide>();
    m_parts->AddComponent<Menu>();
    m_parts->AddComponent<Contacts>();
    m_parts->AddComponent<Talks>();
    m_parts->AddComponent<VoiceBar>();
    m_parts->AddComponent<Calls>();
    m_parts->AddComponent<Assistant>();
    m_parts->AddComponent<Theatre>();
}

/// Closes all views, and destroys the components that belong to the signed-in user.
void User::DestroyParts() {
    // Close the guide first: that shows the main UI again, which then closes with the other views.
    if (m_parts) m_parts->GetComponent<Guide>()->Cancel();
    // Close the views before the parts are destroyed, because some views save what the user has typed. That
    // still works: the user is already signed out from the REST servers, but the world connection is still
    // open.
    const UIManager::Names allViews;
    UIManager::Instance()->CloseAllWindowDestroy(allViews);
    UIManager::Instance()->CloseAllPanelDestroy(allViews);
    UI::Tips::DropAll();
    if (m_parts) m_parts->Destroy();
}

}  // namespace Hotfix
