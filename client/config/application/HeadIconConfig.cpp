#include "client/config/application/HeadIconConfig.h"

#include "client/config/Rows.h"

namespace Telvo::Zuzi::QEL::Config::Define::HeadIcon {

void HeadIconConfig::ParseJson(const std::string& jsonStr) {
    const engine::JsonData list = engine::JsonData::Parse(jsonStr);
    AllHeadIcons.clear();
    AllMaleHeadIcons.clear();
    AllFemaleHeadIcons.clear();
    ForEachIndexedRow<HeadIconConfig>(list, [this](int32_t index, const engine::JsonData& json) {
        HeadIconData icon;
        ReadRow(json, icon);
        icon.Id = index;

        AllHeadIcons.push_back(icon);
        // An icon without one of these genders is in both lists.
        if (icon.Gender != "female") AllMaleHeadIcons.push_back(icon);
        if (icon.Gender != "male") AllFemaleHeadIcons.push_back(icon);
    });
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::HeadIcon
