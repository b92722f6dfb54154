#pragma once

#include <cstdint>

namespace engine {
class Component;
class SceneObject;
}  // namespace engine

namespace Telvo::Zuzi::QEL::MetaCore {

enum class EnumPlatformType : int32_t;

/// Gives a player's avatar what watches or moves it.
class PlayerBinderFactory {
public:
    /// Without it players with a headset are treated like those on phones.
    static inline bool EnableVR = true;

    /// For the own player's rig, by this device. None without a rig.
    static engine::Component* AddSelfPlayerBinder(engine::SceneObject* Player, EnumPlatformType Type);
    /// For the avatar of somebody else, by that player's device. None without an avatar.
    static engine::Component* AddOtherPlayerBinder(engine::SceneObject* Avatar, EnumPlatformType Type);
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
