#include "client/world/records/ChatRecords.h"

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

std::string ChatMessageInfo::ToString() const {
    return engine::Format(
        "Id = {0}\r\n"
        "fromId = {1}\r\n"
        "fromRoleName = {2}\r\n"
        "toUserId = {3}\r\n"
        "toUserRoleId = {4}\r\n"
        "toUserRoleName = {5}\r\n"
        "contentType = {6}\r\n"
        "simpleText = {7}\r\n"
        "timestamp = {8}\r\n"
        "read = {9}\r\n",
        Id, FromId, FromRoleName, ToUserId, ToUserRoleId, ToUserRoleName, engine::EnumName(ContentType),
        SimpleText, Timestamp, Read);
}

std::string ChatRecord::ToString() const {
    // Despite the label "lastMsgId", write the whole message: readers of these log lines expect that.
    return engine::Format("[ChatRecord: Id={0}, toID={1},  lastMsgId={2}, unReadMsgCount={3}]", Id, ToId,
                          LastMsg ? LastMsg->ToString() : "", UnReadMsgCount);
}

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
