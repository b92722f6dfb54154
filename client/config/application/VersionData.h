#pragma once

#include "client/config/ZData.h"

namespace Telvo::Zuzi::QEL::Config::Define {

/// What the back end says of a newer application.
class VersionData : public Protocol::ZData {
public:
    bool HasUpdate = false;
    /// Nobody goes on without it.
    bool ForcedUpdating = false;
    std::string UpdateTitle, UpdateInfo;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define
