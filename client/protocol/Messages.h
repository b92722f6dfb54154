#pragma once

#include <google/protobuf/message.h>

#include <cstddef>
#include <optional>
#include <string_view>
#include <utility>

/// Helpers for the generated message classes.
namespace QELBase::Proto {

/// Parses a message. Returns std::nullopt if `bytes` are damaged: truncated, malformed, or with text that
/// isn't UTF-8. The generated parse functions would leave a half-filled message in these cases.
template <class T>
std::optional<T> Parse(std::string_view bytes) {
    std::optional<T> message(std::in_place);
    // ParseFromArray() takes the size as an int.
    const bool fits = std::in_range<int>(bytes.size());
    const bool isValid = fits && message->ParseFromArray(bytes.data(), static_cast<int>(bytes.size()));
    if (!isValid) message.reset();
    return message;
}

/// Returns whether two messages have the same values, including unknown fields. An absent optional number,
/// flag or text equals one that is set to its default. An absent message differs from an empty one.
bool Equal(const google::protobuf::Message& a, const google::protobuf::Message& b);

/// Returns a hash that is the same for messages that are Equal().
std::size_t Hash(const google::protobuf::Message& message);

/// Gives access to the descriptor of world_protocal_define.proto.
struct WorldProtocalDefineReflection {
    static const google::protobuf::FileDescriptor* Descriptor();
};

namespace BizObject {

/// Gives access to the descriptor of world_biz_object.proto.
struct WorldBizObjectReflection {
    static const google::protobuf::FileDescriptor* Descriptor();
};

}  // namespace BizObject

}  // namespace QELBase::Proto
