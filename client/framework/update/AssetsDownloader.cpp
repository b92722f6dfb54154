#include "client/framework/update/AssetsDownloader.h"

namespace Telvo::APPFramework::Impl {

std::string AssetsDownloader::ErrorMessage() const {
    if (assetsUpdateAsync && assetsUpdateAsync->m_isDone) return assetsUpdateAsync->ErrorMessage;
    return hotfixUpdate ? hotfixUpdate->ErrorMessage() : "";
}

engine::Task<> AssetsDownloader::RunCheck(std::shared_ptr<AssetsDownloader> self) {
    self->StopCheck();
    const auto check = std::make_shared<Core::HotfixUpdate>(self->assets);
    self->hotfixUpdate = check;
    co_await check;
}

void AssetsDownloader::StartUpdate() {
    assetsUpdateAsync = std::make_shared<Core::AssetsUpdateAsync>(hotfixUpdate);
    assetsUpdateAsync->Start();
}

void AssetsDownloader::StopCheck() {
    if (!hotfixUpdate || hotfixUpdate->m_isDone) return;
    hotfixUpdate->Stop();
    hotfixUpdate = nullptr;
}

void AssetsDownloader::StopUpdate() {
    StopCheck();
    if (const auto update = std::exchange(assetsUpdateAsync, nullptr)) update->Stop();
}

void AssetsDownloader::StopUpdateAsync(std::function<void()> onStopEnd) {
    StopCheck();
    if (const auto update = std::exchange(assetsUpdateAsync, nullptr))
        update->StopAsync(std::move(onStopEnd));
    else if (onStopEnd)
        onStopEnd();
}

void AssetsDownloader::CleanOldBundles() {
    if (hotfixUpdate) hotfixUpdate->CleanOldBundles();
}

}  // namespace Telvo::APPFramework::Impl
