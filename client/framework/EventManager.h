#pragma once

#include <string>

#include "client/framework/Service.h"
#include "engine/base/OrderedMap.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::APPFramework {

namespace Protocol {

using MessageHandler = engine::MessageBus::Handler;

/// Subscribes handlers to the message bus and remembers them, so that ClearAllMessage() can remove all of
/// them at once.
class IEventManager : public IService {
public:
    static Core::ServiceReferenceAttribute Reference() { return {"Event", "Manager"}; }

    /// The next four functions take effect at the next MessageBus::Update(), or immediately if `immediate` is
    /// true. RemoveListener() also removes handlers that weren't added through this manager.
    virtual void AddListener(const std::string& topic, const MessageHandler& handler) = 0;
    virtual void AddListener(const std::string& topic, const MessageHandler& handler, bool immediate) = 0;
    virtual void RemoveListener(const std::string& topic, const MessageHandler& handler) = 0;
    virtual void RemoveListener(const std::string& topic, const MessageHandler& handler, bool immediate) = 0;
    /// The next two functions send a message to all of its handlers on the message bus, even if they weren't
    /// added through this manager. `delay` is in seconds; if it's 0, the handlers run before the function
    /// returns.
    virtual void SendMessage(const std::string& topic, float delay = 0) = 0;
    virtual void SendMessageData(const std::string& topic, const engine::Payload& data, float delay = 0) = 0;
    /// Removes the handlers that were added through this manager, but no others: immediately, or at the next
    /// MessageBus::Update() if `immediate` is false.
    virtual void ClearAllMessage(bool immediate) = 0;
};

class IInternalEventManager : public IEventManager {
public:
    static Core::ServiceReferenceAttribute Reference() { return {"InternalEvent", "Manager"}; }
};

}  // namespace Protocol

namespace Core {

/// Shared code of EventManager and InternalEventManager: passes all calls to the message bus, and remembers
/// which handlers were added.
class CoreEventManager {
public:
    void AddListener(const std::string& topic, const Protocol::MessageHandler& handler, bool immediate);
    void RemoveListener(const std::string& topic, const Protocol::MessageHandler& handler, bool immediate);
    void SendMessage(const std::string& topic, float delay);
    void SendMessageData(const std::string& topic, const engine::Payload& data, float delay);
    void ClearAllMessage(bool immediate);

private:
    /// The handlers that were added through this manager, by topic.
    engine::OrderedMap<std::string, std::vector<Protocol::MessageHandler>> handlerMap;
};

}  // namespace Core

namespace Impl {

/// Implements an event manager with the interface `Interface`. Each manager remembers only the handlers that
/// were added through it.
template <typename Interface>
class EventManagerOf : public Interface {
public:
    void AddListener(const std::string& topic, const Protocol::MessageHandler& handler) override {
        eventManager.AddListener(topic, handler, /*immediate=*/false);
    }
    void AddListener(const std::string& topic, const Protocol::MessageHandler& handler,
                     bool immediate) override {
        eventManager.AddListener(topic, handler, immediate);
    }
    void RemoveListener(const std::string& topic, const Protocol::MessageHandler& handler) override {
        eventManager.RemoveListener(topic, handler, /*immediate=*/false);
    }
    void RemoveListener(const std::string& topic, const Protocol::MessageHandler& handler,
                        bool immediate) override {
        eventManager.RemoveListener(topic, handler, immediate);
    }
    void SendMessage(const std::string& topic, float delay = 0) override {
        eventManager.SendMessage(topic, delay);
    }
    void SendMessageData(const std::string& topic, const engine::Payload& data, float delay = 0) override {
        eventManager.SendMessageData(topic, data, delay);
    }
    void ClearAllMessage(bool immediate) override { eventManager.ClearAllMessage(immediate); }

private:
    Core::CoreEventManager eventManager;
};

using EventManager = EventManagerOf<Protocol::IEventManager>;
using InternalEventManager = EventManagerOf<Protocol::IInternalEventManager>;

}  // namespace Impl

}  // namespace Telvo::APPFramework
