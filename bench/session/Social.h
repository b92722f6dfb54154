#pragma once

#include "client/backend/Assembly.h"
#include "client/framework/ServiceManager.h"
#include "session/assistant/Assistant.h"
#include "session/social/SocialPanel.h"
#include "session/social/Talks.h"
#include "session/talk/Calls.h"

namespace bench {

/// Adds the components for friends and conversations, which are in session/, to `client`. Register the
/// services of World::WorldServices() first.
inline void AddSocial(engine::SceneObject& client) {
    using namespace Hotfix;
    const auto registerTypes = []<typename... T>() { (engine::ComponentType::Register<T>(), ...); };
    registerTypes.operator()<Face, FriendPage, FriendsPage, MessageColumn, MessageLine, PersonRow,
                             SocialPanel, TalkPage, TalkRow, TalksPage>();
    Telvo::APPFramework::ServiceManager::RegisterServiceByAssembly(
        Telvo::Zuzi::QEL::RestApi::BackendServices());
    client.AddComponent<Contacts>();
    client.AddComponent<Talks>();
    client.AddComponent<Assistant>();
    client.AddComponent<Calls>();
}

}  // namespace bench
