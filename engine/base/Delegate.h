#pragma once

#include <memory>
#include <tuple>
#include <type_traits>
#include <utility>

#include "engine/base/Object.h"

namespace engine {

template <typename Signature>
class Delegate;

/// A callable with an identity, so that it can be found again in a list and removed.
///
/// Two delegates are equal when they name the same method of the same object, or when one is a copy of the
/// other; a lambda made anew is another one. Bound to an engine object, it holds that object weakly: calling
/// it after the object's end does nothing and answers an empty result.
template <typename R, typename... Args>
class Delegate<R(Args...)> {
public:
    Delegate() = default;
    Delegate(std::nullptr_t) {}

    /// Of a plain object the caller keeps it alive; of an engine object nobody has to.
    template <typename T, typename U>
        requires std::is_base_of_v<U, T>
    Delegate(T* object, R (U::*method)(Args...)) : m_call(std::make_shared<Method<T, R (U::*)(Args...)>>(object, method)) {}
    template <typename T, typename U>
        requires std::is_base_of_v<U, T>
    Delegate(const T* object, R (U::*method)(Args...) const)
        : m_call(std::make_shared<Method<const T, R (U::*)(Args...) const>>(object, method)) {}

    template <typename F>
        requires(!std::is_same_v<std::remove_cvref_t<F>, Delegate> && std::is_invocable_r_v<R, F&, Args...>)
    Delegate(F&& function) : m_call(std::make_shared<Function<std::remove_cvref_t<F>>>(std::forward<F>(function))) {}

    /// A lambda that belongs to `owner` and falls silent with it.
    template <typename F>
        requires std::is_invocable_r_v<R, F&, Args...>
    Delegate(Object* owner, F&& function)
        : m_call(std::make_shared<OwnedFunction<std::remove_cvref_t<F>>>(owner, std::forward<F>(function))) {}

    explicit operator bool() const { return m_call != nullptr; }
    /// None calls nothing and answers an empty result.
    R operator()(Args... args) const {
        if (!m_call) return R();
        // The callee may replace this very delegate.
        const std::shared_ptr<Call> call = m_call;
        return call->Invoke(std::forward<Args>(args)...);
    }
    bool operator==(const Delegate& other) const {
        return m_call == other.m_call || (m_call && other.m_call && m_call->Same(*other.m_call));
    }

private:
    struct Call {
        virtual ~Call() = default;
        virtual R Invoke(Args... args) = 0;
        virtual bool Same(const Call&) const { return false; }
    };

    template <typename T, typename M>
    struct Method final : Call {
        static constexpr bool Weak = std::is_base_of_v<Object, T>;
        using Target = std::conditional_t<Weak, Ref<T>, T*>;

        Method(T* object, M method) : object(object), method(method) {}
        R Invoke(Args... args) override {
            T* target = nullptr;
            if constexpr (Weak) target = object.Get();
            else target = object;
            return target ? (target->*method)(std::forward<Args>(args)...) : R();
        }
        bool Same(const Call& other) const override {
            const auto* same = dynamic_cast<const Method*>(&other);
            return same && same->object == object && same->method == method;
        }

        Target object;
        M method;
    };

    template <typename F>
    struct Function final : Call {
        explicit Function(F f) : function(std::move(f)) {}
        R Invoke(Args... args) override { return static_cast<R>(function(std::forward<Args>(args)...)); }
        F function;
    };

    template <typename F>
    struct OwnedFunction final : Call {
        OwnedFunction(Object* owner, F f) : owner(owner), function(std::move(f)) {}
        R Invoke(Args... args) override {
            return owner ? static_cast<R>(function(std::forward<Args>(args)...)) : R();
        }
        Ref<Object> owner;
        F function;
    };

    std::shared_ptr<Call> m_call;
};

}  // namespace engine
