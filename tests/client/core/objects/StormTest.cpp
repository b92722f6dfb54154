#include <google/protobuf/unknown_field_set.h>

#include <bit>
#include <random>

#include "client/core/objects/NetworkSetting.h"
#include "engine/physics/Physics.h"
#include "tests/client/core/objects/ObjectTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace Proto = QELBase::Proto;

/// Damages messages in ways that no server would. They can still be parsed, but numbers and texts are
/// different, and fields are missing or come twice.
class Storm {
public:
    std::string Damage(const std::string& bytes) {
        google::protobuf::UnknownFieldSet fields, damaged;
        if (bytes.empty() || !fields.ParseFromString(bytes))
            return Pick<std::string>({bytes, "", "[{}]", "1e99", "{"});
        for (int i = 0; i < fields.field_count(); ++i) {
            const auto& field = fields.field(i);
            const int count = Pick({1, 1, 1, 1, 1, 1, 1, 1, 0, 2});
            for (int copy = 0; copy < count; ++copy) Add(damaged, field, Pick({true, false, false, false}));
        }
        std::string text;
        damaged.SerializeToString(&text);
        return text;
    }
    template <typename T>
    T Pick(std::initializer_list<T> choices) {
        return choices.begin()[m_random() % choices.size()];
    }

private:
    void Add(google::protobuf::UnknownFieldSet& to, const google::protobuf::UnknownField& field, bool other) {
        using Field = google::protobuf::UnknownField;
        const int number = field.number();
        if (field.type() == Field::TYPE_LENGTH_DELIMITED)
            to.AddLengthDelimited(number, Damage(field.length_delimited()));
        else if (!other)
            to.AddField(field);
        else if (field.type() == Field::TYPE_VARINT)
            to.AddVarint(number, Pick({0ul, 1ul, 2ul, 3ul, 4ul, 5ul, 6ul, 9ul, 513ul, 528ul, 1ul << 31,
                                       1ul << 63, ~0ul}));
        else if (field.type() == Field::TYPE_FIXED32)
            to.AddFixed32(number, std::bit_cast<uint32_t>(Pick({0.f, 1e9f, 3e38f, -INFINITY, NAN})));
        else if (field.type() == Field::TYPE_FIXED64)
            to.AddFixed64(number, std::bit_cast<uint64_t>(Pick({0.0, -1.0, 1e19, 1e39, 1e300, double(NAN)})));
    }

    // Random generator for the damage. Its seed is the same in each run, except with --gtest_shuffle.
    std::mt19937 m_random{static_cast<uint32_t>(testing::UnitTest::GetInstance()->random_seed())};
};

/// Fixture in which each player gets an avatar at once. There are templates for NPCs with the static id 10
/// and the skins 0 and 5.
class StormTest : public ObjectTest {
protected:
    StormTest() {
        engine::physics::Start(app);
        for (const int skin : {0, 5}) {
            NetworkSettingGlobal::Instance()->ObjectPrefabsDict[{10, skin}] =
                engine::Asset<engine::Template>::Make(
                    engine::JsonData::Parse(engine::Format(
                        R"({{"name":"Npc","components":[{{"type":"{0}"}},{{"type":"engine.BoxCollider"}}]}})",
                        engine::ComponentType::Register<NetworkObject>().Name())),
                    "test");
        }
        session->onCustomInstantiatePlayerAvatar = [](uint64_t, auto callback) {
            SceneObject* avatar = SceneObject::Create("Avatar");
            avatar->AddComponent<NetworkAvatar>();
            callback(avatar);
        };
    }

