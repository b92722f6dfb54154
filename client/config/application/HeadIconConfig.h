#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "client/config/ZData.h"

namespace Telvo::Zuzi::QEL::Config::Define::HeadIcon {

/// A head icon that users can choose.
struct HeadIconData {
    /// Its place in the table.
    int32_t Id = 0;
    std::string Gender;
    /// A sprite in the head icons' atlas.
    std::string LocalPath;
    std::string CloudUrl;
};
BOOST_DESCRIBE_STRUCT(HeadIconData, (), (Gender, LocalPath, CloudUrl))

/// The head icons that come with the client; the first is everybody's until they choose another one.
class HeadIconConfig : public Protocol::ZData {
public:
    std::vector<HeadIconData> AllHeadIcons;
    // One that is neither "male" nor "female" stands in both.
    std::vector<HeadIconData> AllMaleHeadIcons, AllFemaleHeadIcons;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::HeadIcon
