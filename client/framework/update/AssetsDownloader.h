#pragma once

#include "client/framework/update/AssetsUpdateAsync.h"

namespace Telvo::APPFramework::Impl {

/// Runs the version check of a package, and then its update. A new check or update replaces the previous one.
class AssetsDownloader : public Protocol::IAssetsDownloader,
                         public std::enable_shared_from_this<AssetsDownloader> {
public:
    explicit AssetsDownloader(std::shared_ptr<Protocol::IAssets> assets)
        : IAssetsDownloader(std::move(assets)) {}

    const Protocol::IAssets& Assets() const override { return *assets; }
    bool CheckUpdateDone() const override { return hotfixUpdate && hotfixUpdate->m_isDone; }
    bool NeedUpdate() const override { return hotfixUpdate && hotfixUpdate->NeedUpdate; }
    int64_t TotalSize() const override { return hotfixUpdate ? hotfixUpdate->TotalSize() : 0; }
    int64_t UpdateSize() const override { return hotfixUpdate ? hotfixUpdate->UpdateSize() : 0; }
    int64_t CurrentSize() const override { return hotfixUpdate ? hotfixUpdate->CurrentDownloadSize : 0; }
    float Progress() const override { return assetsUpdateAsync ? assetsUpdateAsync->process : 0; }
    bool isDone() const override { return !assetsUpdateAsync || assetsUpdateAsync->m_isDone; }
    std::string ErrorUrl() const override { return {}; }
    std::string ErrorMessage() const override;
    bool Busy() const override { return assetsUpdateAsync && assetsUpdateAsync->Busy(); }
    engine::Task<> CheckUpdate() override { return RunCheck(shared_from_this()); }
    void StartUpdate() override;
    void StopUpdate() override;
    void StopUpdateAsync(std::function<void()> onStopEnd) override;
    void CleanOldBundles() override;
    bool IsUnfinished() const override { return hotfixUpdate && hotfixUpdate->Unfinished; }

private:
    static engine::Task<> RunCheck(std::shared_ptr<AssetsDownloader> self);
    void StopCheck();

    std::shared_ptr<Core::HotfixUpdate> hotfixUpdate;
    std::shared_ptr<Core::AssetsUpdateAsync> assetsUpdateAsync;
};

class AssetsDownloaderCreator : public Protocol::IAssetsDownloaderCreator {
public:
    std::shared_ptr<Protocol::IAssetsDownloader> CreateAssetsDownloader(
        std::shared_ptr<Protocol::IAssets> assets) override {
        return std::make_shared<AssetsDownloader>(std::move(assets));
    }
};

}  // namespace Telvo::APPFramework::Impl
