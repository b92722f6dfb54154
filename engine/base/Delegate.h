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
/// other; a lambda made anew is another one.
///
/// It may belong to an owner: an engine object, or whatever a `std::shared_ptr` holds. That is held weakly.
/// Once the owner is gone, a call does nothing and answers an empty result, and lists of handlers drop the
/// delegate. An owner that is none from the start is an EmptyReferenceError.
template <typename R, typename... Args>
class Delegate<R(Args...)> {
public:
    Delegate() = default;
    Delegate(std::nullptr_t) {}

    /// A method. An engine object owns the delegate; a plain object is kept alive by the caller.
    template <typename T, typename U>
    requires std::is_base_of_v<U, T> Delegate(T* object, R (U::*method)(Args...))
        : m_call(MakeMethod(OwnerOf(object), method)) {}
    template <typename T, typename U>
    requires std::is_base_of_v<U, T> Delegate(const T* object, R (U::*method)(Args...) const)
        : m_call(MakeMethod(OwnerOf(object), method)) {}
    template <typename T, typename U>
    requires std::is_base_of_v<U, T> Delegate(Maybe<T> object, R (U::*method)(Args...))
        : Delegate(object.Get(), method) {}
    template <typename T, typename U>
    requires std::is_base_of_v<U, T> Delegate(const std::shared_ptr<T>& owner, R (U::*method)(Args...))
        : m_call(MakeMethod(std::weak_ptr<T>(owner), method)) {}

    template <typename F>
    requires(!std::is_same_v<std::remove_cvref_t<F>, Delegate> && std::is_invocable_r_v<R, F&, Args...>)
        Delegate(F&& function)
        : m_call(std::make_shared<Function<std::remove_cvref_t<F>>>(std::forward<F>(function))) {}

    /// A lambda that belongs to `owner`, which ends in no call that has begun when it is shared.
    template <typename F>
    requires std::is_invocable_r_v<R, F&, Args...> Delegate(Object* owner, F&& function)
        : m_call(MakeOwned(Ref<Object>(owner), std::forward<F>(function))) {}
    template <typename T, typename F>
    requires std::is_invocable_r_v<R, F&, Args...> Delegate(const std::shared_ptr<T>& owner, F&& function)
        : m_call(MakeOwned(std::weak_ptr<T>(owner), std::forward<F>(function))) {}

    explicit operator bool() const { return m_call != nullptr; }
    /// True once its owner is gone.
    bool Expired() const { return m_call && m_call->Expired(); }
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
        virtual bool Expired() const { return false; }
    };

    // An owner is kept as a Ref, a std::weak_ptr or a plain pointer, and held like this for a call.
    template <typename T>
    static auto OwnerOf(T* object) {
        if constexpr (std::is_base_of_v<Object, T>)
            return Ref<T>(object);
        else
            return object;
    }
    template <typename T>
    static T* Hold(const Ref<T>& owner) {
        return owner.Get();
    }
    template <typename T>
    static std::shared_ptr<T> Hold(const std::weak_ptr<T>& owner) {
        return owner.lock();
    }
    template <typename T>
    static T* Hold(T* const& owner) {
        return owner;
    }

    template <typename Owner, typename M>
    struct Method final : Call {
        Method(Owner owner, M method) : owner(std::move(owner)), method(method) {}
        R Invoke(Args... args) override {
            const auto held = Hold(owner);
            return held ? ((*held).*method)(std::forward<Args>(args)...) : R();
        }
        bool Same(const Call& other) const override {
            const auto* same = dynamic_cast<const Method*>(&other);
            return same && same->method == method && Hold(owner) && Hold(same->owner) == Hold(owner);
        }
        bool Expired() const override { return !Hold(owner); }

        Owner owner;
        M method;
    };
    template <typename Owner, typename M>
    static std::shared_ptr<Call> MakeMethod(Owner owner, M method) {
        if (!Hold(owner)) ThrowEmpty(&TypeName<Owner>);
        return std::make_shared<Method<Owner, M>>(std::move(owner), method);
    }

    template <typename F>
    struct Function final : Call {
        explicit Function(F f) : function(std::move(f)) {}
        R Invoke(Args... args) override { return static_cast<R>(function(std::forward<Args>(args)...)); }
        F function;
    };

    template <typename Owner, typename F>
    struct Owned final : Call {
        Owned(Owner owner, F f) : owner(std::move(owner)), function(std::move(f)) {}
        R Invoke(Args... args) override {
            const auto held = Hold(owner);
            return held ? static_cast<R>(function(std::forward<Args>(args)...)) : R();
        }
        bool Expired() const override { return !Hold(owner); }

        Owner owner;
        F function;
    };
    template <typename Owner, typename F>
    static std::shared_ptr<Call> MakeOwned(Owner owner, F&& function) {
        if (!Hold(owner)) ThrowEmpty(&TypeName<Owner>);
        return std::make_shared<Owned<Owner, std::remove_cvref_t<F>>>(std::move(owner),
                                                                      std::forward<F>(function));
    }

    std::shared_ptr<Call> m_call;
};

}  // namespace engine
