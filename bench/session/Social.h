#pragma once

#include "client/backend/Assembly.h"
#include "client/framework/ServiceManager.h"
#include "session/assistant/Assistant.h"
#include "session/social/SocialPanel.h"
#include "session/social/Talks.h"
#include "session/talk/Calls.h"

namespace bench {

/// What the session module has for talks and friends, without the rest of it. The world is there already.
inline void AddSocial(engine::SceneObject& client) {
    using namespace Hotfix;
    const auto know = []<typename... T>() { (engine::ComponentType::Register<T>(), ...); };
    know.operator()<Face, FriendPage, FriendsPage, MessageColumn, MessageLine, PersonRow, SocialPanel,
                    TalkPage, TalkRow, TalksPage>();
    Telvo::APPFramework::ServiceManager::RegisterServiceByAssembly(
        Telvo::Zuzi::QEL::RestApi::BackendServices());
    client.AddComponent<Contacts>();
    client.AddComponent<Talks>();
    client.AddComponent<Assistant>();
    client.AddComponent<Calls>();
}

}  // namespace bench
