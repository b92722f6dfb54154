#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// Which models a garment has, and on which part it's worn.
struct ClothingPropsModelsConfig {
    uint64_t staticID = 0;
    /// For women.
    std::string resModel1;
    /// For men.
    std::string resModel2;
    int32_t equipType = 0;

    // Both throw for a static id that is no number. The second one reads what the servers send.
    static std::shared_ptr<ClothingPropsModelsConfig> ParseJson(const engine::JsonData& json);
    static std::shared_ptr<ClothingPropsModelsConfig> ParseJson2(const engine::JsonData& json);
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
