#pragma once

#include <string>

namespace content {

/// The models of the market's components: each has a folder of its own, named after its id.
void WriteMarket(const std::string& folder);

}  // namespace content
