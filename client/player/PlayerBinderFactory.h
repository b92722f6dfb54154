#pragma once

#include <cstdint>

namespace engine {
class Component;
class SceneObject;
}  // namespace engine

namespace Telvo::Zuzi::QEL::MetaCore {

enum class EnumPlatformType : int32_t;

/// Adds the component that connects a player with their avatar: one type for headsets, one for other devices.
class PlayerBinderFactory {
public:
    /// If false, players with a headset get the same components as players on phones.
    static inline bool EnableVR = true;

    /// Adds the component for the local player to `Player`, the object that represents the user (the rig).
    /// `Type`: kind of this device. Returns null if `Player` is null.
    static engine::Component* AddSelfPlayerBinder(engine::SceneObject* Player, EnumPlatformType Type);
    /// Adds the component for another player to `Avatar`, the object of that player's avatar. `Type`: kind of
    /// the other player's device. Returns null if `Avatar` is null.
    static engine::Component* AddOtherPlayerBinder(engine::SceneObject* Avatar, EnumPlatformType Type);
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
