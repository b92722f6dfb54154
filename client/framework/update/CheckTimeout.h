#pragma once

#include <memory>

#include "client/framework/CheckProcedure.h"
#include "client/framework/update/Assets.h"

namespace Telvo::APPFramework::Core {

/// Notices when a step (a CheckProcedure), a version check or a download takes too long. Call Reset() when
/// the work starts, and then one of the three Check functions in every frame. They return true when the work
/// is done, and also after a timeout, which sets `isTimeout`.
class CheckTimeout {
public:
    /// `MaxWaitCheckTime`: timeout for a step or a version check, in seconds. `MaxWaitTime`: timeout for a
    /// download that makes no progress, in seconds.
    static constexpr double MaxWaitCheckTime = 15, MaxWaitTime = 7;
    /// Error text that callers use if `isTimeout` is true.
    static constexpr const char* Message = "progress timeout";

    void Reset(std::shared_ptr<Protocol::IAssetsDownloader> target);
    void Reset(std::shared_ptr<Utility::CheckProcedure> target);

    bool CheckProc();
    /// CheckCheckUpdate() watches a version check, CheckDownload() a download. After a timeout, they also
    /// stop the downloader.
    bool CheckCheckUpdate();
    bool CheckDownload();

    bool isTimeout = false;

private:
    void Reset();
    void UpdateTimeout(double limit);
    bool StopAfterTimeout(double limit);

    float lastProgress = 0;
    /// Time of the start or of the last progress, in seconds of game time.
    double lastProgressTime = 0;
    std::shared_ptr<Protocol::IAssetsDownloader> downloader;
    std::shared_ptr<Utility::CheckProcedure> step;
};

}  // namespace Telvo::APPFramework::Core
