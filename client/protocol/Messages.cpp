#include "client/protocol/Messages.h"

#include "client/protocol/world_biz_object.pb.h"
#include "client/protocol/world_protocal_define.pb.h"

#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/io/zero_copy_stream_impl_lite.h>
#include <google/protobuf/text_format.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace QELBase::Proto {

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;

namespace {

/// Returns the value of a field as text. The field must not be repeated.
std::string ValueText(const Message& message, const FieldDescriptor* field) {
    constexpr int NoIndex = -1;
    std::string text;
    google::protobuf::TextFormat::PrintFieldValueToString(message, field, NoIndex, &text);
    return text;
}

/// Clears optional fields that are set to their default, also in nested messages, because Equal() and Hash()
/// treat them like absent ones.
void DropDefaults(Message& message) {
    const auto* reflection = message.GetReflection();
    // An empty message of the same type, in which all fields have their defaults.
    const Message* defaults = reflection->GetMessageFactory()->GetPrototype(message.GetDescriptor());

    std::vector<const FieldDescriptor*> setFields;
    reflection->ListFields(message, &setFields);
    for (const auto* field : setFields) {
        const bool isMessage = field->cpp_type() == FieldDescriptor::CPPTYPE_MESSAGE;
        if (isMessage && field->is_repeated()) {
            for (int i = 0; i < reflection->FieldSize(message, field); ++i) {
                DropDefaults(*reflection->MutableRepeatedMessage(&message, field, i));
            }
        } else if (isMessage) {
            DropDefaults(*reflection->MutableMessage(&message, field));
        } else if (field->has_optional_keyword()) {
            const bool isDefault = ValueText(message, field) == ValueText(*defaults, field);
            if (isDefault) reflection->ClearField(&message, field);
        }
    }
}

/// Serialises a message so that equal messages give the same bytes. Maps are sorted by key.
std::string CanonicalBytes(const Message& message) {
    const std::unique_ptr<Message> copy(message.New());
    copy->CopyFrom(message);
    DropDefaults(*copy);

    std::string bytes;
    {
        // `bytes` is complete only when the streams have been destroyed.
        google::protobuf::io::StringOutputStream stream(&bytes);
        google::protobuf::io::CodedOutputStream output(&stream);
        output.SetSerializationDeterministic(true);
        copy->SerializeToCodedStream(&output);
    }
    return bytes;
}

}  // namespace

bool Equal(const Message& a, const Message& b) {
    return a.GetDescriptor() == b.GetDescriptor() && CanonicalBytes(a) == CanonicalBytes(b);
}

std::size_t Hash(const Message& message) { return std::hash<std::string>()(CanonicalBytes(message)); }

const google::protobuf::FileDescriptor* WorldProtocalDefineReflection::Descriptor() {
    return ChatMessage::descriptor()->file();
}

const google::protobuf::FileDescriptor* BizObject::WorldBizObjectReflection::Descriptor() {
    return QELChatRecord::descriptor()->file();
}

}  // namespace QELBase::Proto
