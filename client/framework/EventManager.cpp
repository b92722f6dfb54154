#include "client/framework/EventManager.h"

#include <algorithm>

namespace Telvo::APPFramework::Core {

void CoreEventManager::AddListener(const std::string& rMessageType, const Protocol::MessageHandler& rHandler,
                                   bool rImmediate) {
    auto& handlers = handlerMap[rMessageType];
    if (std::find(handlers.begin(), handlers.end(), rHandler) == handlers.end()) handlers.push_back(rHandler);
    engine::MessageBus::Get().Subscribe(rMessageType, rHandler, rImmediate);
}

void CoreEventManager::RemoveListener(const std::string& rMessageType,
                                      const Protocol::MessageHandler& rHandler, bool rImmediate) {
    if (auto* handlers = handlerMap.Find(rMessageType)) std::erase(*handlers, rHandler);
    engine::MessageBus::Get().Unsubscribe(rMessageType, rHandler, rImmediate);
}

void CoreEventManager::SendMessage(const std::string& rType, float rDelay) {
    engine::MessageBus::Get().Post(rType, {}, rDelay);
}

void CoreEventManager::SendMessageData(const std::string& rType, const engine::Payload& rData, float rDelay) {
    engine::MessageBus::Get().Post(rType, rData, rDelay);
}

void CoreEventManager::ClearAllMessage(bool rImmediate) {
    const auto all = std::exchange(handlerMap, {});
    for (const auto& [topic, handlers] : all) {
        for (const auto& handler : handlers)
            engine::MessageBus::Get().Unsubscribe(topic, handler, rImmediate);
    }
}

}  // namespace Telvo::APPFramework::Core
