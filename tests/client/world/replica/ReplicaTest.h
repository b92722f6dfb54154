#pragma once

#include <google/protobuf/stubs/logging.h>
#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

#include "client/protocol/world_protocal_define.pb.h"
#include "client/world/replica/NpcInfo.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/base/Log.h"

using Lines = std::vector<std::string>;

/// Fixture for PlayerInfo and NpcInfo, the client's records of what the server has sent about players and
/// NPCs. Messages are written as protobuf text. `heard` gets a line for each event of a record.
class ReplicaTest : public testing::Test {
protected:
    using Text = std::string;

    ReplicaTest() {
        m_sink = engine::Logger::Shared().SetSink(
            [this](engine::Severity, std::string_view line) { errors.emplace_back(line); });
    }
    ~ReplicaTest() override { engine::Logger::Shared().SetSink(m_sink); }

    /// Parses a message from protobuf text. If a field comes twice, the second one is merged into the first
    /// one or replaces it.
    template <typename Message>
    static Message Read(const Text& fields) {
        // Some messages have two fields for the same id, and the client reads the deprecated one. Silence the
        // warning that protobuf would log about that each time.
        const google::protobuf::LogSilencer quiet;
        Message message;
        EXPECT_TRUE(google::protobuf::TextFormat::MergeFromString(fields, &message)) << fields;
        return message;
    }

    // The next three functions return a variable as text, for use inside "varPool{}".
    static Text Var(const Text& name, const Text& value) {
        QELBase::Proto::GameObject::MsgVarString packed;
        packed.set_strval(value);
        return Var(name, QELBase::Proto::GameObject::String, packed);
    }
    static Text Var(const Text& name, int64_t value) {
        QELBase::Proto::GameObject::MsgVarNumber packed;
        packed.set_i64val(value);
        return Var(name, QELBase::Proto::GameObject::Number, packed);
    }
    static Text Var(const Text& name, QELBase::Proto::GameObject::EnumVarType kind,
                    const google::protobuf::Message& packed) {
        QELBase::Proto::GameObject::MsgVarPool pool;
        auto& value = *(*pool.mutable_mapallvars())[name].mutable_anyvar();
        value.set_etype(kind);
        value.set_byval(packed.SerializeAsString());
        return pool.ShortDebugString() + " ";
    }

    // The next four functions put fields into the inner messages of a player or an NPC.
    static Text Header(const Text& fields) { return "msgChar{msgMapObj{msgObject{" + fields + "}}}"; }
    static Text Variables(const Text& fields) { return Header("varPool{" + fields + "}"); }
    static Text Place(const Text& fields) { return "msgChar{msgMapObj{msgPosDir{" + fields + "}}}"; }
    static Text Id(uint64_t id) { return Header("instanceID{nID:" + std::to_string(id) + "}"); }

    void Listen(Telvo::Zuzi::QEL::World::Protocol::Defines::PlayerInfo& player);
    void Listen(Telvo::Zuzi::QEL::World::Protocol::Defines::NpcInfo& npc);

    Lines TakeHeard() { return std::exchange(heard, {}); }
    Lines TakeErrors() { return std::exchange(errors, {}); }

    Lines heard, errors;

private:
    engine::Logger::Sink m_sink;
};
