#include "client/facade/input/MoveTeleport.h"

#include "client/framework/LoggerUtils.h"
#include "engine/scene/Scenes.h"

namespace Telvo::VR {

namespace {

engine::Ref<MoveTeleport>& LastCreated() {
    static engine::Ref<MoveTeleport> last;
    return last;
}

}  // namespace

engine::Maybe<MoveTeleport> MoveTeleport::instance() {
    if (!LastCreated()) LastCreated() = engine::Scenes::Get().FindFirst<MoveTeleport>();
    return LastCreated().Get();
}

/// Gives the scene's settings for teleporting to the client's own Kit::MoveTeleport, which does the
/// teleporting. Adds that component if there is none.
void MoveTeleport::OnCreated() {
    using namespace boost::describe;
    LastCreated() = this;
    // Look for the client's own MoveTeleport before this object is deactivated: it may be on this object, and
    // FindFirst() skips inactive objects.
    internalMoveTeleport = engine::Scenes::Get().FindFirst<Kit::MoveTeleport>();
    // Deactivate the object until the new Kit::MoveTeleport has its settings: the new component's OnCreated()
    // runs only when the object becomes active again.
    Owner().SetActive(false);
    if (!internalMoveTeleport) internalMoveTeleport = Owner().AddComponent<Kit::MoveTeleport>();
    if (!internalMoveTeleport) {
        APPFramework::Utility::LoggerUtils::LogError("=========internalMoveTeleport is null",
                                                     "internalMoveTeleport");
        return;
    }

    // Copy the scene's settings: all public fields of TeleportSettings, the base class of both components.
    // The two fields below always get the same values, whatever the scene has set.
    Kit::TeleportSettings& settings = *internalMoveTeleport;
    boost::mp11::mp_for_each<describe_members<Kit::TeleportSettings, mod_public>>(
        [&](auto member) { settings.*member.pointer = this->*member.pointer; });
    settings.floorFixupMaximumTraceDistance = 1;
    settings.teleportLerpOn = false;
    Owner().SetActive(true);
}

}  // namespace Telvo::VR
