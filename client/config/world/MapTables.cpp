#include "client/config/world/MapTables.h"

#include <algorithm>

#include "client/config/IConfigManager.h"
#include "client/config/Rows.h"
#include "client/config/StrictReaders.h"

namespace Telvo::Zuzi::QEL::Config::Define::NavMap {

using engine::JsonData;
using engine::ReplaceAll;

namespace {

/// Converts a text from the table, which has each text in a single line. Removes all space characters, and
/// replaces "\u00A0" and "\n" by the characters that they stand for.
std::string DecodeText(const std::string& text) {
    const std::string withoutSpaces = ReplaceAll(text, " ", "");
    const std::string withHardSpaces = ReplaceAll(withoutSpaces, "\\u00A0", "\u00A0");
    return ReplaceAll(withHardSpaces, "\\n", "\n");
}

/// Reads how to show an area on each level of the map. If the map has fewer levels than `levels`, or the text
/// has fewer numbers, the other elements stay unchanged.
void ReadLevels(const std::string& text, std::array<int32_t, 5>& levels) {
    const std::vector<std::string> pieces = engine::Split(text, ",");
    // With a `maxLevel` of 1, for example, the map has 3 levels.
    const size_t mapLevels = 2 * static_cast<size_t>(std::max(SpaceData::maxLevel, 0)) + 1;
    const size_t count = std::min({pieces.size(), mapLevels, levels.size()});
    for (size_t i = 0; i < count; ++i) levels[i] = ParseNumber<int32_t>(pieces[i]);
}

std::shared_ptr<AreaData> ReadArea(const JsonData& json) {
    const auto area = std::make_shared<AreaData>();
    ReadField(json, "area_id", area->areaId);
    ReadField(json, "trans_copy_id", area->transCopyId);
    area->name = DecodeText(json.GetValue("name", ""));
    area->desc = DecodeText(json.GetValue("desc", ""));
    ReadField(json, "img", area->imageUrl);
    area->position = ReadVector(json.At("position"));
    // The position to which the map leads the user.
    area->position_nav = ReadVector(json.At("position_Navi"));
    const JsonData* midPositions = json.GetValue("position_Navi_Mid");
    if (midPositions && midPositions->IsArray()) {
        area->position_nav_mid.emplace();
        for (const JsonData& position : midPositions->Elements())
            area->position_nav_mid->push_back(ReadVector(position));
    }
    ReadLevels(json.GetValue("layerLevel", ""), area->layerLevel);
    return area;
}

}  // namespace

void MapData::ParseJson(const std::string& jsonStr) {
    ForEachRow<MapData>(JsonData::Parse(jsonStr), [this](const JsonData& json) {
        const auto space = std::make_shared<SpaceData>();
        ReadField(json, "space_id", space->spaceId);
        // The table has 0 in place of the main space's id.
        if (space->spaceId == 0) space->spaceId = MainSpaceID;
        ReadField(json, "scene", space->scene);
        ReadField(json, "space_width", space->spaceWidth);
        ReadField(json, "space_height", space->spaceHeight);
        ReadField(json, "map", space->map);
        ReadField(json, "big_map", space->bigmap);
        ReadField(json, "big_size_map", space->bigsizemap);
        space->spaceCenetr = ReadVector(json.At("space_center"));
        for (const JsonData& area : ListAt(json, "areas")) space->areaDatas.push_back(ReadArea(area));
        spaceDatas[space->spaceId] = space;
    });
}

void VehicleData::ParseJson(const std::string& jsonStr) {
    ForEachRow<VehicleData>(JsonData::Parse(jsonStr), [this](const JsonData& json) {
        const auto vehicle = std::make_shared<VehicleItem>();
        // The table's "id" is the id of the vehicle's NPC. The type serves as the vehicle's own id.
        ReadField(json, "type", vehicle->vehicleId);
        ReadField(json, "id", vehicle->npcId);
        ReadField(json, "name", vehicle->vehicleName);
        ReadField(json, "type", vehicle->vehicleType);
        ReadField(json, "speed", vehicle->vehicleSpeed);
        ReadField(json, "size", vehicle->vehicleSize);
        // The table has the area's id under this key, not the path of a model.
        ReadField(json, "model_res_path", vehicle->VehicleAreaID);
        // Despite its name, this map contains the vehicles.
        NonPlayerDatas[json.GetValue("id", int64_t{0})] = vehicle;
    });
}

void PathItemData::Read(const JsonData& json) {
    id = TextAt(json, "id");
    speed = ParseNumber<float>(TextAt(json, "speed"));
    loop = ParseNumber<int32_t>(TextAt(json, "loop"));
    // The positions are members of an object, with the keys "0", "1" and so on.
    const JsonData& positions = json.At("nodes");
    for (size_t i = 0; i < positions.Count(); ++i)
        nodes.push_back(ReadVector(positions.At(std::to_string(i))));
}

/// Adds the paths to `datas`, which all tables with this type of path share.
template <typename Way>
void PathTable<Way>::ParseJson(const std::string& jsonStr) {
    ForEachRow<PathTable>(JsonData::Parse(jsonStr), [](const JsonData& json) {
        const auto row = std::make_shared<Way>();
        row->Read(json);
        datas[row->id] = row;
    });
}
template class PathTable<KerisPathItemData>;
template class PathTable<TamsuPathItemData>;

std::shared_ptr<TamsuPathItemData> TamsuPathData::GetPathData(Protocol::IConfigManager& tables,
                                                              const std::string& pathId) {
    // GetConfig() loads the table, which fills `datas`.
    if (datas.empty()) tables.GetConfig<TamsuPathData>();
    return Find(pathId);
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::NavMap
