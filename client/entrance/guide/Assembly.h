#pragma once

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// Registers the components of the guides for new users.
void RegisterGuideTypes();

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
