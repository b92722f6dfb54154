#include "client/framework/update/CheckTimeout.h"

#include "engine/scene/Application.h"

namespace Telvo::APPFramework::Core {

void CheckTimeout::Reset(std::shared_ptr<Protocol::IAssetsDownloader> target) {
    downloader = std::move(target);
    Reset();
}

void CheckTimeout::Reset(std::shared_ptr<Utility::CheckProcedure> target) {
    step = std::move(target);
    Reset();
}

void CheckTimeout::Reset() {
    lastProgress = 0;
    lastProgressTime = engine::Now();
    isTimeout = false;
}

/// Stores in `isTimeout` whether there was no progress for more than `limit` seconds.
void CheckTimeout::UpdateTimeout(double limit) { isTimeout = engine::Now() - lastProgressTime > limit; }

/// Stops the downloader if there was no progress for more than `limit` seconds. Returns whether that's so.
bool CheckTimeout::StopAfterTimeout(double limit) {
    UpdateTimeout(limit);
    if (isTimeout) downloader->StopUpdate();
    return isTimeout;
}

bool CheckTimeout::CheckProc() {
    if (step->IsDone()) return true;
    UpdateTimeout(MaxWaitCheckTime);
    return isTimeout;
}

bool CheckTimeout::CheckCheckUpdate() {
    if (downloader->CheckUpdateDone()) return true;
    return StopAfterTimeout(MaxWaitCheckTime);
}

bool CheckTimeout::CheckDownload() {
    if (downloader->isDone()) return true;

    // A busy downloader verifies a file or writes the version list. Its progress doesn't change meanwhile.
    const bool isProgressing = downloader->Progress() > lastProgress || downloader->Busy();
    if (isProgressing) {
        lastProgress = downloader->Progress();
        lastProgressTime = engine::Now();
        return false;
    }
    return StopAfterTimeout(MaxWaitTime);
}

}  // namespace Telvo::APPFramework::Core
