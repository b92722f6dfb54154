#include "client/core/ChatRecords.h"

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

/// Returns a line "name = value" for each value.
template <typename... Values>
std::string FormatFields(std::initializer_list<const char*> names, const Values&... values) {
    const auto text = [](const auto& value) {
        if constexpr (std::is_same_v<decltype(value), const Text&>)
            return value.value_or("");
        else
            return engine::ToText(value);
    };
    std::string lines;
    auto name = names.begin();
    ((lines += engine::Format("{0} = {1}\r\n", *name++, text(values))), ...);
    return lines;
}

}  // namespace

std::string ChatMessageInfo::ToString() const {
    return FormatFields({"Id", "fromId", "fromRoleName", "toUserId", "toUserRoleId", "toUserRoleName",
                         "contentType", "simpleText", "timestamp", "read"},
                        id, fromId, fromRoleName, toUserId, toUserRoleId, toUserRoleName,
                        engine::EnumName(contentType), simpleText, timestamp, read);
}

std::string ChatMessageInfoDB::ToString() const {
    return FormatFields({"Id", "fromId", "fromRoleName", "toUserRoleName", "toUserRoldId", "contentType",
                         "simpleText", "timestamp", "read"},
                        id, fromId, fromRoleName, toUserRoleName, toUserRoleId, contentType, simpleText,
                        timestamp, read);
}

std::string ChatRecord::ToString() const {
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
