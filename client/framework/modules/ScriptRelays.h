#pragma once

#include "client/framework/modules/ScriptCallbacks.h"
#include "engine/audio/SoundFilter.h"
#include "engine/base/Log.h"
#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"
#include "engine/render/CameraListener.h"
#include "engine/ui/events/Handlers.h"

// Makes sure that a script gets only those callbacks of ScriptCallbacks that it overrides.
//
// The engine calls every component that implements one of its listener interfaces, and merely implementing
// one may have side effects: the component takes clicks from the objects above it, or has to draw a camera's
// image. So ScriptCallbacks implements none of them. Instead, the engine creates scripts from a class that is
// derived from the script's own class. It has a relay for each group of callbacks that the script overrides.
// The relay implements the engine's interface and calls the script.

namespace Telvo::APPFramework::Utility::relays {

/// The parameters of a member function, as a function type without the class. Other types stay as they are.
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

/// Whether a script's function is the callback that it inherits, so it has no override. `Own` and `Callback`
/// are the types of the pointers to both functions.
template <typename Own, typename Callback>
struct IsInherited : std::is_same<Own, Callback> {
    static_assert(std::is_same_v<typename Parameters<Own>::Type, typename Parameters<Callback>::Type>,
                  "A script's function has a callback's name but other parameters: see ScriptCallbacks.h");
};

/// Whether T overrides ScriptCallbacks::Method. The type of `&T::Method` contains the class that declares the
/// function: ScriptCallbacks, unless there's an override. If `&T::Method` doesn't compile, T has an override
/// that isn't public.
#define SCRIPT_HAS(Method) \
    (!requires { requires IsInherited<decltype(&T::Method), decltype(&ScriptCallbacks::Method)>::value; })

/// Base class of all relays. Implements the engine's `Interfaces` for the script `owner`.
template <typename... Interfaces>
struct Relay : Interfaces... {
    explicit Relay(ScriptCallbacks& owner) : script(owner) {}

    /// Whether the script class T implements one of this relay's interfaces itself, and so doesn't need the
    /// relay.
    template <typename T>
    static constexpr bool IsNeedless = (std::is_base_of_v<Interfaces, T> || ...);

    ScriptCallbacks& script;
};

struct ContactRelay : Relay<engine::ContactListener> {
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

struct HoverRelay : Relay<engine::ui::EnterHandler, engine::ui::ExitHandler> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnPointerEnter) || SCRIPT_HAS(OnPointerOver) ||
                                   SCRIPT_HAS(OnPointerExit);

    void OnPointerEnter(engine::ui::PointerData& data) override {
        if (!m_overCalls.Running()) m_overCalls = script.StartTask(CallPointerOver());
        script.OnPointerEnter(data);
    }
    void OnPointerExit(engine::ui::PointerData& data) override {
        m_overCalls.Stop();
        script.OnPointerExit(data);
    }

private:
    /// Calls OnPointerOver() in every frame after OnPointerEnter(). Ends when the script is disabled, since
    /// OnPointerExit() isn't called then.
    engine::Task<> CallPointerOver() {
        co_await engine::NextFrame();
        while (script.Enabled()) {
            engine::CatchAndLog(script.Type().Name(), [this] { script.OnPointerOver(); });
            co_await engine::NextFrame();
        }
    }
    /// Runs CallPointerOver() while the pointer is on the object.
    engine::TaskHandle m_overCalls;
};

/// Relays presses and releases together: an object gets the release only if it has handled the press.
struct PressRelay : Relay<engine::ui::DownHandler, engine::ui::UpHandler> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnPointerDown) || SCRIPT_HAS(OnPointerUp);

    void OnPointerDown(engine::ui::PointerData& data) override { script.OnPointerDown(data); }
    void OnPointerUp(engine::ui::PointerData& data) override { script.OnPointerUp(data); }
};

