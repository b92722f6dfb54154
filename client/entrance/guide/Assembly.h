#pragma once

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// The components of the guides for new users.
void RegisterGuideTypes();

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
