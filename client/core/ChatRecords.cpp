#include "client/core/ChatRecords.h"

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

/// Returns the line "name = value".
template <typename T>
std::string FieldLine(const char* name, const T& value) {
    return engine::Format("{0} = {1}\r\n", name, engine::ToText(value));
}
std::string FieldLine(const char* name, const Text& value) { return FieldLine(name, value.value_or("")); }

}  // namespace

std::string ChatMessageInfo::ToString() const {
    std::string text;
    text += FieldLine("Id", id);
    text += FieldLine("fromId", fromId);
    text += FieldLine("fromRoleName", fromRoleName);
    text += FieldLine("toUserId", toUserId);
    text += FieldLine("toUserRoleId", toUserRoleId);
    text += FieldLine("toUserRoleName", toUserRoleName);
    text += FieldLine("contentType", engine::EnumName(contentType));
    text += FieldLine("simpleText", simpleText);
    text += FieldLine("timestamp", timestamp);
    text += FieldLine("read", read);
    return text;
}

std::string ChatMessageInfoDB::ToString() const {
    std::string text;
    text += FieldLine("Id", id);
    text += FieldLine("fromId", fromId);
    text += FieldLine("fromRoleName", fromRoleName);
    text += FieldLine("toUserRoleName", toUserRoleName);
    // Don't correct this label: its spelling is part of the text's format.
    text += FieldLine("toUserRoldId", toUserRoleId);
    text += FieldLine("contentType", contentType);
    text += FieldLine("simpleText", simpleText);
    text += FieldLine("timestamp", timestamp);
    text += FieldLine("read", read);
    return text;
}

std::string ChatRecord::ToString() const {
    // The value after the label "lastMsgId" is the whole last message, not only its id.
    return engine::Format("[ChatRecord: Id={0}, toID={1},  lastMsgId={2}, unReadMsgCount={3}]", Id,
                          toId.value_or(""), lastMsg ? lastMsg->ToString() : "", unReadMsgCount);
}

std::string PushChatMessageContentRes::ToString() const {
    return engine::Format("[PushChatMessageContentRes: url={0}, algorithm={1}]", url.value_or(""),
                          algorithm.value_or(""));
}

std::string ChatRecordDB::ToString() const {
    return engine::Format("[ChatRecord: Id={0}, toID={1},  lastMsgId={2}]", Id, toId.value_or(""),
                          lastMsgId.value_or(""));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
