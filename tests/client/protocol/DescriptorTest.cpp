#include "client/protocol/Messages.h"
#include "client/protocol/vask/MiscProtocalDefine.pb.h"
#include "client/protocol/world_biz_object.pb.h"

#include <google/protobuf/descriptor.pb.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <sstream>
#include <string>
#include <vector>

using google::protobuf::Descriptor;
using google::protobuf::EnumDescriptor;
using google::protobuf::FieldDescriptor;
using google::protobuf::FileDescriptor;

namespace {

using Lines = std::vector<std::string>;

/// The messages, enums and fields that a protobuf file declares. Includes nested ones, but not the messages
/// that protobuf generates for map entries.
struct Declarations {
    explicit Declarations(const FileDescriptor* file) : file(file) {
        for (int i = 0; i < file->message_type_count(); ++i) Add(file->message_type(i));
        for (int i = 0; i < file->enum_type_count(); ++i) enums.push_back(file->enum_type(i));
    }

    void Add(const Descriptor* message) {
        messages.push_back(message);
        for (int i = 0; i < message->field_count(); ++i) fields.push_back(message->field(i));
        for (int i = 0; i < message->enum_type_count(); ++i) enums.push_back(message->enum_type(i));
        for (int i = 0; i < message->nested_type_count(); ++i) {
            if (!message->nested_type(i)->options().map_entry()) Add(message->nested_type(i));
        }
    }

    std::string Totals() const {
        const auto count = [this](auto test) { return std::count_if(fields.begin(), fields.end(), test); };
        std::ostringstream text;
        text << file->message_type_count() << " messages + " << messages.size() - file->message_type_count()
             << " nested, " << file->enum_type_count() << " enums + "
             << enums.size() - file->enum_type_count() << " nested, " << fields.size()
             << " fields: " << count([](auto* field) { return field->has_optional_keyword(); })
             << " optional, " << count([](auto* field) { return field->is_repeated() && !field->is_map(); })
             << " lists, " << count([](auto* field) { return field->is_map(); }) << " maps, "
             << count([](auto* field) { return field->real_containing_oneof() != nullptr; }) << " in oneofs, "
             << count([](auto* field) { return field->options().deprecated(); }) << " deprecated";
        return text.str();
    }

