#pragma once

#include <string>

namespace content {

/// Writes the models for the components in outside/market/: things that the server can place in a space, such
/// as a market stall. Each component has its own folder below `folder`, with the component's id as its name,
/// such as "market-stall".
void WriteMarket(const std::string& folder);

}  // namespace content
