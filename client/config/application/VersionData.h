#pragma once

#include <cstdint>
#include <string>

#include "client/config/ZData.h"

namespace Telvo::Zuzi::QEL::Config::Define {

/// What the back end says of a newer application. Reads the answer of the version request.
class VersionData : public Protocol::ZData {
public:
    static constexpr int32_t NO_UPDATE = 0, TIPS_UPDATE = 1, FORCE_UPDATE = 2;

    bool HasUpdate = false;
    /// Nobody goes on without it.
    bool ForcedUpdating = false;
    std::string AppUrl, JumpUrl, NewVersionNumber, AppMD5, LastVersion;
    std::string UpdateTitle;
    /// What is new, a line for each.
    std::string UpdateInfo;
    /// Of the answer, or why it couldn't be read.
    std::string Message;
    /// Other than 0, nobody knows whether there is an update.
    int32_t ErrorCode = 0;

    /// Never throws: an answer that can't be read is one without an update.
    void ParseJson(const std::string& jsonStr) override;

private:
    void ReadUpdate(const std::string& answer);
};

}  // namespace Telvo::Zuzi::QEL::Config::Define
