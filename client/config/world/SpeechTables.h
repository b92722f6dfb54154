#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "client/config/ZData.h"
#include "engine/base/Vector.h"

namespace Telvo::Zuzi::QEL::Config::Define::SpeechAssistant {

struct NavWalkTo {
    engine::Vector3 position;
};

/// Points to which the voice assistant can lead the user. ParseJson() reads a JSON object whose "NavWalkTo"
/// lists the points as ["space id", "name of the point", ["x", "y", "z"]].
class IntentConf final : public Protocol::ZData {
public:
    /// The positions of the points, by space id and then by the point's name.
    std::map<uint64_t, std::map<std::string, NavWalkTo>> spaceNavWalkTos;

    void ParseJson(const std::string& jsonStr) override;

    /// Stores the position of the point `name` in `position`. If the space has no such point, returns false
    /// and sets `position` to zero.
    bool TryGetNavWalkPosition(uint64_t spaceId, const std::string& name, engine::Vector3& position) const;
};

enum class NolloTagShape : int32_t { ShapeSquare = 0, ShapeCircle = 1, ShapeAll = 2 };

/// A part of a scene, with the name that the voice assistant uses for it.
struct NolloTagItem {
    std::string tag, scene;
    NolloTagShape shape = NolloTagShape::ShapeAll;
    engine::Vector3 center;
    float size = 0;
    /// If several tags apply to a place, the one with the highest priority counts.
    int32_t priority = 0;
};

/// The parts of scenes for which the voice assistant has names.
class NolloTags final : public Protocol::ZData {
public:
    static inline std::vector<std::shared_ptr<NolloTagItem>> items;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::SpeechAssistant
