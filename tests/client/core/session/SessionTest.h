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

/// The facade on a scene object, the world played by the fake library, the clock stepped by hand. `heard`
/// gets a line for each session event: its name and what it brings.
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
        app.Step();
        library.TakeCalls();
    }
    void TearDown() override {
        GlobalData::Instance().Me = nullptr;
        GlobalData::Instance().mapPackItem.clear();
        world->Uninit();
        library.AnswerAll(3);
        WorldTest::TearDown();
        APPFramework::ServiceManager::ClearService();
    }

    /// What was asked of the world, without its clock.
    Lines TakeCalls() {
        Lines calls = library.TakeCalls();
        std::erase(calls, "world_get_svr_timestamp");
        return calls;
    }

    /// Messages are written as protobuf text.
    template <typename Message>
    static Message Read(const std::string& fields) {
        // Of doubled ids the client reads the one marked deprecated, and protobuf would say so each time.
        const google::protobuf::LogSilencer quiet;
        Message message;
        EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(fields, &message)) << fields;
        return message;
    }
    static std::string Player(uint64_t id, const std::string& name) {
        return engine::Format(
            "msgChar{{msgMapObj{{msgObject{{instanceID{{nID:{0} eType:Player}} strName:\"{1}\" "
            "varPool{{}}}} msgPosDir{{msgPosition{{}} msgDirection{{}}}}}} staticID:1}} cliType:1",
            id, name);
    }
    /// The server lets the own player, whose id is 5, into a space.
    void Enter(uint64_t worldId, uint64_t spaceId, const std::string& more = "") {
        library.WorldEvent(
            8, Read<QELBase::Proto::SCEnterWordSpaceUpd>(engine::Format(
                   "msgWorld{{msgObject{{instanceID{{nID:{0}}} strName:\"W\"}}}} "
                   "msgWorldSpace{{msgObject{{instanceID{{nID:{1}}} strName:\"S\" varPool{{}}}}}} "
                   "msgPlayer{{msgPlayer{{{2} msgPackItems{{}} "
                   "msgTask{{}} msgTaskActivity{{}}}}}} resourceName:\"Plaza\" {3}",
                   worldId, spaceId, Player(5, "Me"), more)));
    }
    /// A player is near, or gone.
    void Near(const std::string& fields) {
        library.WorldEvent(16, Read<QELBase::Proto::SCMsgNearbyUpd>(fields));
    }
    void ChooseRole() {
        session->GetRoleList(nullptr);
        library.Answer("world_get_role_list", 0,
                       Read<QELBase::Proto::SCRoleListRes>("arrPlayerList{" + Player(5, "Me") + "}"));
        library.TakeCalls();
    }

    /// Notes "name code text" of an answer.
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
        if (const auto player = data.Record<NetworkPlayer>()) line += " " + player->name().value_or("");
        heard.push_back(line);
    }
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
