#pragma once

#include <memory>

#include "client/framework/CheckProcedure.h"
#include "client/framework/update/Assets.h"

namespace Telvo::APPFramework::Core {

/// Watches one wait at a time: each question answers whether it is over, and a time-out ends it too.
class CheckTimeout {
public:
    /// In seconds: for a step or a version check, and for a download without progress.
    static constexpr double MaxWaitCheckTime = 15, MaxWaitTime = 7;
    /// What the user's prompt says of a time-out.
    static constexpr const char* Message = "progress timeout";

    void Reset(std::shared_ptr<Protocol::IAssetsDownloader> target);
    void Reset(std::shared_ptr<Utility::CheckProcedure> target);

    bool CheckProc();
    /// This one and the next stop the updater when its time is over.
    bool CheckCheckUpdate();
    bool CheckDownload();

    bool isTimeout = false;

private:
    void Reset();
    bool Expired(double limit);

    float progress = 0;
    /// When it began or last got on.
    double updateTime = 0;
    std::shared_ptr<Protocol::IAssetsDownloader> downloader;
    std::shared_ptr<Utility::CheckProcedure> proc;
};

}  // namespace Telvo::APPFramework::Core
