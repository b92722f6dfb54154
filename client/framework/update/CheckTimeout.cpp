#include "client/framework/update/CheckTimeout.h"

#include "engine/scene/Application.h"

namespace Telvo::APPFramework::Core {

void CheckTimeout::Reset(std::shared_ptr<Protocol::IAssetsDownloader> target) {
    downloader = std::move(target);
    Reset();
}

void CheckTimeout::Reset(std::shared_ptr<Utility::CheckProcedure> target) {
    proc = std::move(target);
    Reset();
}

void CheckTimeout::Reset() {
    progress = 0;
    updateTime = engine::Now();
    isTimeout = false;
}

bool CheckTimeout::HasExpired(double limit) { return isTimeout = engine::Now() - updateTime > limit; }

bool CheckTimeout::CheckProc() { return proc->IsDone() || HasExpired(MaxWaitCheckTime); }

bool CheckTimeout::CheckCheckUpdate() {
    if (downloader->CheckUpdateDone()) return true;
    if (HasExpired(MaxWaitCheckTime)) downloader->StopUpdate();
    return isTimeout;
}

bool CheckTimeout::CheckDownload() {
    if (downloader->isDone()) return true;
    if (downloader->Progress() > progress || downloader->Busy()) {
        progress = downloader->Progress();
        updateTime = engine::Now();
        return false;
    }
    if (HasExpired(MaxWaitTime)) downloader->StopUpdate();
    return isTimeout;
}

}  // namespace Telvo::APPFramework::Core
