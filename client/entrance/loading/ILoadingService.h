#pragma once

#include <memory>

#include "client/config/application/VersionData.h"
#include "client/framework/Service.h"
#include "engine/base/Describe.h"

namespace Telvo::Zuzi::QEL::Loading {

/// What the user waits for.
enum class LoadingMode : int32_t { PackageUpdate = 0, HotfixUpdate = 1, SceneSwitch = 2 };
BOOST_DESCRIBE_ENUM(LoadingMode, PackageUpdate, HotfixUpdate, SceneSwitch)

/// What one mode wants to know beside the progress.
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
    /// Begins nearly full: for what is there in a moment.
    bool setProcess = false;
    /// Begins anew where a loading screen is up already.
    bool forceNew = false;
};

/// The loading screen, whatever the user waits for. Main thread only.
///
///     const auto loading = ServiceManager::Get<ILoadingService>();
///     loading->Open(LoadingMode::HotfixUpdate, 0, megabytes, nullptr);
///     loading->Refresh(0.5f);
///     loading->Close();
///
/// A scene switch tells its progress with the core event "SceneLoading" instead. Opening another mode closes
/// the one before at once.
class ILoadingService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"Loading", "Loading"}; }

    /// `cur` is from 0 to 1, `total` the download's megabytes. False when a scene switch only gets its screen
    /// back, or can't have one.
    virtual bool Open(LoadingMode mode, float cur, float total, const std::shared_ptr<OpenExtra>& extra) = 0;
    /// After a scene switch the progress runs to its end first; the bus hears "OnLoadingPanelEnd" then.
    virtual void Close() = 0;
    virtual void Refresh(float cur) = 0;
    virtual bool IsLoading() const = 0;
};

}  // namespace Telvo::Zuzi::QEL::Loading
