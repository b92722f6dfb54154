#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "client/config/avatar/AvatarPartType.h"
#include "engine/base/Describe.h"
#include "engine/base/JsonData.h"
#include "engine/base/Vector.h"

// Models of clothes: where a model is stored, to which bone it's attached, and which parts it covers. Records
// whose names end in "Save" have the form in which the authoring tools save them. QuickModelInfo is a shorter
// form with parsed values.

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// The avatar parts that the authoring tools know. Don't rename them: the tools look them up by name.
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

// In the following records, Parse() accepts missing keys, but throws a JsonError if an offset isn't three
// numbers.

/// The offset of a model from a bone. Vectors are texts like "0,0.1,0".
struct ModelBonesOffsetDataSave {
    std::string boneName, vecOffset, angularOffset, scaleOffset;

    static ModelBonesOffsetDataSave Parse(const engine::JsonData& json);
    static ModelBonesOffsetDataSave Parse(const ModelBonesOffsetData& data);
};
BOOST_DESCRIBE_STRUCT(ModelBonesOffsetDataSave, (), (boneName, vecOffset, angularOffset, scaleOffset))

struct ModelBonesOffsetData {
    std::string boneName;
    engine::Vector3 vecOffset;
    /// Rotation of the model relative to the bone, in degrees.
    engine::Vector3 angularOffset;
    engine::Vector3 scaleOffset = engine::Vector3::One();

    /// Reads an absent scale as 0, not as 1. This doesn't matter, since the authoring tools always write the
    /// scale.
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
    /// Only for the authoring tools. Parse() doesn't read it.
    bool repetitive = false;
    std::vector<ModelBonesOffsetDataSave> boneOffsetDatas;
    /// Number of the part on which the model is worn, a ModelEquipmentPartEnum.
    int32_t equipPart = 0;
    std::vector<ModelEquipmentPartsSave> partsList;

    ModelInfoSave() = default;
    explicit ModelInfoSave(std::string assetsPath) : assetsPath(std::move(assetsPath)) {}

    static ModelInfoSave Parse(const engine::JsonData& json);
    // These functions return the part with exactly that name. They throw an InvalidArgumentError if there is
    // none.
    static int32_t EquipPartString2int(std::string_view obj);
    static ModelEquipmentPartEnum EquipPartString2Object(std::string_view obj);
};
BOOST_DESCRIBE_STRUCT(ModelInfoSave, (),
                      (id, assetsPath, saveAssetsPath, addressablePath, name, boneName, repetitive,
                       boneOffsetDatas, equipPart, partsList))

/// The next two structs are for the authoring tools. Each ModelEquipmentPartSetting lists the clothing parts
/// that belong to an equipment part.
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
    /// The parts that the model covers.
    std::vector<AvatarPartType> partsList;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
