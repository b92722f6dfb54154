#pragma once

#include <exception>
#include <string_view>

#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::Frame::Common {

/// Runs `call` and returns true. If `call` throws, logs the error and returns false. Use this in callbacks
/// for native libraries: an exception must never reach C code. `where` names the callback in the log.
template <typename Call>
bool LogExceptions(std::string_view where, Call&& call) {
    try {
        call();
        return true;
    } catch (const std::exception& error) {
        engine::LogError("[QELBase][{0}]Error:{1}", where, error.what());
    } catch (...) {
        engine::LogError("[QELBase][{0}]Error:{1}", where, "unknown");
    }
    return false;
}

/// Owns a buffer from a native library, and frees it in the destructor.
class ScopedIntPtr {
public:
    ScopedIntPtr() = default;
    explicit ScopedIntPtr(void* data) : dataPtr(data) {}
    ScopedIntPtr(const ScopedIntPtr&) = delete;
    ScopedIntPtr& operator=(const ScopedIntPtr&) = delete;
    ~ScopedIntPtr();

    /// Returns the pointer to the buffer by reference, so that a getter of the library can set it.
    void*& Data() { return dataPtr; }

private:
    void* dataPtr = nullptr;
};

}  // namespace Telvo::Zuzi::QEL::Frame::Common
