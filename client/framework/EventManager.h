#pragma once

#include <string>

#include "client/framework/Service.h"
#include "engine/base/OrderedMap.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::APPFramework {

namespace Protocol {

using MessageHandler = engine::MessageBus::Handler;

/// The message bus with a memory: who subscribes here can cancel everything at once.
class IEventManager : public IService {
public:
    static Core::ServiceReferenceAttribute Reference() { return {"Event", "Manager"}; }

    /// Counts from the bus's next step, or at once with `rImmediate`.
    virtual void AddListener(const std::string& rMessageType, const MessageHandler& rHandler) = 0;
    virtual void AddListener(const std::string& rMessageType, const MessageHandler& rHandler,
                             bool rImmediate) = 0;
    virtual void RemoveListener(const std::string& rMessageType, const MessageHandler& rHandler) = 0;
    virtual void RemoveListener(const std::string& rMessageType, const MessageHandler& rHandler,
                                bool rImmediate) = 0;
    /// Reaches the subscribers before it returns, or `rDelay` seconds later.
    virtual void SendMessage(const std::string& rType, float rDelay = 0) = 0;
    virtual void SendMessageData(const std::string& rType, const engine::Payload& rData,
                                 float rDelay = 0) = 0;
    /// Cancels exactly the subscriptions made through this manager.
    virtual void ClearAllMessage(bool rImmediate) = 0;
};

class IInternalEventManager : public IEventManager {
public:
    static Core::ServiceReferenceAttribute Reference() { return {"InternalEvent", "Manager"}; }
};

}  // namespace Protocol

namespace Core {

/// The bookkeeping behind an event manager.
class CoreEventManager {
public:
    void AddListener(const std::string& rMessageType, const Protocol::MessageHandler& rHandler,
                     bool rImmediate);
    void RemoveListener(const std::string& rMessageType, const Protocol::MessageHandler& rHandler,
                        bool rImmediate);
    void SendMessage(const std::string& rType, float rDelay);
    void SendMessageData(const std::string& rType, const engine::Payload& rData, float rDelay);
    void ClearAllMessage(bool rImmediate);

private:
    engine::OrderedMap<std::string, std::vector<Protocol::MessageHandler>> handlerMap;
};

}  // namespace Core

namespace Impl {

/// Both managers are the same thing with books of their own.
template <typename Interface>
class EventManagerOf : public Interface {
public:
    void AddListener(const std::string& rMessageType, const Protocol::MessageHandler& rHandler) override {
        eventManager.AddListener(rMessageType, rHandler, false);
    }
    void AddListener(const std::string& rMessageType, const Protocol::MessageHandler& rHandler,
                     bool rImmediate) override {
        eventManager.AddListener(rMessageType, rHandler, rImmediate);
    }
    void RemoveListener(const std::string& rMessageType, const Protocol::MessageHandler& rHandler) override {
        eventManager.RemoveListener(rMessageType, rHandler, false);
    }
    void RemoveListener(const std::string& rMessageType, const Protocol::MessageHandler& rHandler,
                        bool rImmediate) override {
        eventManager.RemoveListener(rMessageType, rHandler, rImmediate);
    }
    void SendMessage(const std::string& rType, float rDelay = 0) override {
        eventManager.SendMessage(rType, rDelay);
    }
    void SendMessageData(const std::string& rType, const engine::Payload& rData, float rDelay = 0) override {
        eventManager.SendMessageData(rType, rData, rDelay);
    }
    void ClearAllMessage(bool rImmediate) override { eventManager.ClearAllMessage(rImmediate); }

private:
    Core::CoreEventManager eventManager;
};

using EventManager = EventManagerOf<Protocol::IEventManager>;
using InternalEventManager = EventManagerOf<Protocol::IInternalEventManager>;

}  // namespace Impl

}  // namespace Telvo::APPFramework
