#pragma once

#include "client/framework/modules/ScriptNotices.h"
#include "engine/audio/SoundFilter.h"
#include "engine/base/Log.h"
#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"
#include "engine/render/CameraListener.h"
#include "engine/ui/events/Handlers.h"

// How a notice reaches just those scripts that override it. The engine finds those who want to hear something
// by the interfaces that they implement, and whoever implements one counts: he takes clicks from the objects
// above, or has to fill a camera's picture. So the base of all scripts implements none. What is made of a
// script's class is one derived from it, which adds a relay for each kind of notice that the class overrides.

namespace Telvo::APPFramework::Utility::relays {

template <typename F>
struct Parameters {
    using Type = F;
};
template <typename C, typename... Args>
struct Parameters<void (C::*)(Args...)> {
    using Type = void(Args...);
};
template <typename C, typename... Args>
struct Parameters<void (C::*)(Args...) noexcept> {
    using Type = void(Args...);
};

template <typename Own, typename Notice>
struct IsInherited : std::is_same<Own, Notice> {
    static_assert(std::is_same_v<typename Parameters<Own>::Type, typename Parameters<Notice>::Type>,
                  "A script's function has a notice's name and other parameters: see ScriptNotices.h");
};

/// Whether T has a notice's function of its own. The type of a pointer to it names the class that has it;
/// what can't be asked, because it isn't public, is the script's.
#define SCRIPT_HAS(Method) \
    (!requires { requires IsInherited<decltype(&T::Method), decltype(&ScriptNotices::Method)>::value; })

template <typename... Interfaces>
struct Relay : Interfaces... {
    explicit Relay(ScriptNotices& owner) : script(owner) {}

    /// A script may implement one of the interfaces itself.
    template <typename T>
    static constexpr bool IsNeedless = (std::is_base_of_v<Interfaces, T> || ...);

    ScriptNotices& script;
};

struct Contacts : Relay<engine::ContactListener> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnTriggerEnter) || SCRIPT_HAS(OnTriggerStay) ||
                                   SCRIPT_HAS(OnTriggerExit) || SCRIPT_HAS(OnContactEnter) ||
                                   SCRIPT_HAS(OnContactStay) || SCRIPT_HAS(OnContactExit);

    void OnTriggerEnter(engine::Collider& other) override { script.OnTriggerEnter(other); }
    void OnTriggerStay(engine::Collider& other) override { script.OnTriggerStay(other); }
    void OnTriggerExit(engine::Collider& other) override { script.OnTriggerExit(other); }
    void OnContactEnter(engine::Collider& other) override { script.OnContactEnter(other); }
    void OnContactStay(engine::Collider& other) override { script.OnContactStay(other); }
    void OnContactExit(engine::Collider& other) override { script.OnContactExit(other); }
};

struct Hovers : Relay<engine::ui::EnterHandler, engine::ui::ExitHandler> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnPointerEnter) || SCRIPT_HAS(OnPointerOver) ||
                                   SCRIPT_HAS(OnPointerExit);

    void OnPointerEnter(engine::ui::PointerData& data) override {
        if (!m_over.Running()) m_over = script.StartTask(StayOver());
        script.OnPointerEnter(data);
    }
    void OnPointerExit(engine::ui::PointerData& data) override {
        m_over.Stop();
        script.OnPointerExit(data);
    }

private:
    /// A disabled script isn't told when the pointer leaves.
    engine::Task<> StayOver() {
        co_await engine::NextFrame();
        while (script.Enabled()) {
            engine::Guarded(script.Type().Name(), [this] { script.OnPointerOver(); });
            co_await engine::NextFrame();
        }
    }
    engine::TaskHandle m_over;
};

/// Who isn't pressed isn't let go either.
struct Presses : Relay<engine::ui::DownHandler, engine::ui::UpHandler> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnPointerDown) || SCRIPT_HAS(OnPointerUp);

    void OnPointerDown(engine::ui::PointerData& data) override { script.OnPointerDown(data); }
    void OnPointerUp(engine::ui::PointerData& data) override { script.OnPointerUp(data); }
};

