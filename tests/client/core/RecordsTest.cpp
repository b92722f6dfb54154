#include "client/core/BasicTypeConvert.h"
#include "client/core/NetworkUtility.h"
#include "client/protocol/vask/MiscGameObject.pb.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/base/JsonMapping.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using namespace Telvo::Zuzi::QEL::MetaCore;
namespace Convert = BasicTypeConvert;
namespace Proto = QELBase::Proto::GameObject;
using testing::ElementsAre;

template <typename T>
std::string Json(const T& value) {
    return engine::ToJson(value).Write();
}

/// Returns a pool with the variable "size".
std::shared_ptr<VarPool> CreatePoolWithSize(int64_t size) {
    const auto pool = std::make_shared<VarPool>();
    pool->AllVars["size"] = std::make_shared<VarObj>();
    pool->AllVars["size"]->Var = size;
    return pool;
}

// --- Records of the world library, converted to those of the client

TEST(Records, WorldListIsWrittenAsJson) {
    const auto world = std::make_shared<Defines::WorldInfo>();
    world->Id = 7;
    world->Name = "Plaza";
    Defines::WorldList worlds;
    worlds.List = {world};

    EXPECT_EQ(Json(Convert::ToWorldList(worlds)), R"({"list":[{"name":"Plaza","thumbnail":null,"id":7}]})");
    EXPECT_EQ(Json(Convert::ToWorldList({})), R"({"list":[]})");
}

TEST(Records, SpaceListGetsTheIdOfTheRequestedWorld) {
    constexpr uint64_t RequestedWorld = 9, WorldInTheAnswer = 3;
    EXPECT_EQ(Json(Convert::ToSpaceList({.WorldId = WorldInTheAnswer}, RequestedWorld)),
              R"({"worldId":9,"list":[]})");
}

TEST(Records, DeletedFriendsAreLeftOut) {
    Convert::Records<Defines::FriendInfo> friends;
    friends.emplace();
    for (const uint64_t id : {5, 6, 7}) {
        friends->push_back(std::make_shared<Defines::FriendInfo>());
        friends->back()->RoleId = id;
    }
    friends->at(1)->FriendStatus = FriendStatus::Delete;

    const FriendList list = Convert::ToFriendList(friends);

    ASSERT_EQ(list.friends->size(), 2u);
    EXPECT_EQ(list.friends->at(0).id, 5u);
    EXPECT_EQ(list.friends->at(1).id, 7u);
}

TEST(Records, MissingListOfFriendsBecomesAnEmptyOne) {
    const Convert::Records<Defines::FriendInfo> missing;
    EXPECT_TRUE(Convert::ToFriendList(missing).friends->empty());
}

TEST(Records, ChatMessagesAreCopiedWithoutTheExtendedDataOfTheirList) {
    const auto message = std::make_shared<Defines::ChatMessageInfo>();
    message->Timestamp = UINT64_MAX;
    message->ContentType = MessageContentType::Voic;
    Defines::ChatMessageList source;
    source.ExtendedData = "x";
    source.Messages.emplace().push_back(message);

    const ChatMessageList list = Convert::ToChatMessageList(source);

    EXPECT_FALSE(list.extendedData);
    ASSERT_EQ(list.messages->size(), 1u);
    // The copy's time is signed and has the same bits.
    EXPECT_EQ(list.messages->at(0).timestamp, -1);
    // The description has a line for the text even if there is none.
    EXPECT_THAT(list.messages->at(0).ToString(),
                testing::HasSubstr("contentType = Voic\r\nsimpleText = \r\n"));
}

TEST(Records, CopyOfPlayerDoesNotFollowLaterChanges) {
    Defines::PlayerInfo player;
    player.Name = "Ann";
    player.Pool = CreatePoolWithSize(1);
    player.Pool->AllVars["size"]->ToDb.reset();
    player.Pool->DelVars = {"colour"};

    const auto copy = Convert::ToMapObjectInfo(player);
    player.Pool->AllVars["size"]->Var = int64_t{2};

    EXPECT_EQ(copy->Object->Pool->GetVar("size"), Defines::VarValue(int64_t{1}));
    EXPECT_FALSE(copy->Object->Pool->AllVars["size"]->ToDb);
    EXPECT_EQ(copy->ToString(), "\r\n[ObjectInfo]: Name:AnnVarPool:[AllVars]: size\r\n[DelVars]: colour");
    // The player has no position.
    EXPECT_EQ(copy->Position(), engine::Vector3::Zero());
}

TEST(Records, CopyOfAVehicleAlwaysHasAPosition) {
    const auto vehicle = std::make_shared<VehicleBindInfo>();
    vehicle->RelativeTransInfo = nullptr;

    EXPECT_TRUE(Convert::ToVehicleBindInfo(vehicle)->RelativeTransInfo);
}

