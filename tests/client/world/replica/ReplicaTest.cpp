#include "tests/client/world/replica/ReplicaTest.h"

#include "engine/base/Text.h"

using namespace Telvo::Zuzi::QEL::World::Protocol::Defines;
using engine::Format;
using engine::Vector3;

namespace {

std::string Show(Vector3 v) { return Format("({0} {1} {2})", v.x, v.y, v.z); }

}  // namespace

void ReplicaTest::Listen(PlayerInfo& player) {
    const auto note = [this](const std::string& what) {
        return [this, what](const std::string& text) { heard.push_back(Format("{0} '{1}'", what, text)); };
    };
    const auto arrival = [this](const std::string& what) {
        return [this, what](const auto&) { heard.push_back(what); };
    };
    player.OnSitNoChanged += [this](auto seat) { heard.push_back(Format("seat {0}", *seat)); };
    player.OnAttributeChanged += [this](const auto& self) {
        heard.push_back(
            Format("name {0}, gender {1}, clothes '{2}'", *self->Name, self->Gender, self->Equipment));
    };
    player.OnTransfigurationChanged += note("shape");
    player.OnBasicstateChanged += [this, &player](const std::string& state) {
        heard.push_back(Format("state '{0}' with {1}", state, player.Pool->ToString()));
    };
    player.OnDefaultAnimationChanged += note("default animation");
    player.OnAnimationChanged += note("animation");
    player.OnPlayingAnimationChanged += [this](const std::string& id, const std::string& time) {
        heard.push_back(Format("playing '{0}' since '{1}'", id, time));
    };
    player.OnFaceChanged += [this](uint32_t mode, uint32_t version, const auto& token, const auto& surface) {
        heard.push_back(
            Format("face {0}, version {1}, token '{2}', surface '{3}'", mode, version, token, surface));
    };
    player.OnBodyChanged += [this](int32_t part, const auto& pose) {
        const char* name = part == 1 ? "left hand" : part == 2 ? "right hand" : "unknown part";
        heard.push_back(Format("{0} at {1}", name, Show(pose->Position)));
    };
    player.OnBindStatusChanged += [this](bool isBound, const auto& vehicle) {
        heard.push_back(isBound ? Format("on vehicle {0}", vehicle->Id) : "off vehicle");
    };
    player.OnMove += [this, &player](const auto& move) {
        const bool isJump = move->WalkAction == EWalkAction::JumpStart;
        EXPECT_TRUE(isJump || move->WalkAction == EWalkAction::None);
        heard.push_back(Format("{0}{1} to {2} facing {3}, record at {4}",
                               move->IsRelativeMove ? "ride" : "walk", isJump ? " with a jump" : "",
                               Show(move->EndPos), Show(move->Direction), Show(player.Position())));
    };
    player.OnCurrencyChanged += arrival("currency");
    player.OnPackageChanged += arrival("package");
    player.OnTaskChanged += arrival("tasks");
    player.OnActivityChanged += arrival("activities");
    player.OnGearsChanged += note("gears");
    player.OnRoleConfigChanged += arrival("configs");
    player.OnReceiveInteractionUpd += note("command");
}

void ReplicaTest::Listen(NpcInfo& npc) {
    npc.OnVarPoolChanged +=
        [this](const auto& pool) { heard.push_back(Format("variables {0}", pool->ToString())); };
    npc.OnClientFunctionChanegd +=
        [this](const auto& functions) { heard.push_back(Format("functions {0}", functions[0]->Name)); };
    npc.OnPositionChanged += [this](Vector3 position, Vector3 direction) {
        heard.push_back(Format("at {0} facing {1}", Show(position), Show(direction)));
    };
    npc.OnReceiveInteractionUpd +=
        [this](const std::string& command) { heard.push_back(Format("command '{0}'", command)); };
}