struct Clicks : Relay<engine::ui::ClickHandler> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnPointerClick);

    void OnPointerClick(engine::ui::PointerData& data) override { script.OnPointerClick(data); }
};

struct Drags : Relay<engine::ui::DragHandler> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnDrag);

    void OnDrag(engine::ui::PointerData& data) override { script.OnDrag(data); }
};

struct Sights : Relay<engine::SightListener> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnBecameVisible) || SCRIPT_HAS(OnBecameInvisible) ||
                                   SCRIPT_HAS(OnBeforeDrawn) || SCRIPT_HAS(OnSceneDrawn);

    void OnBecameVisible() override { script.OnBecameVisible(); }
    void OnBecameInvisible() override { script.OnBecameInvisible(); }
    void OnBeforeDrawn(engine::Camera& camera) override { script.OnBeforeDrawn(camera); }
    void OnSceneDrawn(engine::Camera& camera) override { script.OnSceneDrawn(camera); }
};

struct Cameras : Relay<engine::CameraListener> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnBeforeCulling) || SCRIPT_HAS(OnBeforeDrawing) ||
                                   SCRIPT_HAS(OnAfterDrawing);

    void OnBeforeCulling() override { script.OnBeforeCulling(); }
    void OnBeforeDrawing() override { script.OnBeforeDrawing(); }
    void OnAfterDrawing() override { script.OnAfterDrawing(); }
};

struct Images : Relay<engine::ImageHook> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnImage);

    void OnImage(const engine::Asset<engine::RenderTexture>& source,
                 const engine::Asset<engine::RenderTexture>& destination) override {
        script.OnImage(source, destination);
    }
};

struct Surroundings : Relay<engine::HierarchyListener> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnParentChanging) || SCRIPT_HAS(OnParentChanged) ||
                                   SCRIPT_HAS(OnChildrenChanged) || SCRIPT_HAS(OnRectangleResized) ||
                                   SCRIPT_HAS(OnGroupChanged);

    void OnParentChanging() override { script.OnParentChanging(); }
    void OnParentChanged() override { script.OnParentChanged(); }
    void OnChildrenChanged() override { script.OnChildrenChanged(); }
    void OnRectangleResized() override { script.OnRectangleResized(); }
    void OnGroupChanged() override { script.OnGroupChanged(); }
};

struct Sounds : Relay<engine::SoundFilter> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnSound);

    void OnSound(std::span<float> samples, int channels) override { script.OnSound(samples, channels); }
};

#undef SCRIPT_HAS

/// A script with its relays.
template <typename T, typename... Relays>
class Connected : public T, public Relays... {
public:
    Connected() : Relays(static_cast<ScriptNotices&>(*this))... {}

protected:
    void OnJoin() override {
        T::OnJoin();
        (Join<Relays>(), ...);
    }
    void OnLeave() override {
        (Leave<Relays>(), ...);
        T::OnLeave();
    }

private:
    template <typename R>
    void Join() {
        if constexpr (requires { &R::Join; }) R::Join(*this);
    }
    template <typename R>
    void Leave() {
        if constexpr (requires { &R::Leave; }) R::Leave();
    }
};

template <typename T>
struct IsWantedBy {
    template <typename R>
    using fn = std::bool_constant<R::template Wanted<T> && !R::template IsNeedless<T>>;
};

template <typename T, typename Relays>
struct Connect;
template <typename T>
struct Connect<T, boost::mp11::mp_list<>> {
    using Type = T;
};
template <typename T, typename... Relays>
struct Connect<T, boost::mp11::mp_list<Relays...>> {
    static_assert(!std::is_final_v<T>, "A script that overrides notices can't be final");
    using Type = Connected<T, Relays...>;
};

using All = boost::mp11::mp_list<Contacts, Hovers, Presses, Clicks, Drags, Sights, Cameras, Images,
                                 Surroundings, Sounds>;
template <typename T>
using ConnectedTo = typename Connect<T, boost::mp11::mp_copy_if_q<All, IsWantedBy<T>>>::Type;

}  // namespace Telvo::APPFramework::Utility::relays
