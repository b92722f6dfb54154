#include "client/config/world/BuildingTables.h"

#include "client/config/Rows.h"
#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::Config::Define::DiZO {

using engine::JsonData;

namespace {

constexpr const char* RooftopSpaceId = "18";

}  // namespace

/// Reads the floors to which the lift goes.
void DiZOFloorDataList::ParseJson(const std::string& jsonStr) {
    datas.clear();
    ForEachRow<DiZOFloorDataList>(JsonData::Parse(jsonStr), [this](const JsonData& json) {
        const auto floor = std::make_shared<DiZOFloorData>();
        ReadField(json, "ShowName", floor->showName);
        ReadField(json, "FloorIndex", floor->floorIndex);
        ReadField(json, "SpaceID", floor->spaceID);
        ReadField(json, "TransType", floor->transType);
        ReadField(json, "TransName", floor->transName);
        ReadField(json, "Status", floor->status);
        ReadField(json, "ShowFloorIndexStr", floor->ShowFloorIndexStr);
        ReadField(json, "ShowNameColor", floor->ShowNameColor);
        if (floor->spaceID == RooftopSpaceId) rooftopIndex = floor->floorIndex;
        datas.push_back(floor);
    });
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::DiZO

namespace Telvo::Zuzi::QEL::Config::Define::ISV {

using APPFramework::Utility::LoggerUtils;
using engine::JsonData;

namespace {

/// Calls `take` for each project in a server response.
template <typename Table, typename Take>
void ForEachProject(const std::string& text, Take&& take) {
    const JsonData response = JsonData::Parse(text);
    const JsonData* projects = ResponseData(response);
    if (projects) ForEachRow<Table>(*projects, take);
}

/// Reads the values that MansionList and IsvItemDataList both have. `pictureKey`: JSON key of the picture's
/// URL.
void ReadProject(const JsonData& json, std::string_view pictureKey, MansionItem& item) {
    ReadField(json, "project_name", item.project_name);
    ReadField(json, "position_order", item.floor);
    ReadField(json, pictureKey, item.background_png_url);
    ReadField(json, "project_id", item.project_id);

    // The back end calls a room a "position". Each room is a space, and the first one is the default.
    const JsonData* rooms = json.GetValue("position_info");
    const bool hasRooms = rooms && rooms->IsArray() && rooms->Count() > 0;
    if (hasRooms) ReadField(rooms->Elements().front(), "id", item.defaultSpaceId);
}

}  // namespace

/// Replaces the table's rows with the projects in a server response.
void MansionList::ParseJson(const std::string& jsonStr) {
    ZDataList.clear();
    ForEachProject<MansionList>(jsonStr, [this](const JsonData& json) {
        const auto item = std::make_shared<MansionItem>();
        ReadProject(json, "icon_url", *item);
        Add(item);
    });
}

/// Replaces the table's rows with the projects in a server response. Also reads their size.
void IsvItemDataList::ParseJson(const std::string& jsonStr) {
    ZDataList.clear();
    ForEachProject<IsvItemDataList>(jsonStr, [this](const JsonData& json) {
        const auto item = std::make_shared<IsvItemData>();
        ReadProject(json, "iconUrl", *item);
        // ReadProject() has read this id as text.
        item->spaceId = engine::ParseInteger<int64_t>(item->defaultSpaceId).value_or(0);
        item->size = static_cast<float>(json.GetValue("total_size", 0));
        Add(item);
    });
}

/// Writes a log line. If `forceLevel` isn't 0, the line has that level instead of its own.
void ISVDebug::PrintLog(const std::string& message, int32_t level, const std::string& colour,
                        const Origin& origin) {
    if (!allowDebug) return;
    std::string text = origin.name + "======" + message + "=====";
    if (!colour.empty()) text = "<color=#" + colour + ">" + text + "</color>";

    constexpr int32_t WarningLevel = 2, ErrorLevel = 3;
    const int32_t usedLevel = forceLevel != 0 ? forceLevel : level;
    // Lines of level 1, which come from Log(), aren't written.
    if (usedLevel == WarningLevel) LoggerUtils::LogWarning(text);
    if (usedLevel == ErrorLevel) LoggerUtils::LogError(text);
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::ISV
