#pragma once

#include "client/core/Message.h"
#include "client/core/objects/NetworkAvatar.h"
#include "client/core/objects/NetworkNpc.h"
#include "engine/scene/FieldValues.h"
#include "tests/client/core/session/SessionTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::Quaternion;
using engine::SceneObject;
using engine::Vector3;

/// Returns a text like "1.5 0 -3", rounded to thousandths.
inline std::string Round(Vector3 v) {
    const auto round = [](float value) { return std::round(value * 1000) / 1000 + 0.0f; };
    return engine::Format("{0} {1} {2}", round(v.x), round(v.y), round(v.z));
}

/// Fixture for networked objects in a space. There are none yet, and there's no local player. `posted` gets a
/// line for each message to the server that objects post on the bus, such as "NPC 9 #setOwner": the object's
/// kind and id, and the command.
class ObjectTest : public SessionTest {
protected:
    ObjectTest() {
        session->SetCurrentState(NetworkManager::State::EnterSpace);
        auto& bus = engine::MessageBus::Get();
        bus.Subscribe(
            Message::Type::SyncObject,
            [this](const auto& sync) {
                const bool isNpc = sync->objectType == EnumGameObjectType::Npc;
                posted.push_back(engine::Format("{0} {1} {2}", isNpc ? "NPC" : "other", sync->id, sync->cmd));
                respond = sync->response;
            },
            true);
        bus.Subscribe(
            Message::Type::SyncPlayerPose,
            [this](const auto& pose) {
                constexpr const char* Parts[] = {"unknown", "left hand", "right hand", "head"};
                posted.push_back(engine::Format("{0} at {1} turned {2}", Parts[pose->partId],
                                                Round(pose->position), Round(pose->direction)));
            },
            true);
        bus.Subscribe(
            Message::Type::MovePlayer,
            [this](const auto& move) {
                posted.push_back(engine::Format("player {0} walks{1} to {2} and faces {3}", move->playerId,
                                                move->IsRelativeMove ? " on a vehicle" : "",
                                                Round(move->position), Round(move->rotation)));
            },
            true);
    }
    Lines TakePosted() { return std::exchange(posted, {}); }

    void SetLocalPlayer(uint64_t id) { GlobalData::Instance().Me = std::make_shared<NetworkPlayer>(id); }
    template <typename T = NetworkObject>
    static T* CreateObject(uint64_t id, Vector3 place = {}) {
        const auto object = SceneObject::Create("Thing")->AddComponent<T>();
        object->Id = id;
        object->Transform().SetPosition(place);
        return object;
    }
    void RunFor(double seconds) {
        constexpr int FramesASecond = 100;
        for (int i = 0; i < std::lround(seconds * FramesASecond); ++i) app.RunFrame(1.0 / FramesASecond);
    }

    Lines posted;
    /// Responds to the last command.
    Message::TextResponse respond;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
