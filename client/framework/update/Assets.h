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

// Content packages. A package is a folder of downloaded content below the persistent data folder, and its
// files are kept up to date from a web address. AssetsDownloader updates a package: HotfixUpdate finds out
// which files have changed, and AssetsUpdateAsync downloads them with UpdateListDownloader.

namespace Telvo::APPFramework::Protocol {

/// Name, folder and web address of a content package. Immutable.
class IAssets {
public:
    virtual ~IAssets() = default;

    /// Returns the package's folder, relative to the persistent data folder.
    virtual std::string ResourceDir() const = 0;
    /// Returns whether a version of the package was shipped with the client. The version check then takes
    /// this version into account.
    virtual bool UseLocalConfig() const = 0;
    virtual std::string GetRoot() const = 0;
    virtual std::string GetName() const = 0;
    /// Returns the absolute path of the package's folder.
    virtual std::string GetLocal() const = 0;
    /// Returns a task that the version check awaits before its first request, for example to get access to
    /// the server. May be an empty task.
    virtual engine::Task<> GetUrlAuthentication() const = 0;
    /// Returns the web address of the package's folder, without a slash at the end. Empty if the package is
    /// never updated.
    virtual std::string GetUrlPath() const = 0;
    /// Returns a function that decides from which addresses the version list and the files may be downloaded.
    /// It's called for redirect targets as well.
    virtual engine::AddressCheck GetUrlCheck() const { return {}; }

protected:
    IAssets(std::string url, std::string folder, bool hasShippedVersion)
        : urlPath(std::move(url)), resourceDir(std::move(folder)), useLocalConfig(hasShippedVersion) {}

    const std::string urlPath, resourceDir;
    const bool useLocalConfig;
};

/// Updates one package. First run CheckUpdate() to its end. If NeedUpdate() returns true then, call
/// StartUpdate() and check isDone() once a frame. After a successful update, call CleanOldBundles(). Main
/// thread only.
class IAssetsDownloader {
public:
    virtual ~IAssetsDownloader() = default;

    virtual const IAssets& Assets() const = 0;
    virtual bool CheckUpdateDone() const = 0;
    virtual bool NeedUpdate() const = 0;
    /// The next three functions return sizes in bytes: of all files in the package, of the files to download,
    /// and of the files that have been downloaded.
    virtual int64_t TotalSize() const = 0;
    virtual int64_t UpdateSize() const = 0;
    virtual int64_t CurrentSize() const = 0;
    /// Returns the update's progress from 0 to 1.
    virtual float Progress() const = 0;
    /// Returns whether the update is over. Also true if no update was started.
    virtual bool isDone() const = 0;
    virtual std::string ErrorUrl() const = 0;
    /// Returns the error of the last update. If no update has ended yet, returns the error of the version
    /// check. Empty if there was no error.
    virtual std::string ErrorMessage() const = 0;
    /// Returns whether the update is verifying a file or writing the version list. Progress() doesn't change
    /// during that time, but the update isn't stuck.
    virtual bool Busy() const = 0;
    virtual engine::Task<> CheckUpdate() = 0;
    virtual void StartUpdate() = 0;
    /// Cancels a running check or update. Blocks until no thread accesses the package's files any more.
    virtual void StopUpdate() = 0;
    /// Stops a running check or update without blocking. Calls `onStopEnd` when no thread accesses files any
    /// more.
    virtual void StopUpdateAsync(std::function<void()> onStopEnd) = 0;
    /// Deletes downloaded bundles that the new version of the package doesn't contain.
    virtual void CleanOldBundles() = 0;
    /// Returns whether an update was interrupted. The package may then have files of two versions, and can't
    /// be used until another update has succeeded.
    virtual bool IsUnfinished() const = 0;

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

/// Returns whether a path from an untrusted source stays within the folder that it's appended to. It must be
/// relative, with single slashes between names, and none of the names may be "." or "..".
bool StaysInFolder(std::string_view path);

/// Gets the access keys for a storage bucket. The buckets in use need no keys, so this step is done
/// immediately.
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
    Assets(std::string url, std::string folder, bool hasShippedVersion, engine::AddressCheck check = {});

    std::string ResourceDir() const override { return resourceDir; }
    bool UseLocalConfig() const override { return useLocalConfig; }
    std::string GetRoot() const override { return root; }
    std::string GetName() const override { return name; }
    std::string GetLocal() const override { return local; }
    engine::Task<> GetUrlAuthentication() const override { return {}; }
    std::string GetUrlPath() const override { return urlPath; }
    engine::AddressCheck GetUrlCheck() const override { return m_urlCheck; }

private:
    std::string root, name, local;
    engine::AddressCheck m_urlCheck;
};

/// Describes a package in a storage bucket.
class VumAssets : public Assets {
public:
    using Assets::Assets;
    engine::Task<> GetUrlAuthentication() const override;
};

/// Creates `IAssets` objects for packages that are never updated.
class AssetsCreator : public Protocol::IAssetsCreator {
public:
    std::shared_ptr<Protocol::IAssets> CreateAssets(const std::string& path, bool isInternal) override;
};

}  // namespace Telvo::APPFramework::Impl

namespace Telvo::APPFramework {

/// Creates `IAssets` objects, each of which describes a content package, and the downloaders that update
/// these packages. Uses the services IAssetsCreator and IAssetsDownloaderCreator.
class AssetsFactory {
public:
    static std::shared_ptr<Protocol::IAssets> CreateAssets(const std::string& path, bool isInternal);
    static std::shared_ptr<Protocol::IAssetsDownloader> CreateAssetsDownloader(
        std::shared_ptr<Protocol::IAssets> assets);
};

}  // namespace Telvo::APPFramework