struct ClickRelay : Relay<engine::ui::ClickHandler> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnPointerClick);

    void OnPointerClick(engine::ui::PointerData& data) override { script.OnPointerClick(data); }
};

struct DragRelay : Relay<engine::ui::DragHandler> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnDrag);

    void OnDrag(engine::ui::PointerData& data) override { script.OnDrag(data); }
};

struct VisibilityRelay : Relay<engine::VisibilityListener> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnBecameVisible) || SCRIPT_HAS(OnBecameInvisible) ||
                                   SCRIPT_HAS(OnBeforeDrawn) || SCRIPT_HAS(OnSceneDrawn);

    void OnBecameVisible() override { script.OnBecameVisible(); }
    void OnBecameInvisible() override { script.OnBecameInvisible(); }
    void OnBeforeDrawn(engine::Camera& camera) override { script.OnBeforeDrawn(camera); }
    void OnSceneDrawn(engine::Camera& camera) override { script.OnSceneDrawn(camera); }
};

struct CameraRelay : Relay<engine::CameraListener> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnBeforeCulling) || SCRIPT_HAS(OnBeforeDrawing) ||
                                   SCRIPT_HAS(OnAfterDrawing);

    void OnBeforeCulling() override { script.OnBeforeCulling(); }
    void OnBeforeDrawing() override { script.OnBeforeDrawing(); }
    void OnAfterDrawing() override { script.OnAfterDrawing(); }
};

struct ImageRelay : Relay<engine::ImageHook> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnImage);

    void OnImage(const engine::Asset<engine::RenderTexture>& source,
                 const engine::Asset<engine::RenderTexture>& destination) override {
        script.OnImage(source, destination);
    }
};

struct HierarchyRelay : Relay<engine::HierarchyListener> {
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

struct SoundRelay : Relay<engine::SoundFilter> {
    using Relay::Relay;
    template <typename T>
    static constexpr bool Wanted = SCRIPT_HAS(OnSound);

    void OnSound(std::span<float> samples, int channels) override { script.OnSound(samples, channels); }
};

#undef SCRIPT_HAS

/// The class that the engine creates for a script: the script's own class T, with a relay for each group of
/// callbacks that T overrides.
template <typename T, typename... Relays>
class ScriptWithRelays : public T, public Relays... {
public:
    ScriptWithRelays() : Relays(static_cast<ScriptCallbacks&>(*this))... {}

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
    // Some of the engine's interfaces have functions Join() and Leave(), which start and stop the callbacks.
    template <typename R>
    void Join() {
        if constexpr (requires { &R::Join; }) R::Join(*this);
    }
    template <typename R>
    void Leave() {
        if constexpr (requires { &R::Leave; }) R::Leave();
    }
};

/// Tells which relays the script class T needs. mp_copy_if_q() expects the condition under the name `fn`.
template <typename T>
struct IsWantedBy {
    template <typename R>
    using fn = std::bool_constant<R::template Wanted<T> && !R::template IsNeedless<T>>;
};

/// The class to create for the script class T: T itself if it needs no relays.
template <typename T, typename Relays>
struct AddRelays;
template <typename T>
struct AddRelays<T, boost::mp11::mp_list<>> {
    using Type = T;
};
template <typename T, typename... Relays>
struct AddRelays<T, boost::mp11::mp_list<Relays...>> {
    static_assert(!std::is_final_v<T>, "A script that overrides callbacks can't be final");
    using Type = ScriptWithRelays<T, Relays...>;
};

using AllRelays = boost::mp11::mp_list<ContactRelay, HoverRelay, PressRelay, ClickRelay, DragRelay,
                                       VisibilityRelay, CameraRelay, ImageRelay, HierarchyRelay, SoundRelay>;
template <typename T>
using WithRelays = typename AddRelays<T, boost::mp11::mp_copy_if_q<AllRelays, IsWantedBy<T>>>::Type;

}  // namespace Telvo::APPFramework::Utility::relays
