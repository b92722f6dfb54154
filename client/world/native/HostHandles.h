#pragma once

#include <cstddef>
#include <memory>
#include <typeinfo>

namespace Telvo::Zuzi::QEL::Frame::Common {

/// Handles that stand for client objects in calls to the native libraries. The libraries pass the handle back
/// to callbacks, which find the object with Resolve().
///
/// No handle is used twice. So if a callback comes too late, Resolve() returns null and never another object.
/// Main thread only.
class HostHandles {
public:
    /// Returns a new handle for the object, and keeps the object alive until the handle is released.
    template <typename T>
    static void* Register(std::shared_ptr<T> object) {
        // GiveUp() calls the handler of a request with an error. Objects that receive events don't have it.
        void (*giveUp)(void*) = nullptr;
        if constexpr (requires { object->GiveUp(); }) {
            giveUp = [](void* request) { static_cast<T*>(request)->GiveUp(); };
        }
        return Add({std::move(object), &typeid(T), giveUp});
    }
    /// Returns the object, or null if the handle has been released, was never given out, or belongs to an
    /// object of another type.
    template <typename T>
    static std::shared_ptr<T> Resolve(void* host) {
        return std::static_pointer_cast<T>(Find(host, typeid(T)));
    }
    /// Releases the handle `host` and its object. Returns false if there's no such handle.
    static bool Release(void* host);

    static size_t Count();

    /// Ends all requests that wait for a response: releases their handles, and calls their handlers with an
    /// error. Call this when the native libraries have stopped, because no response will arrive any more.
    static void GiveUpRequests();

private:
    struct Entry {
        std::shared_ptr<void> object;
        /// Type with which the object was registered.
        const std::type_info* type;
        /// Calls the object's GiveUp(). Null if the object isn't a request.
        void (*giveUp)(void* request);
    };

    static void* Add(Entry entry);
    static std::shared_ptr<void> Find(void* host, const std::type_info& type);
    static auto& Entries();
};

/// Holds the handle under which an object receives events from a native library. The destructor releases it.
class HandleWrapper {
public:
    HandleWrapper() = default;
    HandleWrapper(const HandleWrapper&) = delete;
    HandleWrapper& operator=(const HandleWrapper&) = delete;
    ~HandleWrapper() { Free(); }

    /// Creates the handle that stands for `object` in calls to the native library. `object` must own or
    /// outlive this wrapper. Does nothing if there's already a handle.
    template <typename T>
    void Alloc(T* object) {
        if (handle) return;
        // Register() needs a shared pointer. This one doesn't own the object.
        const std::shared_ptr<T> notOwning(std::shared_ptr<void>{}, object);
        handle = HostHandles::Register(notOwning);
    }
    /// Returns the handle, or null if there's none.
    void* Host() const { return handle; }
    void Free();

private:
    void* handle = nullptr;
};

}  // namespace Telvo::Zuzi::QEL::Frame::Common