TEST(Records, MissingRecordsStayMissing) {
    EXPECT_FALSE(Convert::ToVehicleBindInfo(nullptr));
    EXPECT_FALSE(Convert::ToMsgTask(nullptr));
    EXPECT_FALSE(Convert::ToChatRecord({}).lastMsg);
}

TEST(Records, TaskIsCopiedToItsMessage) {
    const auto doing = std::make_shared<Defines::TaskDoing>();
    doing->TaskStatus = Defines::TaskStatus::Committing;
    doing->IsNew = false;
    doing->MapConditions = {{1, 2}};
    const auto task = std::make_shared<Defines::Task>();
    task->TaskDoings = {doing};
    task->TaskDones = {3, 2};
    task->TaskFrozens = {{9, -1}};

    const auto message = Convert::ToMsgTask(task);

    ASSERT_EQ(message->arrmsgtaskdoings_size(), 1);
    const auto& copy = message->arrmsgtaskdoings(0);
    EXPECT_EQ(copy.ntaskstatus(), Vask::GameObject::EnumTaskStatus_Committing);
    // The message contains this field even if it's false.
    EXPECT_TRUE(copy.has_bnew());
    EXPECT_FALSE(copy.bnew());
    EXPECT_EQ(copy.mapconditions().at(1), 2u);
    EXPECT_THAT(message->arrmsgtaskdones(), ElementsAre(3, 2));
    EXPECT_EQ(message->arrmsgtaskdels_size(), 0);
    EXPECT_EQ(message->maptaskfrozens().at(9), -1);
}

TEST(Records, RewardsOfActivityAreCopiedToItsMessage) {
    const auto activity = std::make_shared<Defines::Activity>();
    activity->ActivityDoing.push_back(std::make_shared<Defines::ActivityDoing>());
    activity->ActivityDoing[0]->MapRewards = {{4, true}};

    EXPECT_TRUE(Convert::ToMsgTaskActivity(activity)->arr_activity_doing(0).map_rewards().at(4));
}

// --- Records as JSON

TEST(Records, VariablesOfAnNpcAreWrittenAsJson) {
    NpcInfo npc;
    npc.Char = std::make_shared<CharInfo>();
    npc.Char->MapObj = std::make_shared<MapObjectInfo>();
    npc.Char->MapObj->Object = std::make_shared<ObjectInfo>();
    npc.Char->MapObj->Object->Pool = CreatePoolWithSize(3);
    npc.Char->MapObj->Object->Pool->AllVars["size"]->ToOtherClient = false;

    const engine::JsonData json = engine::ToJson(npc);

    const engine::JsonData& object = json.At("Char").At("MapObj").At("Object");
    const engine::JsonData& size = object.At("Pool").At("AllVars").At("size");
    EXPECT_EQ(size.At("Var").AsInt(), 3);
    EXPECT_FALSE(size.At("ToOtherClient").AsBool());
}

TEST(Records, NumbersThatAreKeysBecomeTextsInJson) {
    MapObjectInfo player;
    player.SubTransInfo.Set(Proto::LeftHand, std::make_shared<TransformInfo>());
    EXPECT_TRUE(engine::ToJson(player).At("SubTransInfo").At("1").Has("Position"));

    const auto table = std::make_shared<VarTable>();
    table->NumberVars.Set(-4, true);
    VarObj variable;
    variable.Var = table;
    EXPECT_TRUE(engine::ToJson(variable).At("Var").At("NumberVars").At("-4").AsBool());

    PackItems items;
    items.mapUpdate[12] = std::make_shared<PackItem>();
    EXPECT_TRUE(engine::ToJson(items).At("mapUpdate").At("12").Has("strLink"));
}

// --- Records as messages of the world server

/// Converts the value to a message. Fails if it has no such form.
Proto::MsgVarAny ToMessage(const Defines::VarValue& value) {
    return *NetworkUtility::GetVarAnyToProto(value);
}

TEST(NetworkUtility, ValueIsTheSameAfterConversionToMessageAndBack) {
    for (const Defines::VarValue& value :
         {Defines::VarValue(int64_t{7}), Defines::VarValue(true), Defines::VarValue(std::string("抱歉"))}) {
        EXPECT_EQ(NetworkUtility::ToObject(ToMessage(value)), value);
    }
    EXPECT_EQ(ToMessage(int64_t{7}).etype(), Proto::EnumVarType::Number);
    // A float comes back as a double.
    EXPECT_EQ(NetworkUtility::ToObject(NetworkUtility::GetVarAnyToProto(0.5f)), Defines::VarValue(0.5));

    const auto pair = std::make_shared<Defines::VarPair>(int64_t{1}, false);
    const auto back = std::get<std::shared_ptr<Defines::VarPair>>(NetworkUtility::ToObject(ToMessage(pair)));
    EXPECT_EQ(back->Key, Defines::VarValue(int64_t{1}));
    EXPECT_EQ(back->Value, Defines::VarValue(false));
}

