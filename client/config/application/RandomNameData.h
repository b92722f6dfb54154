#pragma once

#include <string>
#include <vector>

#include "client/config/ZData.h"

namespace Telvo::Zuzi::QEL::Config::Define {

/// Parts of random names for new characters. ParseJson() reads a JSON array of objects with the keys
/// "prefix", "suffix" and "symbol", each of which may be absent.
class RandomNameData final : public Protocol::ZData {
public:
    std::vector<std::string> prefix, suffix, symbol;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define
