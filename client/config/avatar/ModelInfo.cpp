#include "client/config/avatar/ModelInfo.h"

#include "client/config/Rows.h"
#include "client/config/StrictReaders.h"
#include "engine/base/Errors.h"
#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

using engine::JsonData;
using engine::Vector3;

namespace {

template <typename T>
std::vector<T> ParseList(const JsonData& json, std::string_view key) {
    std::vector<T> list;
    if (const JsonData* rows = json.GetValue(key)) {
        for (const JsonData& row : rows->Elements()) list.push_back(T::Parse(row));
    }
    return list;
}

std::string FormatVector(Vector3 value) { return engine::Format("{0},{1},{2}", value.x, value.y, value.z); }

Vector3 ParseVector(const std::string& text) {
    const std::vector<std::string> parts = engine::Split(text, ",");
    if (parts.size() < 3) throw engine::JsonError("three numbers are needed: " + text);
    return {ParseNumber<float>(parts[0]), ParseNumber<float>(parts[1]), ParseNumber<float>(parts[2])};
}

}  // namespace

ModelBonesOffsetDataSave ModelBonesOffsetDataSave::Parse(const JsonData& json) {
    return {json.GetValue("boneName", ""), json.GetValue("vecOffset", "0,0,0"),
            json.GetValue("angularOffset", "0,0,0"), json.GetValue("scaleOffset", "0,0,0")};
}

ModelBonesOffsetDataSave ModelBonesOffsetDataSave::Parse(const ModelBonesOffsetData& data) {
    return {data.boneName, FormatVector(data.vecOffset), FormatVector(data.angularOffset),
            FormatVector(data.scaleOffset)};
}

ModelBonesOffsetData ModelBonesOffsetData::Parse(const JsonData& json) {
    return Parse(ModelBonesOffsetDataSave::Parse(json));
}

ModelBonesOffsetData ModelBonesOffsetData::Parse(const ModelBonesOffsetDataSave& data) {
    return {data.boneName, ParseVector(data.vecOffset), ParseVector(data.angularOffset),
            ParseVector(data.scaleOffset)};
}

ClothingPartsSave ClothingPartsSave::Parse(const JsonData& json) {
    return {json.GetValue("id", ""), json.GetValue("name", ""), json.GetValue("isChoose", false)};
}

ModelEquipmentPartsSave ModelEquipmentPartsSave::Parse(const JsonData& json) {
    return {json.GetValue("id", ""),          json.GetValue("name", ""),
            json.GetValue("equipmentId", ""), json.GetValue("lowPriority", false),
            json.GetValue("isChoose", false), ParseList<ClothingPartsSave>(json, "partsList")};
}

ModelInfoSave ModelInfoSave::Parse(const JsonData& json) {
    ModelInfoSave info(json.GetValue("assetsPath", ""));
    info.id = json.GetValue("id", "");
    info.addressablePath = json.GetValue("addressablePath", "");
    info.name = json.GetValue("name", info.addressablePath);
    info.equipPart = json.GetValue("equipPart", 0);
    info.boneName = json.GetValue("boneName", "");
    info.saveAssetsPath = json.GetValue("saveAssetsPath", "");
    info.partsList = ParseList<ModelEquipmentPartsSave>(json, "partsList");
    info.boneOffsetDatas = ParseList<ModelBonesOffsetDataSave>(json, "boneOffsetDatas");
    return info;
}

int32_t ModelInfoSave::EquipPartString2int(std::string_view obj) {
    return static_cast<int32_t>(EquipPartString2Object(obj));
}

ModelEquipmentPartEnum ModelInfoSave::EquipPartString2Object(std::string_view obj) {
    const auto part = engine::EnumByName<ModelEquipmentPartEnum>(obj);
    if (!part) throw engine::InvalidArgumentError("No equipment part is named " + std::string(obj));
    return *part;
}

ClothingPartSetting ClothingPartSetting::Parse(const JsonData& json) {
    return {json.GetValue("PartsID", ""), json.GetValue("PartsName", "")};
}

ModelEquipmentPartSetting ModelEquipmentPartSetting::Parse(const JsonData& json) {
    return {json.GetValue("ID", ""), json.GetValue("Name", ""),
            ParseList<ClothingPartSetting>(json, "ClothingParts")};
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
