#include "client/framework/update/AssetsDownloader.h"

namespace Telvo::APPFramework::Impl {

std::string AssetsDownloader::ErrorMessage() const {
    const bool hasUpdateEnded = assetsUpdateAsync && assetsUpdateAsync->m_isDone;
    if (hasUpdateEnded) return assetsUpdateAsync->ErrorMessage;
    return hotfixUpdate ? hotfixUpdate->ErrorMessage() : "";
}

/// Starts a version check and waits for its end.
engine::Task<> AssetsDownloader::RunCheck(std::shared_ptr<AssetsDownloader> self) {
    self->StopCheck();
    // Keep a reference to the check, because StopCheck() may reset `hotfixUpdate` during the wait.
    const auto check = std::make_shared<Core::HotfixUpdate>(self->assets);
    self->hotfixUpdate = check;
    co_await check;
}

void AssetsDownloader::StartUpdate() {
    assetsUpdateAsync = std::make_shared<Core::AssetsUpdateAsync>(hotfixUpdate);
    assetsUpdateAsync->Start();
}

/// Stops a running check, so that it doesn't access files while the next check runs.
void AssetsDownloader::StopCheck() {
    const bool isChecking = hotfixUpdate && !hotfixUpdate->m_isDone;
    if (!isChecking) return;
    hotfixUpdate->Stop();
    hotfixUpdate = nullptr;
}

void AssetsDownloader::StopUpdate() {
    StopCheck();
    const auto update = std::exchange(assetsUpdateAsync, nullptr);
    if (update) update->Stop();
}

void AssetsDownloader::StopUpdateAsync(std::function<void()> onStopEnd) {
    StopCheck();
    const auto update = std::exchange(assetsUpdateAsync, nullptr);
    if (update)
        update->StopAsync(std::move(onStopEnd));
    else if (onStopEnd)
        onStopEnd();
}

void AssetsDownloader::CleanOldBundles() {
    if (hotfixUpdate) hotfixUpdate->CleanOldBundles();
}

}  // namespace Telvo::APPFramework::Impl
