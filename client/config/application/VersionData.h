#pragma once

#include <cstdint>
#include <string>

#include "client/config/ZData.h"

namespace Telvo::Zuzi::QEL::Config::Define {

/// Information about a newer version of the application. ParseJson() reads the back end's response to the
/// version request.
class VersionData : public Protocol::ZData {
public:
    static constexpr int32_t NO_UPDATE = 0, TIPS_UPDATE = 1, FORCE_UPDATE = 2;

    bool HasUpdate = false;
    /// Whether the user must update before going on.
    bool ForcedUpdating = false;
    std::string AppUrl, JumpUrl, NewVersionNumber, AppMD5, LastVersion;
    std::string UpdateTitle;
    /// What is new in the update, with one line for each change.
    std::string UpdateInfo;
    /// The message in the response, or the reason why the response couldn't be read.
    std::string Message;
    /// The response's error code, or -1 if the response couldn't be read. Unless this is 0, it's unknown
    /// whether there is an update.
    int32_t ErrorCode = 0;

    /// Reads the server's response about newer versions of the client. Never throws: if the response can't be
    /// read, `HasUpdate` is false, and `Message` has the reason.
    void ParseJson(const std::string& jsonStr) override;

private:
    void ReadUpdate(const std::string& response);
};

}  // namespace Telvo::Zuzi::QEL::Config::Define
