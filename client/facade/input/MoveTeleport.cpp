#include "client/facade/input/MoveTeleport.h"

#include "client/framework/LoggerUtils.h"
#include "engine/scene/Scenes.h"

namespace Telvo::VR {

namespace {

engine::Ref<MoveTeleport>& Last() {
    static engine::Ref<MoveTeleport> last;
    return last;
}

}  // namespace

engine::Maybe<MoveTeleport> MoveTeleport::instance() {
    if (!Last()) Last() = engine::Scenes::Get().FindFirst<MoveTeleport>();
    return Last().Get();
}

void MoveTeleport::OnCreated() {
    using namespace boost::describe;
    Last() = this;
    // It may stand on this very object.
    internalMoveTeleport = engine::Scenes::Get().FindFirst<Kit::MoveTeleport>();
    // The rig's teleport wakes up only with its settings.
    Owner().SetActive(false);
    if (!internalMoveTeleport) internalMoveTeleport = Owner().AddComponent<Kit::MoveTeleport>();
    if (!internalMoveTeleport) {
        APPFramework::Utility::LoggerUtils::LogError("=========internalMoveTeleport is null",
                                                     "internalMoveTeleport");
        return;
    }
    Kit::TeleportSettings& kit = *internalMoveTeleport;
    boost::mp11::mp_for_each<describe_members<Kit::TeleportSettings, mod_public>>(
        [&](auto member) { kit.*member.pointer = this->*member.pointer; });
    kit.floorFixupMaximumTraceDistance = 1;
    kit.teleportLerpOn = false;
    Owner().SetActive(true);
}

}  // namespace Telvo::VR
