#include "bench/Benchmark.h"
#include "client/protocol/Messages.h"
#include "client/protocol/world_protocal_define.pb.h"
#include "client/world/native/DataParser.h"
#include "client/world/replica/WorldContext.h"

namespace {

namespace proto = QELBase::Proto;
namespace object = QELBase::Proto::GameObject;
using namespace Telvo::Zuzi::QEL::World;
using Core::WorldContext;

constexpr int Residents = 1000;

/// Returns the server's message about a resident (a character that the server controls) who is walking.
/// `step` changes the position and the animation.
object::MsgAnyMapObject Resident(int id, int step) {
    object::MsgAnyMapObject any;
    object::MsgPlayer& player = *any.mutable_msgplayer();
    object::MsgGameMapObject& map = *player.mutable_msgchar()->mutable_msgmapobj();
    object::MsgGameObjectBase& header = *map.mutable_msgobject();
    header.mutable_instanceid()->set_nid(1000 + id);
    header.mutable_instanceid()->set_etype(object::Player);
    header.set_strname("Resident " + std::to_string(id));
    const auto setVariable = [&](const char* name, const std::string& text) {
        object::MsgVarString value;
        value.set_strval(text);
        auto& variable = *(*header.mutable_varpool()->mutable_mapallvars())[name].mutable_anyvar();
        variable.set_etype(object::String);
        variable.set_byval(value.SerializeAsString());
    };
    setVariable("usr.basic_state", "walking");
    setVariable("usr.avatar_animation", step % 2 ? "walk" : "turn");
    setVariable("player_all_gears_status", R"({"hat":3})");
    map.mutable_msgposdir()->mutable_msgposition()->set_x(static_cast<float>(id + step));
    map.mutable_msgposdir()->mutable_msgposition()->set_z(12.5f);
    map.mutable_msgposdir()->mutable_msgdirection()->set_y(90);
    player.mutable_msgchar()->set_staticid(7);
    player.set_clitype(1);
    player.set_facemodeid(2);
    player.set_nuserid(1000 + id);
    player.set_equipment(R"({"coat":101,"shoes":204})");
    return any;
}

/// Returns the server's message about all residents.
std::string Update(int step) {
    proto::SCMsgNearbyUpd update;
    for (int id = 0; id < Residents; ++id) {
        update.add_bytesaddorupdobjs(Resident(id, step).SerializeAsString());
    }
    return update.SerializeAsString();
}

/// Parses an update and all messages in it, and does nothing else.
void ParseAll(const std::string& bytes) {
    const auto update = proto::Parse<proto::SCMsgNearbyUpd>(bytes);
    for (const std::string& entry : update->bytesaddorupdobjs()) {
        const auto any = proto::Parse<object::MsgAnyMapObject>(entry);
        const auto& header = any->msgplayer().msgchar().msgmapobj().msgobject();
        for (const auto& [name, variable] : header.varpool().mapallvars()) {
            bench::DoNotOptimise(proto::Parse<object::MsgVarString>(variable.anyvar().byval()));
        }
    }
}

/// Returns a message for each resident, which tells that they walk.
std::vector<std::string> Walks() {
    std::vector<std::string> walks;
    for (int id = 0; id < Residents; ++id) {
        proto::CSCliPlayerWalkReq walk;
        walk.mutable_msgplayerid()->set_nid(1000 + id);
        walk.mutable_msgplayerid()->set_etype(object::Player);
        walk.mutable_msgdir()->set_y(90);
        walk.mutable_msgstartpos()->set_x(3);
        walk.mutable_msgendpos()->set_x(4);
        walks.push_back(walk.SerializeAsString());
    }
    return walks;
}

/// Parses a message as the world service does.
template <typename Message>
std::shared_ptr<Message> Receive(const std::string& bytes) {
    std::shared_ptr<Message> message;
    Core::Utils::DataParser::Parse(bytes.data(), static_cast<int32_t>(bytes.size()), message);
    return message;
}

/// Returns an event list that subscribes to some events of each new player, as avatars in the scene do.
/// Counts the events in `heard`.
Protocol::WorldEventList Listeners(int64_t& heard) {
    const auto count = [&heard](auto&&...) { ++heard; };
    Protocol::WorldEventList worldEvent;
    worldEvent +=
        [=](Protocol::WorldEventType, Protocol::WorldErrorCode, int32_t, const engine::Payload& data) {
            const auto player = data.GetShared<Protocol::PlayerInfo>();
            player->OnMove += count;
            player->OnAnimationChanged += count;
            player->OnAttributeChanged += count;
            player->OnGearsChanged += count;
        };
    return worldEvent;
}

// Compares the client's whole work for an update about 1,000 nearby players with only parsing it.
const bench::Benchmark nearby("nearby", [] {
    const std::string updates[] = {Update(0), Update(1)};
    const auto parseAll = [&] { ParseAll(updates[0]); };
    int64_t heard = 0;
    const auto worldEvent = Listeners(heard);
    WorldContext world;
    const auto apply = [&](const std::string& bytes) {
        world.SolveNearByUpd(*Receive<proto::SCMsgNearbyUpd>(bytes), worldEvent);
    };

    const auto enter = [&] {
        world.ClearNearby();
        apply(updates[0]);
    };
    bench::Compare("nearby-enter", 3, enter, parseAll);
    int step = 0;
    bench::Compare(
        "nearby-change", 3, [&] { apply(updates[++step % 2]); }, parseAll);

    const auto walks = Walks();
    bench::Compare(
        "nearby-walk", 3,
        [&] {
            for (const auto& walk : walks) world.SolvePlayerWalk(*Receive<proto::CSCliPlayerWalkReq>(walk));
        },
        [&] {
            for (const auto& walk : walks)
                bench::DoNotOptimise(proto::Parse<proto::CSCliPlayerWalkReq>(walk));
        });
    bench::DoNotOptimise(heard);
});

}  // namespace
