#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "client/protocol/Messages.h"
#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::World::Core::Utils {

/// Reads texts and protobuf messages from buffers of the native libraries. If the data is invalid, Parse()
/// returns false and leaves `t` unchanged.
class DataParser {
public:
    /// Reads a protobuf message. If the data is invalid, returns false and leaves `t` unchanged.
    template <typename T>
    static bool Parse(const void* dataPtr, int32_t length, std::shared_ptr<T>& t) {
        if (!dataPtr || length < 0) return false;
        auto message = QELBase::Proto::Parse<T>(Bytes(dataPtr, length));
        if (!message) return false;
        t = std::make_shared<T>(std::move(*message));
        return true;
    }
    /// Reads UTF-8 text. The buffer needs no terminating zero. Replaces invalid characters.
    static bool Parse(const void* dataPtr, int32_t length, std::string& t) {
        if (!dataPtr || length < 0) return false;
        t = engine::RepairUtf8(Bytes(dataPtr, length));
        return true;
    }

    /// Returns the error message for data that isn't a valid T. The message doesn't quote the data, so it can
    /// be logged.
    template <typename T>
    static std::string ErrorText(int32_t length) {
        return engine::Format("{0} bytes can't be parsed as {1}", length, T::descriptor()->name());
    }

private:
    static std::string_view Bytes(const void* dataPtr, int32_t length) {
        return {static_cast<const char*>(dataPtr), static_cast<size_t>(length)};
    }
};

}  // namespace Telvo::Zuzi::QEL::World::Core::Utils
