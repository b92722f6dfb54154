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

void CheckTimeout::UpdateTimeout(double limit) { isTimeout = engine::Now() - lastProgressTime > limit; }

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

    const bool isProgressing = downloader->Progress() > lastProgress || downloader->Busy();
    if (isProgressing) {
        lastProgress = downloader->Progress();
        lastProgressTime = engine::Now();
        return false;
    }
    return StopAfterTimeout(MaxWaitTime);
}

}  // namespace Telvo::APPFramework::Core
