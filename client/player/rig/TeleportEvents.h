#pragma once

#include "engine/base/Event.h"

/// Events of the rig that listeners join by a binding, which they switch on and off.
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

/// Without arguments: the base of all bindings.
template <typename... Args>
class Action;

template <>
class Action<> {
public:
    virtual ~Action() = default;
    virtual void Enable(bool enabled) = 0;
    void SetEnabled(bool enabled) { Enable(enabled); }
};

/// One callback and the event that it belongs to, which has to outlive the binding's use.
template <typename... Args>
class Binding : public Action<> {
public:
    Binding(Event<Args...>& event, typename Event<Args...>::Handler action)
        : _event(event), action(std::move(action)) {}

    void Enable(bool enabled) override {
        // It may be on already.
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
