#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "client/config/ZData.h"

namespace Telvo::Zuzi::QEL::Config::Define::HeadIcon {

/// A head icon, which users can choose as their portrait.
struct HeadIconData {
    /// Index of the row in the table.
    int32_t Id = 0;
    std::string Gender;
    /// Name of a sprite in the atlas of head icons.
    std::string LocalPath;
    std::string CloudUrl;
};
BOOST_DESCRIBE_STRUCT(HeadIconData, (), (Gender, LocalPath, CloudUrl))

/// The head icons that come with the client. Users have the first one until they choose another.
class HeadIconConfig : public Protocol::ZData {
public:
    std::vector<HeadIconData> AllHeadIcons;
    // Icons by gender. An icon whose `Gender` is neither "male" nor "female" is in both lists.
    std::vector<HeadIconData> AllMaleHeadIcons, AllFemaleHeadIcons;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::HeadIcon
