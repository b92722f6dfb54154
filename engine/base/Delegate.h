#pragma once

#include <memory>
#include <tuple>
#include <type_traits>
#include <utility>

#include "engine/base/Object.h"

namespace engine {

template <typename Signature>
class Delegate;

/// A callable that can be compared, so that a list of handlers can find and remove it.
///
/// Two delegates are equal if they call the same method of the same object, or if one is a copy of the other.
/// So to remove a lambda later, keep a copy of its delegate: a new delegate of the same lambda isn't equal.
///
/// A delegate can have an owner: an object derived from Object, or one held by a `std::shared_ptr`. The
/// delegate doesn't keep its owner alive. Once the owner is destroyed, calls do nothing and return a
/// default-constructed result, and events drop the delegate. The constructors throw an EmptyReferenceError if
/// the owner is null.
template <typename R, typename... Args>
class Delegate<R(Args...)> {
public:
    Delegate() = default;
    Delegate(std::nullptr_t) {}

    /// The next four constructors take an object and one of its methods. The object becomes the delegate's
    /// owner if it's derived from Object or passed as a `std::shared_ptr`. Any other object must stay alive
    /// for as long as the delegate may be called.
    template <typename T, typename U>
    requires std::is_base_of_v<U, T> Delegate(T* object, R (U::*method)(Args...))
        : m_call(MakeMethod(WrapOwner(object), method)) {}
    template <typename T, typename U>
    requires std::is_base_of_v<U, T> Delegate(const T* object, R (U::*method)(Args...) const)
        : m_call(MakeMethod(WrapOwner(object), method)) {}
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

    /// The next two constructors take a function that is called only while `owner` exists. If `owner` is a
    /// `std::shared_ptr`, a running call keeps it alive.
    template <typename F>
    requires std::is_invocable_r_v<R, F&, Args...> Delegate(Object* owner, F&& function)
        : m_call(MakeOwnedFunction(Ref<Object>(owner), std::forward<F>(function))) {}
    template <typename T, typename F>
    requires std::is_invocable_r_v<R, F&, Args...> Delegate(const std::shared_ptr<T>& owner, F&& function)
        : m_call(MakeOwnedFunction(std::weak_ptr<T>(owner), std::forward<F>(function))) {}

    explicit operator bool() const { return m_call != nullptr; }
    /// Returns whether the delegate's owner has been destroyed. Always false for a delegate without an owner.
    bool Expired() const { return m_call && m_call->Expired(); }
    /// Calls the function. A null delegate does nothing and returns a default-constructed result.
    R operator()(Args... args) const {
        if (!m_call) return R();
        // Keep the function alive during the call, because it may assign to this delegate.
        const std::shared_ptr<Call> call = m_call;
        return call->Invoke(std::forward<Args>(args)...);
    }
    bool operator==(const Delegate& other) const {
        return m_call == other.m_call || (m_call && other.m_call && m_call->Equals(*other.m_call));
    }

private:
    /// What the delegate calls. The structs below implement it for methods and functions.
    struct Call {
        virtual ~Call() = default;
        virtual R Invoke(Args... args) = 0;
        virtual bool Equals(const Call&) const { return false; }
        virtual bool Expired() const { return false; }
    };

    /// Returns the form in which a method's object is stored: a Ref if it's derived from Object, otherwise a
    /// plain pointer.
    template <typename T>
    static auto WrapOwner(T* object) {
        if constexpr (std::is_base_of_v<Object, T>)
            return Ref<T>(object);
        else
            return object;
    }
    /// The next three functions return the stored object for the duration of a call, or null if it has been
    /// destroyed.
    template <typename T>
    static T* LockOwner(const Ref<T>& owner) {
        return owner.Get();
    }
    template <typename T>
    static std::shared_ptr<T> LockOwner(const std::weak_ptr<T>& owner) {
        return owner.lock();
    }
    template <typename T>
    static T* LockOwner(T* const& owner) {
        return owner;
    }

    template <typename Owner, typename M>
    struct Method final : Call {
        Method(Owner owner, M method) : owner(std::move(owner)), method(method) {}
        R Invoke(Args... args) override {
            const auto object = LockOwner(owner);
            return object ? ((*object).*method)(std::forward<Args>(args)...) : R();
        }
        bool Equals(const Call& other) const override {
            const auto* otherMethod = dynamic_cast<const Method*>(&other);
            if (!otherMethod || otherMethod->method != method) return false;
            // The pointers of two destroyed objects are both null. That doesn't make them the same object.
            const auto object = LockOwner(owner);
            return object && object == LockOwner(otherMethod->owner);
        }
        bool Expired() const override { return !LockOwner(owner); }

        Owner owner;
        M method;
    };
    template <typename Owner, typename M>
    static std::shared_ptr<Call> MakeMethod(Owner owner, M method) {
        if (!LockOwner(owner)) ThrowEmpty(&TypeName<Owner>);
        return std::make_shared<Method<Owner, M>>(std::move(owner), method);
    }

    template <typename F>
    struct Function final : Call {
        explicit Function(F f) : function(std::move(f)) {}
        R Invoke(Args... args) override { return static_cast<R>(function(std::forward<Args>(args)...)); }
        F function;
    };

    template <typename Owner, typename F>
    struct OwnedFunction final : Call {
        OwnedFunction(Owner owner, F f) : owner(std::move(owner)), function(std::move(f)) {}
        R Invoke(Args... args) override {
            // Keeps an owner that is held by a std::shared_ptr alive during the call.
            const auto lockedOwner = LockOwner(owner);
            return lockedOwner ? static_cast<R>(function(std::forward<Args>(args)...)) : R();
        }
        bool Expired() const override { return !LockOwner(owner); }

        Owner owner;
        F function;
    };
    template <typename Owner, typename F>
    static std::shared_ptr<Call> MakeOwnedFunction(Owner owner, F&& function) {
        if (!LockOwner(owner)) ThrowEmpty(&TypeName<Owner>);
        return std::make_shared<OwnedFunction<Owner, std::remove_cvref_t<F>>>(std::move(owner),
                                                                              std::forward<F>(function));
    }

    std::shared_ptr<Call> m_call;
};

}  // namespace engine
