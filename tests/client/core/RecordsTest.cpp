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

// --- Records of the world library, converted to those of the client

TEST(Records, WorldListIsWrittenAsJson) {
    Defines::WorldList worlds;
    EXPECT_EQ(Json(Convert::ToWorldList(worlds)), R"({"list":[]})");

    auto world = std::make_shared<Defines::WorldInfo>();
    world->Id = 7;
    world->Name = "A";
    worlds.List = {world};
    EXPECT_EQ(Json(Convert::ToWorldList(worlds)), R"({"list":[{"name":"A","thumbnail":null,"id":7}]})");
}

TEST(Records, SpaceListGetsTheIdOfTheRequestedWorld) {
    constexpr uint64_t RequestedWorld = 9;
    EXPECT_EQ(Json(Convert::ToSpaceList({.WorldId = 3}, RequestedWorld)), R"({"worldId":9,"list":[]})");
}

TEST(Records, DeletedFriendsAreLeftOut) {
    // Without a list, there are no friends.
    Convert::Records<Defines::FriendInfo> friends;
    EXPECT_TRUE(Convert::ToFriendList(friends).friends->empty());

    friends.emplace();
    for (const uint64_t id : {5, 6, 7}) {
        friends->push_back(std::make_shared<Defines::FriendInfo>());
        friends->back()->RoleId = id;
    }
    (*friends)[1]->FriendStatus = FriendStatus::Delete;

    const FriendList list = Convert::ToFriendList(friends);
    ASSERT_EQ(list.friends->size(), 2u);
    EXPECT_EQ(list.friends->at(0).id, 5u);
    EXPECT_EQ(list.friends->at(1).id, 7u);
}

TEST(Records, ChatMessagesAreCopiedWithoutTheExtendedDataOfTheList) {
    Defines::ChatMessageList source;
    source.ExtendedData = "x";
    source.Messages.emplace().push_back(std::make_shared<Defines::ChatMessageInfo>());
    source.Messages->front()->Timestamp = UINT64_MAX;
    source.Messages->front()->ContentType = MessageContentType::Voic;

    const ChatMessageList list = Convert::ToChatMessageList(source);

    EXPECT_FALSE(list.extendedData);
    // The copy's time is signed and has the same bits.
    EXPECT_EQ(list.messages->at(0).timestamp, -1);
    EXPECT_THAT(list.messages->at(0).ToString(),
                testing::HasSubstr("contentType = Voic\r\nsimpleText = \r\n"));
}

TEST(Records, ChatWithoutMessagesHasNoLastMessage) { EXPECT_FALSE(Convert::ToChatRecord({}).lastMsg); }

TEST(Records, CopyOfPlayerDoesNotFollowLaterChanges) {
    Defines::PlayerInfo player;
    player.Id = 5;
    player.Name = "Me";
    player.Pool = std::make_shared<VarPool>();
    player.Pool->AllVars["a"] = std::make_shared<VarObj>();
    player.Pool->AllVars["a"]->ToDb.reset();
    player.Pool->DelVars = {"b"};

    const auto copy = Convert::ToMapObjectInfo(player);
    player.Pool->AllVars["a"]->Var = int64_t{1};

    // The copied variable still has the default value.
    EXPECT_EQ(copy->Object->Pool->GetVar("a"), VarObj().Var);
    EXPECT_FALSE(copy->Object->Pool->AllVars["a"]->ToDb);
    EXPECT_EQ(copy->Position(), engine::Vector3::Zero());
    EXPECT_EQ(copy->ToString(), "\r\n[ObjectInfo]: Name:MeVarPool:[AllVars]: a\r\n[DelVars]: b");
}

TEST(Records, VehicleIsCopiedWithAPositionEvenIfItHasNone) {
    EXPECT_FALSE(Convert::ToVehicleBindInfo(nullptr));
    EXPECT_TRUE(Convert::ToVehicleBindInfo(std::make_shared<VehicleBindInfo>())->RelativeTransInfo);
}

