#include "client/config/application/HeadIconConfig.h"

#include "client/config/Rows.h"

namespace Telvo::Zuzi::QEL::Config::Define::HeadIcon {

void HeadIconConfig::ParseJson(const std::string& jsonStr) {
    const engine::JsonData list = engine::JsonData::Parse(jsonStr);
    for (auto* icons : {&AllHeadIcons, &AllMaleHeadIcons, &AllFemaleHeadIcons}) icons->clear();
    ForEachRow<HeadIconConfig>(list, [&](const engine::JsonData& json) {
        HeadIconData icon;
        ReadRow(json, icon);
        icon.Id = static_cast<int32_t>(&json - list.Elements().data());
        AllHeadIcons.push_back(icon);
        if (icon.Gender != "female") AllMaleHeadIcons.push_back(icon);
        if (icon.Gender != "male") AllFemaleHeadIcons.push_back(icon);
    });
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::HeadIcon
