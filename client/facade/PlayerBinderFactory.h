#pragma once

#include "client/facade/Records.h"
#include "engine/scene/SceneObject.h"

// Marks that scripts put on players and look for. What moves a player is the session's business.

inline namespace OwnSymbols {

class OtherPlayerBinder : public engine::Component {
    BOOST_DESCRIBE_CLASS(OtherPlayerBinder, (engine::Component), (), (), ())
};
class OtherPlayerBinder_VR : public OtherPlayerBinder {
    BOOST_DESCRIBE_CLASS(OtherPlayerBinder_VR, (OtherPlayerBinder), (), (), ())
};

}  // namespace OwnSymbols

namespace Telvo::VR::Vask {

class SelfPlayerBinder_VR : public engine::Component {
    BOOST_DESCRIBE_CLASS(SelfPlayerBinder_VR, (engine::Component), (), (), ())
};
class SelfPlayerBinder_MobilePhone : public engine::Component {
    BOOST_DESCRIBE_CLASS(SelfPlayerBinder_MobilePhone, (engine::Component), (), (), ())
};
class OtherPlayerBinder_MobilePhone : public OtherPlayerBinder {
    BOOST_DESCRIBE_CLASS(OtherPlayerBinder_MobilePhone, (OtherPlayerBinder), (), (), ())
};

struct PlayerBinderFactory {
    inline static bool EnableVR = true;

    /// None for no object.
    static engine::Component* AddSelfPlayerBinder(engine::SceneObject* Player, EnumPlatformType Type) {
        if (!Player) return nullptr;
        if (Type == EnumPlatformType::VR && EnableVR)
            return Player->AddComponent<SelfPlayerBinder_VR>().Get();
        return Player->AddComponent<SelfPlayerBinder_MobilePhone>().Get();
    }
    static engine::Component* AddOtherPlayerBinder(engine::SceneObject* Avatar, EnumPlatformType Type) {
        if (!Avatar) return nullptr;
        if (Type == EnumPlatformType::VR && EnableVR)
            return Avatar->AddComponent<OtherPlayerBinder_VR>().Get();
        return Avatar->AddComponent<OtherPlayerBinder_MobilePhone>().Get();
    }
};

}  // namespace Telvo::VR::Vask
