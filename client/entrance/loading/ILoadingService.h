#pragma once

#include <memory>

#include "client/config/application/VersionData.h"
#include "client/framework/Service.h"
#include "engine/base/Describe.h"

namespace Telvo::Zuzi::QEL::Loading {

/// What the user is waiting for: an update of the application, an update of its content, or another scene.
enum class LoadingMode : int32_t { PackageUpdate = 0, HotfixUpdate = 1, SceneSwitch = 2 };
BOOST_DESCRIBE_ENUM(LoadingMode, PackageUpdate, HotfixUpdate, SceneSwitch)

/// Base class of the additional arguments for ILoadingService::Open(). Each LoadingMode has its own subclass.
class OpenExtra {
public:
    virtual ~OpenExtra() = default;
};

struct OpenExtra_PackageUpdate : OpenExtra {
    explicit OpenExtra_PackageUpdate(std::shared_ptr<Config::Define::VersionData> vd)
        : versionData(std::move(vd)) {}

    std::shared_ptr<Config::Define::VersionData> versionData;
};

struct OpenExtra_HotfixUpdate : OpenExtra {};

struct OpenExtra_SceneSwitch : OpenExtra {
    explicit OpenExtra_SceneSwitch(uint64_t spaceID, bool setProcess = false, bool forceNew = false)
        : spaceID(spaceID), setProcess(setProcess), forceNew(forceNew) {}

    uint64_t spaceID = 0;
    /// Whether the progress bar is nearly full from the start. Use this for scenes that load in a moment.
    bool setProcess = false;
    /// If a loading screen is already open, whether to start it again from the beginning.
    bool forceNew = false;
};

/// The loading screen for updates and scene switches. Main thread only.
///
///     const auto loading = ServiceManager::Get<ILoadingService>();
///     loading->Open(LoadingMode::HotfixUpdate, 0, megabytes, nullptr);
///     loading->Refresh(0.5f);
///     loading->Close();
///
/// Refresh() is only for updates. The progress of a scene switch comes from CoreEvents of the type
/// "SceneLoading". If a loading screen for another mode is open, Open() closes it at once.
class ILoadingService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"Loading", "Loading"}; }

    /// Opens the loading screen. For updates, `cur` is the progress from 0 to 1. For content updates, `total`
    /// is the size of the download in megabytes. Returns false if the screen can't be created, or if it was
    /// already open for a scene switch: then it's only shown again.
    virtual bool Open(LoadingMode mode, float cur, float total, const std::shared_ptr<OpenExtra>& extra) = 0;
    /// Closes the loading screen. After a scene switch, the progress bar first runs to its end. Then the
    /// screen closes, and the message "OnLoadingPanelEnd" is posted.
    virtual void Close() = 0;
    virtual void Refresh(float cur) = 0;
    virtual bool IsLoading() const = 0;
};

}  // namespace Telvo::Zuzi::QEL::Loading