    /// Returns variables of all kinds that the client reads.
    static Proto::GameObject::MsgVarPool Variables() {
        namespace Object = Proto::GameObject;
        Object::MsgVarPool pool;
        const auto add = [&](const char* name, Object::EnumVarType kind, const auto& value) {
            Object::MsgVarAny& any = *(*pool.mutable_mapallvars())[name].mutable_anyvar();
            any.set_etype(kind);
            any.set_byval(value.SerializeAsString());
        };
        Object::MsgVarFloat size;
        size.set_fval(2);
        Object::MsgVarString text;
        text.set_strval("5");
        Object::MsgVarNumber number;
        number.set_i64val(5);
        Object::MsgVarPair pair;
        add("usr.scale", Object::Float, size);
        for (const char* name : {"npc.avatar_id", "usr.shape_shift.avatar_id", "usr.shape_shift.param",
                                 "player.personal_copy.all_list", "usr.basic_state"})
            add(name, Object::String, text);
        add("user.forbidchat.unforbid_time", Object::Number, number);
        *pair.mutable_anykey() = *pair.mutable_anyval() = pool.mapallvars().at("usr.scale").anyvar();
        add("pair", Object::Pair, pair);
        return pool;
    }
    /// Returns an undamaged response to a request for the user's roles.
    static std::string CreateRoleList() {
        return Read<Proto::SCRoleListRes>("arrPlayerList{" + PlayerFields(5, "Me") +
                                          "} modelConfig:\"[{\\\"id\\\":1}]\"")
            .SerializeAsString();
    }
    /// Casts a ray, for which the physics read the positions and sizes of all colliders.
    static void ReadColliders() {
        engine::RayHit hit;
        engine::physics::Raycast({{0, 5, 0}, {0, -1, 0}}, hit);
    }
    /// Returns undamaged world events, as the server would send them: each event's type and its message.
    static std::vector<std::pair<Defines::WorldEventType, std::string>> CreateEvents() {
        const std::string place = "msgPosDir{msgPosition{x:1 y:2 z:3} msgDirection{x:1 y:90 z:1}}";
        const std::string player =
            engine::ReplaceAll(PlayerFields(6, "Ann"), "msgPosDir{msgPosition{} msgDirection{}}", place);
        const std::string npc = "msgChar{msgMapObj{msgObject{instanceID{nID:9 eType:Npc}} " + place +
                                "} staticID:10 msgClientFunctions{strName:\"f\"}} ownerID{nID:5}";
        auto nearby = Read<Proto::SCMsgNearbyUpd>(
            "arrDelIDs{nID:6 eType:Player} arrDelIDs{nID:9 eType:Npc} "
            "arrAddOrUpdObjs{msgPlayer{" +
            player + "}} arrAddOrUpdObjs{msgNpc{" + npc + "}}");
        auto entry = Read<Proto::SCEnterWordSpaceUpd>(
            "msgWorld{msgObject{instanceID{nID:1} strName:\"W\"}} "
            "msgWorldSpace{msgObject{instanceID{nID:2 eType:Copy} strName:\"S\"}} msgPlayer{msgPlayer{" +
            player +
            " mapCurrency{key:1 value{nID:1 nNum:7}} msgPackItems{mapPackItems{key:1 value{nID:1}}} "
            "msgTask{arrMsgTaskDoings{nTaskID:1}} msgTaskActivity{arr_activity_doing{id:1}}}} "
            "resourceName:\"Plaza\"");
        const auto addVariables = [](auto* object) { *object->mutable_varpool() = Variables(); };
        addVariables(nearby.mutable_arraddorupdobjs(0)
                         ->mutable_msgplayer()
                         ->mutable_msgchar()
                         ->mutable_msgmapobj()
                         ->mutable_msgobject());
        addVariables(nearby.mutable_arraddorupdobjs(1)
                         ->mutable_msgnpc()
                         ->mutable_msgchar()
                         ->mutable_msgmapobj()
                         ->mutable_msgobject());
        addVariables(entry.mutable_msgplayer()
                         ->mutable_msgplayer()
                         ->mutable_msgchar()
                         ->mutable_msgmapobj()
                         ->mutable_msgobject());
        addVariables(entry.mutable_msgworldspace()->mutable_msgobject());
        auto packed = nearby;
        for (const auto& object : nearby.arraddorupdobjs())
            packed.add_bytesaddorupdobjs(object.SerializeAsString());
        Proto::SCMsgSelfChangeUpd self;
        *self.mutable_player() = entry.msgplayer().msgplayer();
        Proto::SCMsgSpaceChangeUpd space;
        *space.mutable_msgworldspace() = entry.msgworldspace();
        using enum Defines::WorldEventType;
        return {
            {NEARBY_UPD, nearby.SerializeAsString()},
            {NEARBY_UPD, packed.SerializeAsString()},
            {ENTER_WORLD_SUCCESS, entry.SerializeAsString()},
            {SELF_CHANGE_UPD, self.SerializeAsString()},
            {SPACE_CHANGE_UPD, space.SerializeAsString()},
            {INTERACTION_UPD,
             Read<Proto::SCInteractionUpd>("dstIDs{nID:9 eType:Npc} strCmd:\"wave\"").SerializeAsString()},
            {CLI_PLAYER_WALK_UPD, Read<Proto::CSCliPlayerWalkReq>(
                                      "msgPlayerID{nID:6} msgDir{y:90} msgStartPos{x:1} msgEndPos{x:2}")
                                      .SerializeAsString()},
            {CLI_BODY_PART_CHG_UPD,
             Read<Proto::CSCliBodyPartChgPosReq>("msgPlayerID{nID:6} bodyPart:2 " + place)
                 .SerializeAsString()},
            {AREA_UPD,
             Read<Proto::SCMsgAreaUpd>("msgEnterArea{nAreaID:1} msgLeaveArea:2").SerializeAsString()},
            {PACKAGE_UPD, Read<Proto::SCMsgItemChangeUpd>("item_id:1 change_num:2").SerializeAsString()},
            {CLEAR_NEAR_BY_UPD, ""}};
    }
};

TEST_F(StormTest, ClientStillReportsPlayersAfterThousandsOfDamagedMessages) {
    ChooseRole();
    Storm storm;
    const auto events = CreateEvents();
    for (int i = 0; i < 3000; ++i) {
        const auto& [type, undamaged] = events[static_cast<size_t>(i) % events.size()];
        SendEvent(type, storm.Damage(undamaged));
        ReadColliders();
        if (i % 10 == 0) app.RunFrame(0.1);

        // Also damage some responses.
        if (i % 100 == 0) {
            session->GetRoleList(nullptr);
            library.Answer("world_get_role_list", Success, storm.Damage(CreateRoleList()));
        }
    }

    // The server removes all players, and then reports a new one.
    SendEvent(Defines::WorldEventType::CLEAR_NEAR_BY_UPD);
    TakeHeard();
    SendNearby("arrAddOrUpdObjs{msgPlayer{" + PlayerFields(7, "Zoe") + "}}");
    EXPECT_EQ(TakeHeard(), Lines{"PlayerAdd Zoe"});
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
