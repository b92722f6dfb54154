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

/// Where the voice assistant can walk somebody to. An object whose "NavWalkTo" lists
/// ["space id", "point's name", ["x", "y", "z"]].
class IntentConf final : public Protocol::ZData {
public:
    /// By space id and the point's name.
    std::map<uint64_t, std::map<std::string, NavWalkTo>> spaceNavWalkTos;

    void ParseJson(const std::string& jsonStr) override;

    /// False and zero when the space has no such point.
    bool TryGetNavWalkPosition(uint64_t spaceId, const std::string& name, engine::Vector3& position) const;
};

enum class NolloTagShape : int32_t { ShapeSquare = 0, ShapeCircle = 1, ShapeAll = 2 };

/// What the voice assistant calls a part of a scene.
struct NolloTagItem {
    std::string tag, scene;
    NolloTagShape shape = NolloTagShape::ShapeAll;
    engine::Vector3 center;
    float size = 0;
    /// Of several, the highest counts.
    int32_t priority = 0;
};

class NolloTags final : public Protocol::ZData {
public:
    static inline std::vector<std::shared_ptr<NolloTagItem>> items;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::SpeechAssistant
