#pragma once

#include <string>
#include <vector>

#include "client/config/ZData.h"

namespace Telvo::Zuzi::QEL::Config::Define {

/// What names of new roles are made of. A list of objects, each with one of any kind.
class RandomNameData final : public Protocol::ZData {
public:
    std::vector<std::string> prefix, suffix, symbol;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define
