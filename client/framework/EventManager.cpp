#include "client/framework/EventManager.h"

#include <algorithm>

namespace Telvo::APPFramework::Core {

void CoreEventManager::AddListener(const std::string& topic, const Protocol::MessageHandler& handler,
                                   bool immediate) {
    // Remember the handler, so that ClearAllMessage() can remove it.
    auto& handlers = handlerMap[topic];
    const bool isKnown = std::find(handlers.begin(), handlers.end(), handler) != handlers.end();
    if (!isKnown) handlers.push_back(handler);

    // Do this for a known handler, too: the bus doesn't add it twice, but may activate it earlier.
    engine::MessageBus::Get().Subscribe(topic, handler, immediate);
}

void CoreEventManager::RemoveListener(const std::string& topic, const Protocol::MessageHandler& handler,
                                      bool immediate) {
    // Forget the handler, so that ClearAllMessage() doesn't remove it again.
    if (auto* handlers = handlerMap.Find(topic)) std::erase(*handlers, handler);

    engine::MessageBus::Get().Unsubscribe(topic, handler, immediate);
}

void CoreEventManager::SendMessage(const std::string& topic, float delay) {
    engine::MessageBus::Get().Post(topic, {}, delay);
}

void CoreEventManager::SendMessageData(const std::string& topic, const engine::Payload& data, float delay) {
    engine::MessageBus::Get().Post(topic, data, delay);
}

void CoreEventManager::ClearAllMessage(bool immediate) {
    const auto handlersByTopic = std::exchange(handlerMap, {});
    for (const auto& [topic, handlers] : handlersByTopic) {
        for (const auto& handler : handlers) engine::MessageBus::Get().Unsubscribe(topic, handler, immediate);
    }
}

}  // namespace Telvo::APPFramework::Core
