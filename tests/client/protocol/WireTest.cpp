#include "client/protocol/Messages.h"
#include "client/protocol/vask/MiscGameObject.pb.h"
#include "client/protocol/world_biz_object.pb.h"

#include <google/protobuf/io/tokenizer.h>
#include <google/protobuf/stubs/logging.h>
#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

#include <memory>
#include <sstream>
#include <string>

using QELBase::Proto::Equal;
using QELBase::Proto::Hash;
using QELBase::Proto::Parse;

namespace {

using MessagePointer = std::unique_ptr<google::protobuf::Message>;

/// Creates an empty message of the type with this full name.
MessagePointer MakeEmpty(const std::string& type) {
    const auto* descriptor = google::protobuf::DescriptorPool::generated_pool()->FindMessageTypeByName(type);
    if (!descriptor) throw std::invalid_argument("no message " + type);
    return MessagePointer(
        google::protobuf::MessageFactory::generated_factory()->GetPrototype(descriptor)->New());
}

/// Creates a message of this type from `fields`, which is protobuf text.
MessagePointer Make(const std::string& type, const std::string& fields) {
    struct Errors : google::protobuf::io::ErrorCollector {
        void AddError(int, int column, const std::string& text) override {
            ADD_FAILURE() << "column " << column << ": " << text;
        }
        void AddWarning(int, int, const std::string&) override {}
    } errors;
    google::protobuf::TextFormat::Parser parser;
    parser.RecordErrorsTo(&errors);
    auto message = MakeEmpty(type);
    EXPECT_TRUE(parser.ParseFromString(fields, message.get())) << type << " { " << fields << " }";
    return message;
}

/// Returns the bytes as text, like "0A 1F".
std::string ToHex(const std::string& bytes) {
    std::string text;
    for (const unsigned char byte : bytes) {
        if (!text.empty()) text += ' ';
        text += "0123456789ABCDEF"[byte >> 4];
        text += "0123456789ABCDEF"[byte & 15];
    }
    return text;
}

/// Reverses ToHex().
std::string FromHex(const std::string& hex) {
    std::istringstream words(hex);
    std::string bytes, word;
    while (words >> word) bytes += static_cast<char>(std::stoi(word, nullptr, 16));
    return bytes;
}

// The server and older clients use this format, so the bytes must never change. Each field begins with its
// number times 8, plus a code for the kind of its value.
TEST(Wire, MessageIsWrittenToAndReadFromKnownBytes) {
    const struct {
        const char* type;
        const char* fields;
        const char* bytes;
    } cases[] = {
        // Numbers, especially negative ones.
        {"QELBase.Proto.GameObject.MsgGameObjectID", "nID: 5 eType: Player", "08 05 10 81 04"},
        {"QELBase.Proto.GameObject.MsgGameObjectID", "nID: 0 eType: Unknown", ""},
        {"QELBase.Proto.GameObject.MsgVarNumber", "i64Val: -1", "08 FF FF FF FF FF FF FF FF FF 01"},
        {"QELBase.Proto.BizObject.QELUnReadChatMessageCount", "count: -1",
         "08 FF FF FF FF FF FF FF FF FF 01"},
        {"QELBase.Proto.SCMsgNearbyHotUpd", "nXIDx: -1 nZIDx: -2", "18 01 20 03"},
        {"QELBase.Proto.SCMsgLeftUsrCountUpd", "nLeftUsrBefore: 300", "08 AC 02"},
        {"QELBase.Proto.ChatMessage", "read: true", "80 01 01"},
        // Optional fields are written even if their value is empty or 0.
        {"QELBase.Proto.GameObject.MsgGameObjectBase", "strName: '' nIncSrcVersion: 0", "12 00 28 00"},
        {"QELBase.Proto.GameObject.MsgGameMapObject", "eAction: WalkAction_None", "38 00"},
        {"QELBase.Proto.GameObject.MsgChar", "bVoiceMix: false bHasClientFunctions: false", "28 00"},
        {"QELBase.Proto.GameObject.MsgPlayer", "strHeadIcon: '' nSitNO: 0 strSurfaceEx: ''",
         "4A 00 58 00 C2 01 00"},
        {"QELBase.Proto.GameObject.MsgPackItem", "nStatus: ItemStatus_Normal varPool {}", "50 00 72 00"},
        {"QELBase.Proto.CSMsgLoginRes", "nSessionID: 0", "30 00"},
        {"QELBase.Proto.SCMsgAreaUpd", "msgLeaveArea: 0", "18 00"},
        {"QELBase.Proto.SCMsgItemChangeUpd", "business_id: ''", "22 00"},
        {"QELBase.Proto.BizObject.QELChatRecord", "lastMsg {}", "1A 00"},
        {"Vask.GameObject.MsgTaskDoing", "bNew: false", "20 00"},
        // Members of a oneof are also written if they are 0.
        {"QELBase.Proto.GameObject.MsgCacheVarPoolNew.V", "attr: 0 i: 0", "08 00 10 00"},
        // Lists and maps.
        {"QELBase.Proto.SCMsgRoleOnOrOffLineUpd", "arr_online_roleid: [0, 7]", "0A 02 00 07"},
        {"QELBase.Proto.SCMsgWorldTransNotifyUpd", "queue_addrs: ['a', 'b']", "1A 01 61 1A 01 62"},
        {"QELBase.Proto.GameObject.MsgVarPool",
         "mapAllVars { key: 'user.forbidchat.cur_cnt'"
         "             value { bToOwnerClient: true anyVar { eType: Number byVal: '\\010\\003' } } }",
         "12 25 0A 17 75 73 65 72 2E 66 6F 72 62 69 64 63 68 61 74 2E 63 75 72 5F 63 6E 74 "
         "12 0A 08 01 22 06 08 01 1A 02 08 03"},
        // Two messages with the same fields in a different order.
        {"QELBase.Proto.SCMsgPhoneHungUpUpd", "msgHungUpObjID { nID: 5 } roomName: 'r'",
         "0A 02 08 05 12 01 72"},
        {"QELBase.Proto.SCMsgPhoneAbortUpd", "msgAbortUpObjID { nID: 5 } roomName: 'r'",
         "0A 01 72 12 02 08 05"},
    };
    for (const auto& [type, fields, bytes] : cases) {
        SCOPED_TRACE(std::string(type) + " { " + fields + " }");
        const auto message = Make(type, fields);
        EXPECT_EQ(ToHex(message->SerializeAsString()), bytes);

        const auto read = MakeEmpty(type);
        EXPECT_TRUE(read->ParseFromString(FromHex(bytes)));
        EXPECT_EQ(read->DebugString(), message->DebugString());
    }
}

// Newer programs may send fields and enum values that this client doesn't know. It must keep them.
TEST(Wire, UnusualMessageIsReadAndWrittenBack) {
    const struct {
        const char* what;
        const char* type;
        const char* bytes;
        const char* writtenBack;
    } cases[] = {
        {"an enum value without a name", "QELBase.Proto.GameObject.MsgGameObjectID", "10 D8 04", "10 D8 04"},
        {"another enum value without a name", "QELBase.Proto.SCMsgNotifyMsgUpd", "08 09", "08 09"},
        {"an unknown field", "QELBase.Proto.SCMsgFriendApplyRes", "0A 01 61 98 06 07", "0A 01 61 98 06 07"},
        {"a number where a text belongs counts as unknown field", "QELBase.Proto.ChannelBaseInfo",
         "08 05 12 01 61", "12 01 61 08 05"},
        {"a list in two pieces is joined", "QELBase.Proto.GameObject.MsgPackItems", "10 01 12 02 02 03 10 04",
         "12 04 01 02 03 04"},
        {"of two map entries with one key, the last counts", "QELBase.Proto.GameObject.MsgTaskDoing",
         "1A 04 08 01 10 02 1A 04 08 01 10 03", "1A 04 08 01 10 03"},
        {"a map entry without key and value has 0 for both", "Vask.GameObject.MsgTaskDoing", "1A 00",
         "1A 04 08 00 10 00"},
        {"of two members of a oneof, the last counts", "QELBase.Proto.GameObject.MsgCacheVarPoolNew.V",
         "32 01 62 22 01 61", "22 01 61"},
        {"an embedded message in two pieces is joined", "QELBase.Proto.GameObject.MsgCacheVarTableNew.Pair_V",
         "2A 02 0A 00 2A 02 0A 00", "2A 04 0A 00 0A 00"},
    };
    for (const auto& [what, type, bytes, writtenBack] : cases) {
        const auto message = MakeEmpty(type);
        EXPECT_TRUE(message->ParseFromString(FromHex(bytes))) << what;
        EXPECT_EQ(ToHex(message->SerializeAsString()), writtenBack) << what;
    }
}

// Some message types exist twice. The ones in the package Vask have only a part of the fields.
TEST(Wire, SmallerTypeReadsItsFieldsAndKeepsTheOthers) {
    const struct {
        const char* fullType;
        const char* smallType;
        const char* commonFields;
        const char* otherFields;
    } cases[] = {
        {"QELBase.Proto.SCMsgItemChangeUpd", "Vask.SCMsgItemChangeUpd", "item_id: 7 change_num: -2 reason: 3",
         "business_id: 'b'"},
        {"QELBase.Proto.GameObject.MsgTaskDoing", "Vask.GameObject.MsgTaskDoing",
         "nTaskID: 1 nTaskStatus: EnumTaskStatus_Frozen mapConditions { key: 2 value: 3 } bNew: false "
         "activity_id: 4"
         " create_time: -5 update_time: 6",
         "msgTaskStaticID { nID: 1 }"},
        {"QELBase.Proto.GameObject.MsgTask", "Vask.GameObject.MsgTask",
         "arrMsgTaskDoings { nTaskID: 1 } mapTaskFrozens { key: 2 value: -3 } arrMsgTaskDones: 4 "
         "arrMsgTaskDels: 5",
         "msgTaskFrozens { nNextAcceptTime: 1 } msgTaskDones {} msgTaskDels {}"},
        {"QELBase.Proto.GameObject.MsgTaskActivityDoing", "Vask.GameObject.MsgTaskActivityDoing",
         "id: 1 create_time: 2 is_new: true map_conditions { key: 3 value: 4 } map_rewards { key: 5 value: "
         "true }",
         "msgStaticID { nID: 1 }"},
        {"QELBase.Proto.GameObject.MsgTaskActivity", "Vask.GameObject.MsgTaskActivity",
         "arr_activity_doing { id: 1 } arr_activity_del: 2 arr_activity_frozen { key: 3 value: -4 }",
         "arr_msg_activity_del {} arr_msg_activity_frozen {}"},
    };
    for (const auto& [fullType, smallType, commonFields, otherFields] : cases) {
        SCOPED_TRACE(fullType);
        const std::string allFields = std::string(commonFields) + " " + otherFields;
        const std::string bytes = Make(fullType, allFields)->SerializeAsString();

        const auto read = MakeEmpty(smallType);
        ASSERT_TRUE(read->ParseFromString(bytes));
        EXPECT_EQ(ToHex(read->SerializeAsString()), ToHex(bytes));

        // The smaller type knows exactly the common fields.
        read->DiscardUnknownFields();
        EXPECT_EQ(read->DebugString(), Make(smallType, commonFields)->DebugString());
    }
}

TEST(Wire, DamagedMessageIsRefused) {
    const google::protobuf::LogSilencer quiet;
    using namespace QELBase::Proto::GameObject;
    const struct {
        const char* what;
        const char* bytes;
    } cases[] = {
        {"cut inside a number", "12 01 61 28 80"},
        {"cut inside a text", "12 05 61 62"},
        {"a text that isn't UTF-8", "28 01 12 02 C3 28"},
        {"a variable's name that isn't UTF-8", "1A 05 12 03 0A 01 FF"},
        {"damage in an embedded message", "12 01 61 0A 01 08"},
        {"field number 0", "12 01 61 00 01"},
        {"the end of a group that never began", "12 01 61 0C"},
    };
    for (const auto& [what, bytes] : cases) EXPECT_FALSE(Parse<MsgGameObjectBase>(FromHex(bytes))) << what;

    // Without the damage, the message can be read.
    const auto intact = Parse<MsgGameObjectBase>(FromHex("12 01 61"));
    ASSERT_TRUE(intact);
    EXPECT_EQ(intact->strname(), "a");
}

TEST(Wire, MessageMayHaveNoBytes) { EXPECT_TRUE(Parse<QELBase::Proto::GameObject::MsgGameObjectBase>("")); }

TEST(Wire, TextVariableMayContainInvalidUtf8) {
    const std::string fieldWithTwoBytes = "0A 02 ", invalidUtf8 = "C3 28";
    EXPECT_TRUE(Parse<QELBase::Proto::GameObject::MsgVarString>(FromHex(fieldWithTwoBytes + invalidUtf8)));
}

TEST(Wire, MessageIsRefusedIfNestedTooDeeply) {
    using QELBase::Proto::GameObject::MsgCacheVarTableNew;
    const auto nestTables = [](int tables) {
        MsgCacheVarTableNew::Table table;
        for (int i = 0; i < tables; ++i) {
            MsgCacheVarTableNew::Table outer;
            *outer.add_arr_t()->mutable_v()->mutable_t() = std::move(table);
            table = std::move(outer);
        }
        return table.SerializeAsString();
    };
    // Each table adds three levels, and protobuf reads up to 100.
    EXPECT_TRUE(Parse<MsgCacheVarTableNew::Table>(nestTables(30)));
    EXPECT_FALSE(Parse<MsgCacheVarTableNew::Table>(nestTables(40)));
}

TEST(Wire, MessagesAreEqualIfAllFieldsAre) {
    const struct {
        const char* what;
        const char* type;
        const char* a;
        const char* b;
        bool equal;
    } cases[] = {
        {"an optional field with its default", "QELBase.Proto.CSMsgLoginRes", "nUserID: 1",
         "nUserID: 1 nSessionID: 0", true},
        {"an optional field with another value", "QELBase.Proto.CSMsgLoginRes", "nUserID: 1",
         "nUserID: 1 nSessionID: 2", false},
        {"an empty embedded message in place of none", "QELBase.Proto.SCMsgAreaUpd", "", "msgEnterArea {}",
         false},
        {"a member of a oneof in place of none", "QELBase.Proto.GameObject.MsgCacheVarPoolNew.V", "", "i: 0",
         false},
        {"a map in another order", "QELBase.Proto.GameObject.MsgVarPool",
         "mapAllVars { key: 'a' value {} } mapAllVars { key: 'b' value { bToDb: false } }",
         "mapAllVars { key: 'b' value {} } mapAllVars { key: 'a' value { bToDb: false } }", true},
        {"a list in another order", "QELBase.Proto.GameObject.MsgTask", "arrMsgTaskDones: [1, 2]",
         "arrMsgTaskDones: [2, 1]", false},
    };
    for (const auto& [what, type, a, b, equal] : cases) {
        SCOPED_TRACE(what);
        const auto left = Make(type, a), right = Make(type, b);
        EXPECT_EQ(Equal(*left, *right), equal);
        EXPECT_EQ(Hash(*left) == Hash(*right), equal);
    }
}

TEST(Wire, MessageWithUnknownFieldDiffersFromOneWithout) {
    // This message type has no fields, so field 1 is unknown.
    const auto plain = Make("QELBase.Proto.SCMsgFriendApplyRes", "");
    const auto withUnknownField = MakeEmpty("QELBase.Proto.SCMsgFriendApplyRes");
    ASSERT_TRUE(withUnknownField->ParseFromString(FromHex("08 01")));
    EXPECT_FALSE(Equal(*plain, *withUnknownField));
}

}  // namespace
