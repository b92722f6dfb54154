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

/// A variant of an avatar part, such as a nose or shoes.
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

/// Outfits for random avatars: sets of items that match each other.
class CharacterRandomAvatarData final : public Protocol::ZData {
public:
    using Parts = std::map<AvatarPartType, int32_t>;

    /// The outfits for each avatar model, by the model's static id. Each outfit has the ids of its items, by
    /// the part on which they are worn.
    std::map<int32_t, std::vector<Parts>> parts;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
