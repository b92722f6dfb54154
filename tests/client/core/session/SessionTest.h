#pragma once

#include <google/protobuf/stubs/logging.h>
#include <google/protobuf/text_format.h>

#include "client/core/GlobalData.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/NetworkManager.h"
#include "client/protocol/world_protocal_define.pb.h"
#include "client/world/Assembly.h"
#include "client/world/protocol/IWorldService.h"
#include "engine/base/Settings.h"
#include "engine/scene/Application.h"
#include "tests/client/world/WorldTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Fixture with a NetworkManager that talks to a fake of the native library for the world server. It isn't
/// connected, and no role is chosen. The clock only advances in app.RunFrame(). `heard` gets a line for each
/// NetworkEvent: its name, and the text or the player's name that it brings.
class SessionTest : public WorldTest {
protected:
    SessionTest() {
        engine::Settings::Get().data = testing::TempDir() + "ostrel-session";
        app.clock.SetManual();
        library.timestamp = 1'700'000'000'999;
        APPFramework::ServiceManager::RegisterServiceByAssembly(QEL::World::WorldServices());
        world = APPFramework::ServiceManager::Get<QEL::World::Protocol::IWorldService>();
        world->Init();
        session = engine::SceneObject::Create("Client")->AddComponent<NetworkManager>();
        session->AddListener([this](NetworkEvent e, const engine::Payload& data) { Hear(e, data); });
        app.RunFrame();
        library.TakeCalls();
    }
    void TearDown() override {
        GlobalData::Instance().Me = nullptr;
        GlobalData::Instance().mapPackItem.clear();
        world->Uninit();
        library.AnswerAll(Failure);
        WorldTest::TearDown();
        APPFramework::ServiceManager::ClearService();
    }

    /// Returns the world library's calls since the last TakeWorldCalls(), except those for the server's time.
    Lines TakeWorldCalls() {
        Lines calls = library.TakeCalls();
        std::erase(calls, "world_get_svr_timestamp");
        return calls;
    }

    /// Parses a message from protobuf text.
    template <typename Message>
    static Message Read(const std::string& fields) {
        // Some messages have two fields for the same id, and the client reads the deprecated one. Silence the
        // warning that protobuf would log about that each time.
        const google::protobuf::LogSilencer quiet;
        Message message;
        EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(fields, &message)) << fields;
        return message;
    }
    /// Returns the fields of a player's message as protobuf text.
    static std::string PlayerFields(uint64_t id, const std::string& name) {
        return engine::Format(
            "msgChar{{msgMapObj{{msgObject{{instanceID{{nID:{0} eType:Player}} strName:\"{1}\" "
            "varPool{{}}}} msgPosDir{{msgPosition{{}} msgDirection{{}}}}}} staticID:1}} cliType:1",
            id, name);
    }
    /// Sends an event of the server.
    void SendEvent(Defines::WorldEventType type, const FakeLibrary::Bytes& bytes = {}, int32_t errorCode = 0,
                   int32_t detail = 0) {
        library.SendWorldEvent(static_cast<int32_t>(type), bytes, errorCode, detail);
    }
    /// Sends the server's event that the local player, id 5, has entered a space.
    void EnterSpace(uint64_t worldId, uint64_t spaceId) {
        SendEvent(Defines::WorldEventType::ENTER_WORLD_SUCCESS,
                  Read<QELBase::Proto::SCEnterWordSpaceUpd>(engine::Format(
                      "msgWorld{{msgObject{{instanceID{{nID:{0}}} strName:\"W\"}}}} "
                      "msgWorldSpace{{msgObject{{instanceID{{nID:{1}}} strName:\"S\" varPool{{}}}}}} "
                      "msgPlayer{{msgPlayer{{{2} msgPackItems{{}} "
                      "msgTask{{}} msgTaskActivity{{}}}}}} resourceName:\"Plaza\"",
                      worldId, spaceId, PlayerFields(5, "Me"))));
    }
    /// Sends the server's event about players and objects nearby: who has appeared, changed or left.
    void SendNearby(const std::string& fields) {
        SendEvent(Defines::WorldEventType::NEARBY_UPD, Read<QELBase::Proto::SCMsgNearbyUpd>(fields));
    }
    /// Makes "Me", id 5, the user's role, without which the user can't enter a world.
    void ChooseRole() {
        session->GetRoleList(nullptr);
        library.Answer("world_get_role_list", Success,
                       Read<QELBase::Proto::SCRoleListRes>("arrPlayerList{" + PlayerFields(5, "Me") + "}"));
        library.TakeCalls();
    }

    /// Returns a callback that adds "NAME CODE TEXT" to `heard`.
    NetworkManager::Answer NoteAnswer(const std::string& name) {
        return [this, name](NetworkErrorCode code, const Text& text) {
            heard.push_back(engine::Format("{0} {1} {2}", name, code, text.value_or("none")));
        };
    }

    engine::Application app;
    std::shared_ptr<QEL::World::Protocol::IWorldService> world;
    NetworkManager* session = nullptr;

private:
    void Hear(NetworkEvent e, const engine::Payload& data) {
        std::string line = engine::EnumName(e);
        if (const auto* text = data.Get<std::string>(); text && !text->empty()) line += " " + *text;
        if (const auto player = data.GetShared<NetworkPlayer>()) line += " " + player->name().value_or("");
        heard.push_back(line);
    }
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
