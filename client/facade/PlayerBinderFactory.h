#pragma once

#include "client/facade/Records.h"
#include "engine/scene/SceneObject.h"

// Components that mark players, so that scripts can find them. Only scripts add these components. Unlike the
// client's own components with the same names, they do nothing else.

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
    /// If this is false, players with headsets get the same components as players with phones.
    inline static bool EnableVR = true;

    /// Marks the local player for scripts, by adding the component for the platform `Type`. Returns this
    /// component, or null if there's no object.
    static engine::Component* AddSelfPlayerBinder(engine::SceneObject* Player, EnumPlatformType Type) {
        if (!Player) return nullptr;
        if (Type == EnumPlatformType::VR && EnableVR)
            return Player->AddComponent<SelfPlayerBinder_VR>().Get();
        return Player->AddComponent<SelfPlayerBinder_MobilePhone>().Get();
    }
    /// Marks another player's avatar for scripts, in the same way.
    static engine::Component* AddOtherPlayerBinder(engine::SceneObject* Avatar, EnumPlatformType Type) {
        if (!Avatar) return nullptr;
        if (Type == EnumPlatformType::VR && EnableVR)
            return Avatar->AddComponent<OtherPlayerBinder_VR>().Get();
        return Avatar->AddComponent<OtherPlayerBinder_MobilePhone>().Get();
    }
};

}  // namespace Telvo::VR::Vask
