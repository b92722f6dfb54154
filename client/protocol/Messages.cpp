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

std::string ValueText(const Message& message, const FieldDescriptor* field) {
    std::string text;
    google::protobuf::TextFormat::PrintFieldValueToString(message, field, -1, &text);
    return text;
}

/// Clears optional fields that are set to their default, also in nested messages.
void DropDefaults(Message& message) {
    const auto* reflection = message.GetReflection();
    const Message* defaults = reflection->GetMessageFactory()->GetPrototype(message.GetDescriptor());
    std::vector<const FieldDescriptor*> fields;
    reflection->ListFields(message, &fields);
    for (const auto* field : fields) {
        if (field->cpp_type() == FieldDescriptor::CPPTYPE_MESSAGE) {
            if (field->is_repeated()) {
                for (int i = 0; i < reflection->FieldSize(message, field); ++i) {
                    DropDefaults(*reflection->MutableRepeatedMessage(&message, field, i));
                }
            } else {
                DropDefaults(*reflection->MutableMessage(&message, field));
            }
        } else if (field->has_optional_keyword() &&
                   ValueText(message, field) == ValueText(*defaults, field)) {
            reflection->ClearField(&message, field);
        }
    }
}

/// Serialises a message so that equal messages give the same bytes. Maps are sorted by key.
std::string EqualBytes(const Message& message) {
    const std::unique_ptr<Message> copy(message.New());
    copy->CopyFrom(message);
    DropDefaults(*copy);
    std::string bytes;
    {
        google::protobuf::io::StringOutputStream stream(&bytes);
        google::protobuf::io::CodedOutputStream output(&stream);
        output.SetSerializationDeterministic(true);
        copy->SerializeToCodedStream(&output);
    }
    return bytes;
}

}  // namespace

bool Equal(const Message& a, const Message& b) {
    return a.GetDescriptor() == b.GetDescriptor() && EqualBytes(a) == EqualBytes(b);
}

std::size_t Hash(const Message& message) { return std::hash<std::string>()(EqualBytes(message)); }

const google::protobuf::FileDescriptor* WorldProtocalDefineReflection::Descriptor() {
    return ChatMessage::descriptor()->file();
}

const google::protobuf::FileDescriptor* BizObject::WorldBizObjectReflection::Descriptor() {
    return QELChatRecord::descriptor()->file();
}

}  // namespace QELBase::Proto
