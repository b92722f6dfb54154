#pragma once

#include <cstddef>
#include <memory>
#include <typeinfo>

namespace Telvo::Zuzi::QEL::Frame::Common {

/// What stands for a client object towards the native libraries: a number that they hand back in callbacks.
///
/// Numbers are never used twice, so a callback that comes too late finds nothing instead of somebody else's
/// object. Main thread only.
class HostHandles {
public:
    /// Keeps the object alive until the handle is released. Every call gives a new handle.
    template <typename T>
    static void* Register(std::shared_ptr<T> object) {
        void (*giveUp)(void*) = nullptr;
        if constexpr (requires { object->GiveUp(); }) {
            giveUp = [](void* request) { static_cast<T*>(request)->GiveUp(); };
        }
        return Add({std::move(object), &typeid(T), giveUp});
    }
    /// None for a handle that was released or never given out, and for an object of another kind.
    template <typename T>
    static std::shared_ptr<T> Resolve(void* host) {
        return std::static_pointer_cast<T>(Find(host, typeid(T)));
    }
    /// False when there was nothing to release.
    static bool Release(void* host);

    static size_t Count();

    /// Releases the handles of all objects that wait for an answer and calls their GiveUp().
    static void GiveUpRequests();

private:
    struct Entry {
        std::shared_ptr<void> object;
        const std::type_info* kind;
        void (*giveUp)(void* request);
    };

    static void* Add(Entry entry);
    static std::shared_ptr<void> Find(void* host, const std::type_info& kind);
    static auto& Entries();
};

/// One registration that lasts: an object's own, for the events that it hears of.
class HandleWrapper {
public:
    HandleWrapper() = default;
    HandleWrapper(const HandleWrapper&) = delete;
    HandleWrapper& operator=(const HandleWrapper&) = delete;
    ~HandleWrapper() { Free(); }

    /// `object` owns this wrapper or outlives it. Does nothing while a handle is held.
    template <typename T>
    void Alloc(T* object) {
        if (!handle) handle = HostHandles::Register(std::shared_ptr<T>(std::shared_ptr<void>(), object));
    }
    /// None while nothing is registered.
    void* Host() const { return handle; }
    void Free();

private:
    void* handle = nullptr;
};

}  // namespace Telvo::Zuzi::QEL::Frame::Common