TEST(Records, TaskIsCopiedToItsMessage) {
    EXPECT_FALSE(Convert::ToMsgTask(nullptr));

    const auto task = std::make_shared<Defines::Task>();
    task->TaskFrozens = {{9, -1}};
    task->TaskDones = {3, 2};
    task->TaskDoings.push_back(std::make_shared<Defines::TaskDoing>());
    task->TaskDoings[0]->TaskStatus = Defines::TaskStatus::Committing;
    task->TaskDoings[0]->MapConditions = {{1, 2}};
    const auto message = Convert::ToMsgTask(task);

    EXPECT_EQ(message->maptaskfrozens().at(9), -1);
    EXPECT_THAT(message->arrmsgtaskdones(), ElementsAre(3, 2));
    EXPECT_EQ(message->arrmsgtaskdels_size(), 0);
    const auto& doing = message->arrmsgtaskdoings(0);
    EXPECT_EQ(doing.ntaskstatus(), Vask::GameObject::EnumTaskStatus_Committing);
    // The message has this field even though the record doesn't set it.
    EXPECT_TRUE(doing.has_bnew());
    EXPECT_EQ(doing.mapconditions().at(1), 2u);
}

TEST(Records, RewardsOfActivityAreCopiedToItsMessage) {
    const auto activity = std::make_shared<Defines::Activity>();
    activity->ActivityDoing.push_back(std::make_shared<Defines::ActivityDoing>());
    activity->ActivityDoing[0]->MapRewards = {{4, true}};

    EXPECT_TRUE(Convert::ToMsgTaskActivity(activity)->arr_activity_doing(0).map_rewards().at(4));
}

// --- Records as JSON

TEST(Records, MapsOfNpcAreWrittenAsJsonObjects) {
    NpcInfo npc;
    npc.Char = std::make_shared<CharInfo>();
    npc.Char->MapObj = std::make_shared<MapObjectInfo>();
    npc.Char->MapObj->SubTransInfo.Set(2, std::make_shared<TransformInfo>());
    auto object = npc.Char->MapObj->Object = std::make_shared<ObjectInfo>();
    object->Pool = std::make_shared<VarPool>();
    // The variable "t" is a table, in which the number -4 stands for true.
    const auto table = std::make_shared<VarTable>();
    table->NumberVars.Set(-4, true);
    object->Pool->AllVars["t"] =
        std::make_shared<VarObj>(table, /*toOwnerClient=*/true, /*toOtherClient=*/false, /*toDb=*/true);

    const engine::JsonData json = engine::ToJson(npc);

    const engine::JsonData& place = json.At("Char").At("MapObj");
    EXPECT_TRUE(place.At("SubTransInfo").At("2").Has("Position"));
    const engine::JsonData& variable = place.At("Object").At("Pool").At("AllVars").At("t");
    EXPECT_FALSE(variable.At("ToOtherClient").AsBool());
    EXPECT_TRUE(variable.At("Var").At("NumberVars").At("-4").AsBool());
}

TEST(Records, ItemsAreWrittenAsJsonUnderTheirIds) {
    PackItems items;
    items.mapUpdate[12] = std::make_shared<PackItem>();

    EXPECT_TRUE(engine::ToJson(items).At("mapUpdate").At("12").Has("strLink"));
}

// --- Records as messages of the world server

/// Converts the value to a message. Fails if it has no such form.
Proto::MsgVarAny ToMessage(const Defines::VarValue& value) {
    return *NetworkUtility::GetVarAnyToProto(value);
}

TEST(NetworkUtility, VariableIsTheSameAfterConversionToMessageAndBack) {
    EXPECT_EQ(ToMessage(7).etype(), Proto::EnumVarType::Number);
    for (const Defines::VarValue& value :
         {Defines::VarValue(int64_t{7}), Defines::VarValue(true), Defines::VarValue(std::string("抱歉"))}) {
        EXPECT_EQ(NetworkUtility::ToObject(ToMessage(value)), value);
    }
    // A float comes back as a double.
    EXPECT_EQ(NetworkUtility::ToObject(NetworkUtility::GetVarAnyToProto(0.5f)), Defines::VarValue(0.5));

    const auto pair = std::make_shared<Defines::VarPair>(int64_t{1}, false);
    const auto back = std::get<std::shared_ptr<Defines::VarPair>>(NetworkUtility::ToObject(ToMessage(pair)));
    EXPECT_EQ(back->Key, pair->Key);
    EXPECT_EQ(back->Value, pair->Value);
}

