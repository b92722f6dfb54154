#pragma once

#include "engine/base/Event.h"

/// Events about teleports and turns of the user, and bindings that connect a callback to an event. A binding
/// has no effect until it's enabled.
///
///     TeleportEvents::Action<float> turned(Turned, {this, &Compass::OnTurned});
///     turned.SetEnabled(true);
namespace Telvo::APPFramework::InputSDK::TeleportEvents {

template <typename... Args>
class Event {
public:
    using Handler = typename engine::Event<Args...>::Handler;

    void Listen(Handler action) { m_event += std::move(action); }
    void Remove(const Handler& action) { m_event -= action; }
    void Send(Args... args) const { m_event.Raise(args...); }

private:
    engine::Event<Args...> m_event;
};

/// Action<> is the base class of all bindings. Action<Args...> is a binding for events with these arguments.
template <typename... Args>
class Action;

template <>
class Action<> {
public:
    virtual ~Action() = default;
    virtual void Enable(bool enabled) = 0;
    void SetEnabled(bool enabled) { Enable(enabled); }
};

/// Connects one callback to an event while the binding is enabled. The event must outlive the binding. The
/// destructor doesn't disconnect the callback.
template <typename... Args>
class Binding : public Action<> {
public:
    Binding(Event<Args...>& event, typename Event<Args...>::Handler action)
        : _event(event), action(std::move(action)) {}

    void Enable(bool enabled) override {
        // Remove the callback first, so that it's never connected twice.
        _event.Remove(action);
        if (enabled) _event.Listen(action);
    }

private:
    Event<Args...>& _event;
    typename Event<Args...>::Handler action;
};

using ActionNoArgs = Binding<>;

template <typename First, typename... More>
class Action<First, More...> : public Binding<First, More...> {
    using Binding<First, More...>::Binding;
};

}  // namespace Telvo::APPFramework::InputSDK::TeleportEvents
