#pragma once

#include <map>

#include "client/config/ZData.h"
#include "client/config/avatar/AvatarPartType.h"
#include "client/config/avatar/FigureRecords.h"
#include "engine/base/Vector.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

class SkinColor final : public Protocol::ZData {
public:
    int32_t id = 0;
    float r = 0, g = 0, b = 0, a = 0;
};

/// A part that a character may have.
class CharacterItem final : public Protocol::ZData {
public:
    int32_t id = 0, equipID = 0;
    std::string imageName;
    AvatarPartType partType{};
    LOM::Ivra::BonePointData faceNodeData;
    std::string modelPath, modelShoesPath;
    engine::Vector3 localpos, localrot, localscale = engine::Vector3::One();
};

class CharacterPartData final : public Protocol::ZData {
public:
    explicit CharacterPartData(std::string name) : partName(std::move(name)) {}

    std::string partName;
    AvatarPartType partType{};
};

/// Sets of parts that go together, for whoever wants an avatar by chance.
class CharacterRandomAvatarData final : public Protocol::ZData {
public:
    using Parts = std::map<AvatarPartType, int32_t>;

    /// By the model's static id.
    std::map<int32_t, std::vector<Parts>> parts;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
