#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "client/config/IConfigManager.h"

namespace Telvo::Zuzi::QEL::Config::Define::HeadIcon {

/// A head icon that users can choose.
struct HeadIconData {
    int32_t Id = 0;
    std::string Gender;
    /// A sprite in the head icons' atlas.
    std::string LocalPath;
    std::string CloudUrl;
};

/// The head icons that come with the client; the first is everybody's until they choose another one.
class HeadIconConfig : public Protocol::ZData {
public:
    std::vector<HeadIconData> AllHeadIcons;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::HeadIcon
