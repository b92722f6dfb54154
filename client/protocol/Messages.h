#pragma once

#include <google/protobuf/message.h>

#include <cstddef>
#include <optional>
#include <string_view>
#include <utility>

/// What the generated message classes don't offer themselves.
namespace QELBase::Proto {

/// The message that `bytes` hold, or none when they are damaged: cut short, malformed, or with text that
/// isn't UTF-8. The generated parse functions leave a damaged message half-filled with their caller.
template <class T>
std::optional<T> Parse(std::string_view bytes) {
    std::optional<T> message(std::in_place);
    if (!std::in_range<int>(bytes.size()) ||
        !message->ParseFromArray(bytes.data(), static_cast<int>(bytes.size()))) {
        message.reset();
    }
    return message;
}

/// Whether two messages hold the same values, unknown fields included. An optional number, flag or text that
/// is absent equals one that is present with its default; an absent message differs from an empty one.
bool Equal(const google::protobuf::Message& a, const google::protobuf::Message& b);

/// The same for equal messages.
std::size_t Hash(const google::protobuf::Message& message);

/// world_protocal_define.proto as data.
struct WorldProtocalDefineReflection {
    static const google::protobuf::FileDescriptor* Descriptor();
};

namespace BizObject {

/// world_biz_object.proto as data.
struct WorldBizObjectReflection {
    static const google::protobuf::FileDescriptor* Descriptor();
};

}  // namespace BizObject

}  // namespace QELBase::Proto
