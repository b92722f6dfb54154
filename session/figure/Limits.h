#pragma once

#include <map>
#include <string>

#include "client/config/avatar/ControlTables.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// The bone on the right that is this one's mirror image; empty for all but those on the left.
std::string TwinOf(const std::string& bone);

/// How far the avatar editor bends a body. Shapes of others are kept within that.
class Limits {
    using Table = Telvo::Zuzi::QEL::Config::Define::Avatar::CustomizationAvatarControlData;
    using Control = Telvo::Zuzi::QEL::Config::Define::Avatar::ControlItem;

public:
    explicit Limits(const Table& table);

    /// Leads the bone back as far as it has to. What no control changes stays as it rests; so do a body's
    /// turns, which belong to its clips.
    void Keep(engine::Transform& bone, engine::Vector3 restPlace, engine::Vector3 restTurn) const;

private:
    /// From how the bone rests; sizes are factors.
    struct Range {
        engine::Vector3 least, most;
        /// The numbers may be those of the other side, where some directions are turned round.
        void Allow(engine::Vector3 from, engine::Vector3 to, bool turnsX, bool turnsOthers);
        engine::Vector3 Clamp(engine::Vector3 value) const;
    };
    struct Bone {
        Range place, turn, size{engine::Vector3::One(), engine::Vector3::One()};
    };
    void Add(const std::string& bone, const Control& control, bool mirrored);

    std::map<std::string, Bone, std::less<>> m_bones;
};

}  // namespace Hotfix
