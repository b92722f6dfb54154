#pragma once

#include <exception>
#include <string_view>

#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::Frame::Common {

/// Runs `call`, which a native library asked for: nothing may throw into C code, so an error ends here, as
/// one line of the plain log. True when none came.
template <typename Call>
bool CatchAtBorder(std::string_view where, Call&& call) {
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

/// Owns one buffer of a native library.
class ScopedIntPtr {
public:
    ScopedIntPtr() = default;
    explicit ScopedIntPtr(void* data) : dataPtr(data) {}
    ScopedIntPtr(const ScopedIntPtr&) = delete;
    ScopedIntPtr& operator=(const ScopedIntPtr&) = delete;
    ~ScopedIntPtr();

    /// For getters to write a buffer into.
    void*& Data() { return dataPtr; }

private:
    void* dataPtr = nullptr;
};

}  // namespace Telvo::Zuzi::QEL::Frame::Common
