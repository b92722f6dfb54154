#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "client/framework/CheckProcedure.h"
#include "client/framework/Service.h"
#include "engine/net/Url.h"
#include "engine/scene/Task.h"

// A content package: a folder of downloadable content below the persistent data, kept up to date from an
// address. From here to the bytes: AssetsDownloader (one update), HotfixUpdate (what has changed),
// UpdateListDownloader (the files).

namespace Telvo::APPFramework::Protocol {

/// What a package is called and where it comes from. Never changes.
class IAssets {
public:
    virtual ~IAssets() = default;

    /// Relative to the persistent data folder.
    virtual std::string ResourceDir() const = 0;
    /// Whether the version list that was shipped with the application counts too.
    virtual bool UseLocalConfig() const = 0;
    virtual std::string GetRoot() const = 0;
    virtual std::string GetName() const = 0;
    /// The folder on this device.
    virtual std::string GetLocal() const = 0;
    /// What the version check waits for before it asks the network; may be none.
    virtual engine::Task<> GetUrlAuthentication() const = 0;
    /// What the addresses of its files begin with, without a slash at the end. Empty: never updated.
    virtual std::string GetUrlPath() const = 0;
    /// Where its list and its files may come from, also after a redirect.
    virtual engine::AddressCheck GetUrlCheck() const { return {}; }

protected:
    IAssets(std::string url, std::string dir, bool localConfig)
        : urlPath(std::move(url)), resourceDir(std::move(dir)), useLocalConfig(localConfig) {}

    const std::string urlPath, resourceDir;
    const bool useLocalConfig;
};

/// Brings one package up to date. First CheckUpdate() to its end; where it found something, StartUpdate(),
/// then ask isDone() once a frame; after a success CleanOldBundles(). Main thread only.
class IAssetsDownloader {
public:
    virtual ~IAssetsDownloader() = default;

    virtual const IAssets& Assets() const = 0;
    virtual bool CheckUpdateDone() const = 0;
    virtual bool NeedUpdate() const = 0;
    /// In bytes: of all files, of those to load, of those that have arrived.
    virtual int64_t TotalSize() const = 0;
    virtual int64_t UpdateSize() const = 0;
    virtual int64_t CurrentSize() const = 0;
    /// 0 to 1.
    virtual float Progress() const = 0;
    /// Also true while no update runs.
    virtual bool isDone() const = 0;
    virtual std::string ErrorUrl() const = 0;
    /// Of the update once it has ended, else of the check.
    virtual std::string ErrorMessage() const = 0;
    /// A file is being verified, or the last list written, which shows no progress.
    virtual bool Busy() const = 0;
    virtual engine::Task<> CheckUpdate() = 0;
    virtual void StartUpdate() = 0;
    /// Ends a running check or update; blocks until nothing touches a file any more.
    virtual void StopUpdate() = 0;
    virtual void StopUpdateAsync(std::function<void()> onStopEnd) = 0;
    /// Deletes the bundles that the package no longer has.
    virtual void CleanOldBundles() = 0;
    /// An update was broken off, so that files of two versions lie in the package's folder. Only another one
    /// makes it usable.
    virtual bool Unfinished() const = 0;

protected:
    explicit IAssetsDownloader(std::shared_ptr<IAssets> assets) : assets(std::move(assets)) {}

    const std::shared_ptr<IAssets> assets;
};

class IAssetsCreator : public IService {
public:
    static Core::ServiceReferenceAttribute Reference() { return {"Assets", "Creator"}; }
    virtual std::shared_ptr<IAssets> CreateAssets(const std::string& path, bool isInternal) = 0;
};

class IAssetsDownloaderCreator : public IService {
public:
    static Core::ServiceReferenceAttribute Reference() { return {"AssetsDownloader", "Creator"}; }
    virtual std::shared_ptr<IAssetsDownloader> CreateAssetsDownloader(std::shared_ptr<IAssets> assets) = 0;
};

}  // namespace Telvo::APPFramework::Protocol

namespace Telvo::APPFramework::Core {

/// Whether a path from outside stays within the folder that it is joined to: relative, with names between
/// single slashes, none of them "." or "..".
bool StaysInFolder(std::string_view path);

/// Gets what a storage bucket asks of its readers. The buckets in use ask nothing, so it's done at once.
class GetTelvoVumBucket : public Utility::CheckProcedure {
public:
    struct TelvoVumBucket {
        std::string accessKeyId, secretAccessKey, sessionToken, vumPathPrefix, developId;
        int32_t errorCode = 0;
        bool Internal = false;
    };

    explicit GetTelvoVumBucket(const std::string& urlPrefix);
    const TelvoVumBucket& BucketInfo() const { return m_VumBucket; }

private:
    TelvoVumBucket m_VumBucket;
};

}  // namespace Telvo::APPFramework::Core

namespace Telvo::APPFramework::Impl {

class Assets : public Protocol::IAssets {
public:
    Assets(std::string url, std::string dir, bool localConfig, engine::AddressCheck check = {});

    std::string ResourceDir() const override { return resourceDir; }
    bool UseLocalConfig() const override { return useLocalConfig; }
    std::string GetRoot() const override { return root; }
    std::string GetName() const override { return name; }
    std::string GetLocal() const override { return local; }
    engine::Task<> GetUrlAuthentication() const override { return {}; }
    std::string GetUrlPath() const override { return urlPath; }
    engine::AddressCheck GetUrlCheck() const override { return m_check; }

private:
    std::string root, name, local;
    engine::AddressCheck m_check;
};

/// A package in a storage bucket.
class VumAssets : public Assets {
public:
    using Assets::Assets;
    engine::Task<> GetUrlAuthentication() const override;
};

/// Makes packages that are never updated.
class AssetsCreator : public Protocol::IAssetsCreator {
public:
    std::shared_ptr<Protocol::IAssets> CreateAssets(const std::string& path, bool isInternal) override;
};

}  // namespace Telvo::APPFramework::Impl

namespace Telvo::APPFramework {

/// Packages and their updaters, as the registered services make them.
class AssetsFactory {
public:
    static std::shared_ptr<Protocol::IAssets> CreateAssets(const std::string& path, bool isInternal);
    static std::shared_ptr<Protocol::IAssetsDownloader> CreateAssetsDownloader(
        std::shared_ptr<Protocol::IAssets> assets);
};

}  // namespace Telvo::APPFramework