    const FileDescriptor* file;
    std::vector<const Descriptor*> messages;
    std::vector<const EnumDescriptor*> enums;
    std::vector<const FieldDescriptor*> fields;
};

/// Returns a line for each number that isn't one more than the number before it. `expected` is what the first
/// number should be.
Lines FindJumps(const std::string& name, const std::vector<int>& numbers, int expected) {
    Lines jumps;
    for (const int number : numbers) {
        if (number != expected) jumps.push_back(name + " " + std::to_string(number));
        expected = number + 1;
    }
    return jumps;
}
Lines FindJumps(const Descriptor& message) {
    std::vector<int> numbers;
    for (int i = 0; i < message.field_count(); ++i) numbers.push_back(message.field(i)->number());
    return FindJumps(message.name(), numbers, 1);
}
Lines FindJumps(const EnumDescriptor& type) {
    std::vector<int> numbers;
    for (int i = 0; i < type.value_count(); ++i) numbers.push_back(type.value(i)->number());
    return FindJumps(type.name(), numbers, 0);
}

/// Fixture with the declarations of the protocol's five files. These tests notice an accidental change of the
/// files, which would make clients and servers misunderstand each other.
class UnchangedProtocol : public testing::Test {
protected:
    const Declarations m_game{QELBase::Proto::GameObject::MsgWorld::descriptor()->file()};
    const Declarations m_session{QELBase::Proto::WorldProtocalDefineReflection::Descriptor()};
    const Declarations m_chat{QELBase::Proto::BizObject::WorldBizObjectReflection::Descriptor()};
    const Declarations m_item{Vask::SCMsgItemChangeUpd::descriptor()->file()};
    const Declarations m_progress{m_item.file->dependency(1)};
};

TEST_F(UnchangedProtocol, FilesHaveTheSameNumbersOfDeclarations) {
    EXPECT_EQ(m_game.Totals(),
              "54 messages + 5 nested, 8 enums + 1 nested, 227 fields: "
              "44 optional, 26 lists, 12 maps, 14 in oneofs, 18 deprecated");
    EXPECT_EQ(m_session.Totals(),
              "66 messages + 3 nested, 7 enums + 2 nested, 189 fields: "
              "7 optional, 27 lists, 0 maps, 0 in oneofs, 4 deprecated");
    EXPECT_EQ(m_chat.Totals(),
              "4 messages + 0 nested, 0 enums + 0 nested, 10 fields: "
              "0 optional, 1 lists, 0 maps, 0 in oneofs, 0 deprecated");
    EXPECT_EQ(m_item.Totals(),
              "1 messages + 0 nested, 0 enums + 0 nested, 3 fields: "
              "0 optional, 0 lists, 0 maps, 0 in oneofs, 0 deprecated");
    EXPECT_EQ(m_progress.Totals(),
              "4 messages + 0 nested, 2 enums + 0 nested, 19 fields: "
              "1 optional, 5 lists, 5 maps, 0 in oneofs, 0 deprecated");
    EXPECT_EQ(QELBase::Proto::EnumErrorCode_descriptor()->value_count(), 405);
}

TEST_F(UnchangedProtocol, MessagesHaveTheSameIndexesInTheirFiles) {
    // Some messages of each file are enough to notice one that was added, removed or moved.
    const std::map<std::string, int> game = {{"MsgVarBoolean", 0},
                                             {"MsgCacheVarBoolean", 11},
                                             {"MsgCacheVarTableNew", 22},
                                             {"MsgGameObjectID", 24},
                                             {"MsgChar", 31},
                                             {"MsgWorld", 36},
                                             {"MsgCurrency", 39},
                                             {"MsgArea", 44},
                                             {"MsgTaskDoing", 45},
                                             {"MsgStaticID", 53}};
    for (const auto& [name, index] : game) EXPECT_EQ(m_game.file->message_type(index)->name(), name);

    const std::map<std::string, int> session = {{"CSMsgLoginRes", 0},
                                                {"SCMsgNearbyUpd", 7},
                                                {"SCMsgLeaveWorldRes", 8},
                                                {"SCMsgChangeRoleRes", 16},
                                                {"MsgFriendInfo", 24},
                                                {"SCMsgNotifyMsgUpd", 38},
                                                {"SCMsgPhoneCallRes", 42},
                                                {"SCMsgAreaUpd", 50},
                                                {"ChatMessage", 57},
                                                {"ChannelBaseInfo", 60},
                                                {"SCMsgWorldTransNotifyUpd", 64},
                                                {"SCMsgSetNearbyCountRes", 65}};
    for (const auto& [name, index] : session) EXPECT_EQ(m_session.file->message_type(index)->name(), name);
}

TEST_F(UnchangedProtocol, FieldsAndEnumValuesSkipTheSameNumbers) {
    Lines jumps;
    const auto add = [&](const Lines& lines) { jumps.insert(jumps.end(), lines.begin(), lines.end()); };
    for (const auto* file : {&m_game, &m_session, &m_chat, &m_item, &m_progress}) {
        for (const auto* message : file->messages) add(FindJumps(*message));
        for (const auto* type : file->enums) add(FindJumps(*type));
    }
    // All other numbers are one higher than those before them.
    EXPECT_EQ(jumps, (Lines{"EnumGameObjectType 256", "EnumGameObjectType 513", "EnumGameObjectType 528",
                            "EnumGameObjectType 4096", "CSPlayerWalkReq 4", "EnumErrorCode 1001",
                            "EnumErrorCode 1140", "EnumErrorCode 20000"}));
}

TEST_F(UnchangedProtocol, SessionFileUsesTheSameMessagesOfTheGameFile) {
    // For each message of the game file: how many fields of the session file have it as type.
    std::map<std::string, int> uses;
    for (const auto* field : m_session.fields) {
        const auto* type = field->message_type();
        if (type && type->file() == m_game.file) ++uses[type->name()];
    }
    EXPECT_EQ(uses, (std::map<std::string, int>{{"MsgGameObjectID", 16},
                                                {"MsgVarVector3", 9},
                                                {"MsgWorldSpace", 3},
                                                {"MsgWorld", 2},
                                                {"MsgAnyMapObject", 2},
                                                {"MsgArea", 2},
                                                {"MsgPlayer", 2},
                                                {"MsgPosDir", 1},
                                                {"MsgBodyPartPosDir", 1}}));
}

}  // namespace
