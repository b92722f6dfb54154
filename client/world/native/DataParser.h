#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "client/protocol/Messages.h"
#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::World::Core::Utils {

/// From a native library's bytes to what they mean. What can't be read leaves `t` as it was and answers
/// false.
class DataParser {
public:
    template <typename T>
    static bool Parse(const void* dataPtr, int32_t length, std::shared_ptr<T>& t) {
        if (!dataPtr || length < 0) return false;
        auto message = QELBase::Proto::Parse<T>(Bytes(dataPtr, length));
        if (!message) return false;
        t = std::make_shared<T>(std::move(*message));
        return true;
    }
    /// Text without a terminator; damaged characters are replaced.
    static bool Parse(const void* dataPtr, int32_t length, std::string& t) {
        if (!dataPtr || length < 0) return false;
        t = engine::RepairUtf8(Bytes(dataPtr, length));
        return true;
    }

    /// What to tell the log of bytes that aren't a T: nothing of their contents.
    template <typename T>
    static std::string Complaint(int32_t length) {
        return engine::Format("{0} bytes are no {1}", length, T::descriptor()->name());
    }

private:
    static std::string_view Bytes(const void* dataPtr, int32_t length) {
        return {static_cast<const char*>(dataPtr), static_cast<size_t>(length)};
    }
};

}  // namespace Telvo::Zuzi::QEL::World::Core::Utils