TEST(NetworkUtility, DoublesAndMissingValuesAreNotConvertedToMessages) {
    EXPECT_FALSE(NetworkUtility::GetVarAnyToProto(0.5));
    EXPECT_FALSE(NetworkUtility::GetVarAnyToProto({}));
}

TEST(NetworkUtility, ObjectIsTheSameAfterConversionToMessageAndBack) {
    ObjectInfo lamp{5, "Lamp", CreatePoolWithSize(3)};
    lamp.Pool->AllVars["size"]->ToOtherClient = false;
    lamp.Pool->AllVars["size"]->ToDb.reset();
    lamp.Pool->DelVars = {"colour"};

    const auto message = NetworkUtility::CreateGameObjectBaseToProtobuf(lamp, EnumGameObjectType::Npc);

    EXPECT_EQ(message.instanceid().etype(), Proto::EnumGameObjectType::Npc);
    EXPECT_EQ(Json(NetworkUtility::ToObject(message)), Json(lamp));
}

TEST(NetworkUtility, EmptyMessageBecomesAPlayerWithoutDataAndAMissingOneNull) {
    const auto player = NetworkUtility::ToPlayer(Proto::MsgPlayer());

    EXPECT_EQ(player->headIcon, "");
    EXPECT_EQ(player->userId, 0u);
    EXPECT_FALSE(player->nSitNO);
    EXPECT_FALSE(player->equipment);
    EXPECT_FALSE(player->Char);
    EXPECT_FALSE(player->roleConfigs);

    // This is what Protobuf returns for a message that is missing.
    const Proto::MsgPlayer& missing = Proto::MsgPlayer::default_instance();
    EXPECT_FALSE(NetworkUtility::ToPlayer(missing));
}

TEST(NetworkUtility, PlayerIsReadWithVehicleAndBodyParts) {
    Proto::MsgPlayer message;
    auto& character = *message.mutable_msgchar();
    character.set_bbind(true);
    character.mutable_msgbind()->mutable_msgbindid()->set_nid(30);
    // The left hand comes twice, and only its second entry has a position.
    auto& place = *character.mutable_msgmapobj();
    for (const auto part : {Proto::LeftHand, Proto::RightHand, Proto::LeftHand})
        place.add_msgsubposdirs()->set_bodypart(part);
    *place.mutable_msgsubposdirs(2)->mutable_msgposdir() = NetworkUtility::GetMsgPosDir({1, 2, 3}, {});

    const auto player = NetworkUtility::ToPlayer(message);

    EXPECT_TRUE(player->Char->IsBindVehicle);
    EXPECT_EQ(player->Char->BindInfo->Id, 30u);
    const auto& poses = player->Char->MapObj->SubTransInfo;
    EXPECT_EQ(poses.Count(), 2u);
    EXPECT_EQ(poses.At(Proto::LeftHand)->Position, engine::Vector3(1, 2, 3));
    // The message has no position for the player itself.
    EXPECT_EQ(player->Char->MapObj->Position(), engine::Vector3::Zero());
}

// --- Texts and structures as bytes

TEST(NetworkUtility, TextIsTheSameAfterCompression) {
    const auto packed = NetworkUtility::CompressString("脸 face");
    const std::string_view bytes(reinterpret_cast<const char*>(packed.data()), packed.size());
    EXPECT_EQ(NetworkUtility::DecompressString(bytes), "脸 face");

    // An empty or missing text has no bytes.
    EXPECT_TRUE(NetworkUtility::CompressString("").empty());
    EXPECT_TRUE(NetworkUtility::CompressString(std::nullopt).empty());
}

TEST(NetworkUtility, DecompressingATextThatIsNotCompressedThrows) {
    for (const char* text : {"no", "not compressed"})
        EXPECT_THROW(NetworkUtility::Decompress(text), std::exception) << text;
}

TEST(NetworkUtility, StructIsReadFromBytesOnlyIfItFits) {
    struct Bill {
        int32_t number;
        float sum;
    };
    // The struct fills all bytes but the first.
    NetworkUtility::Bytes bytes = NetworkUtility::StructToBytes(Bill{7, 0.5f});
    bytes.insert(bytes.begin(), 0);

    EXPECT_EQ(NetworkUtility::ByteToStruct<Bill>(bytes, 1)->sum, 0.5f);
    for (const int start : {-1, 2, 100, INT32_MAX})
        EXPECT_FALSE(NetworkUtility::ByteToStruct<Bill>(bytes, start)) << "start at byte " << start;
}

}  // namespace