TEST(NetworkUtility, DoublesAndEmptyValuesHaveNoMessage) {
    EXPECT_FALSE(NetworkUtility::GetVarAnyToProto(0.5));
    EXPECT_FALSE(NetworkUtility::GetVarAnyToProto({}));
}

TEST(NetworkUtility, ObjectIsTheSameAfterConversionToMessageAndBack) {
    ObjectInfo object{5, "Lamp", std::make_shared<VarPool>()};
    object.Pool->AllVars["a"] = std::make_shared<VarObj>(int64_t{3}, true, false, true);
    object.Pool->AllVars["a"]->ToDb.reset();
    object.Pool->DelVars = {"b"};

    const auto message = NetworkUtility::CreateGameObjectBaseToProtobuf(object, EnumGameObjectType::Npc);

    EXPECT_EQ(message.instanceid().etype(), Proto::EnumGameObjectType::Npc);
    EXPECT_EQ(Json(NetworkUtility::ToObject(message)), Json(object));
}

TEST(NetworkUtility, PlayerHasOnlyWhatItsMessageContains) {
    Proto::MsgPlayer message;
    const auto bare = NetworkUtility::ToPlayer(message);
    EXPECT_EQ(bare->headIcon, "");
    EXPECT_EQ(bare->userId, 0u);
    EXPECT_FALSE(bare->nSitNO || bare->equipment || bare->Char || bare->roleConfigs);

    // Protobuf returns the default instance for a message that is missing.
    EXPECT_FALSE(NetworkUtility::ToPlayer(Proto::MsgPlayer::default_instance()));
}

TEST(NetworkUtility, PlayerIsReadWithVehicleAndBodyParts) {
    Proto::MsgPlayer message;
    auto& character = *message.mutable_msgchar();
    character.set_bbind(true);
    character.mutable_msgbind()->mutable_msgbindid()->set_nid(8);
    // Body part 1 comes twice, and only its second entry has a position.
    auto& place = *character.mutable_msgmapobj();
    for (const int part : {1, 2, 1}) place.add_msgsubposdirs()->set_bodypart(Proto::EnumBodyPart(part));
    *place.mutable_msgsubposdirs(2)->mutable_msgposdir() = NetworkUtility::GetMsgPosDir({1, 2, 3}, {});

    const auto player = NetworkUtility::ToPlayer(message);

    EXPECT_TRUE(player->Char->IsBindVehicle);
    EXPECT_EQ(player->Char->BindInfo->Id, 8u);
    EXPECT_EQ(player->Char->MapObj->SubTransInfo.Count(), 2u);
    EXPECT_EQ(player->Char->MapObj->SubTransInfo.At(1)->Position, engine::Vector3(1, 2, 3));
    // The message has no position for the player itself.
    EXPECT_EQ(player->Char->MapObj->Position(), engine::Vector3::Zero());
}

// --- Texts and structures as bytes

TEST(NetworkUtility, TextIsTheSameAfterCompression) {
    const auto packed = NetworkUtility::CompressString("脸 face");
    EXPECT_EQ(NetworkUtility::DecompressString({reinterpret_cast<const char*>(packed.data()), packed.size()}),
              "脸 face");

    // No text has no bytes, whether it's empty or missing.
    EXPECT_TRUE(NetworkUtility::CompressString("").empty());
    EXPECT_TRUE(NetworkUtility::CompressString(std::nullopt).empty());
}

TEST(NetworkUtility, DamagedCompressedTextThrows) {
    EXPECT_THROW(NetworkUtility::Decompress("no"), std::exception);
}

TEST(NetworkUtility, StructIsReadFromBytesOnlyIfItFits) {
    struct Step {
        int32_t a;
        float b;
    };
    // The struct begins behind one other byte.
    NetworkUtility::Bytes bytes = NetworkUtility::StructToBytes(Step{7, 0.5f});
    bytes.insert(bytes.begin(), 0);

    EXPECT_EQ(NetworkUtility::ByteToStruct<Step>(bytes, 1)->b, 0.5f);
    for (const int start : {-1, 2, 100, INT32_MAX}) {
        EXPECT_FALSE(NetworkUtility::ByteToStruct<Step>(bytes, start)) << "start at byte " << start;
    }
}

}  // namespace
