#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "client/config/avatar/AvatarPartType.h"
#include "engine/base/Describe.h"
#include "engine/base/JsonData.h"
#include "engine/base/Vector.h"

// What wearable models are: where a garment's model lies, on which bone it hangs, and which parts it takes.
// The authoring tools save these records; QuickModelInfo is what the client works with.

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// The parts of the authoring tools, which match them by these very names.
enum class ModelEquipmentPartEnum : int32_t {
    None = 0,
    头发 = 30,
    胡子 = 40,
    眉毛 = 50,
    帽子 = 101,
    上衣 = 102,
    外套 = 103,
    裤子 = 104,
    袜子 = 105,
    鞋子 = 106,
    手套 = 107,
    头饰 = 2001,
    眼部配饰 = 2003,
    颈部配饰 = 2005,
    胸部配饰 = 2006,
    腰间配饰 = 2007,
    背部配饰 = 2008,
    其他配饰 = 2009,
    肩膀配饰 = 2010,
    腿部配饰 = 2011,
    嘴巴配饰 = 2012,
    手腕配饰_右 = 2013,
    手环_左 = 2015,
    左手手持物 = 3001,
    右手手持物 = 3002,
    套装 = 5000
};
BOOST_DESCRIBE_ENUM(ModelEquipmentPartEnum, None, 头发, 胡子, 眉毛, 帽子, 上衣, 外套, 裤子, 袜子, 鞋子, 手套,
                    头饰, 眼部配饰, 颈部配饰, 胸部配饰, 腰间配饰, 背部配饰, 其他配饰, 肩膀配饰, 腿部配饰,
                    嘴巴配饰, 手腕配饰_右, 手环_左, 左手手持物, 右手手持物, 套装)

struct ModelBonesOffsetData;

// Parse() reads a JSON object leniently, but throws a JsonError for an offset that isn't three numbers.

/// A model's offset from a bone, as texts: "0,0.1,0".
struct ModelBonesOffsetDataSave {
    std::string boneName, vecOffset, angularOffset, scaleOffset;

    static ModelBonesOffsetDataSave Parse(const engine::JsonData& json);
    static ModelBonesOffsetDataSave Parse(const ModelBonesOffsetData& data);
};
BOOST_DESCRIBE_STRUCT(ModelBonesOffsetDataSave, (), (boneName, vecOffset, angularOffset, scaleOffset))

struct ModelBonesOffsetData {
    std::string boneName;
    engine::Vector3 vecOffset;
    /// Degrees.
    engine::Vector3 angularOffset;
    engine::Vector3 scaleOffset = engine::Vector3::One();

    /// An absent scale is none at all: the tools always write it.
    static ModelBonesOffsetData Parse(const engine::JsonData& json);
    static ModelBonesOffsetData Parse(const ModelBonesOffsetDataSave& data);
};

struct ClothingPartsSave {
    std::string id, name;
    bool isChoose = false;

    static ClothingPartsSave Parse(const engine::JsonData& json);
};
BOOST_DESCRIBE_STRUCT(ClothingPartsSave, (), (id, name, isChoose))

struct ModelEquipmentPartsSave {
    std::string id, name, equipmentId;
    bool lowPriority = false, isChoose = false;
    std::vector<ClothingPartsSave> partsList;

    static ModelEquipmentPartsSave Parse(const engine::JsonData& json);
};
BOOST_DESCRIBE_STRUCT(ModelEquipmentPartsSave, (), (id, name, equipmentId, lowPriority, isChoose, partsList))

struct ModelInfoSave {
    std::string id, assetsPath, saveAssetsPath, addressablePath, name, boneName;
    /// For the tools: no text says it.
    bool repetitive = false;
    std::vector<ModelBonesOffsetDataSave> boneOffsetDatas;
    /// A ModelEquipmentPartEnum.
    int32_t equipPart = 0;
    std::vector<ModelEquipmentPartsSave> partsList;

    ModelInfoSave() = default;
    explicit ModelInfoSave(std::string assetsPath) : assetsPath(std::move(assetsPath)) {}

    static ModelInfoSave Parse(const engine::JsonData& json);
    // By exact name; any other text throws an InvalidArgumentError.
    static int32_t EquipPartString2int(std::string_view obj);
    static ModelEquipmentPartEnum EquipPartString2Object(std::string_view obj);
};
BOOST_DESCRIBE_STRUCT(ModelInfoSave, (),
                      (id, assetsPath, saveAssetsPath, addressablePath, name, boneName, repetitive,
                       boneOffsetDatas, equipPart, partsList))

/// The tools' list of equipment parts and what belongs to them.
struct ClothingPartSetting {
    std::string id, name;

    static ClothingPartSetting Parse(const engine::JsonData& json);
};
struct ModelEquipmentPartSetting {
    std::string id, name;
    std::vector<ClothingPartSetting> partsList;

    static ModelEquipmentPartSetting Parse(const engine::JsonData& json);
};

struct QuickModelInfo {
    std::string id, addressablePath, boneName;
    std::vector<ModelBonesOffsetData> boneOffsetDatas;
    int32_t equipPart = 0;
    /// What was chosen for this model.
    std::vector<AvatarPartType> partsList;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
