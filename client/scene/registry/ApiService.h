#pragma once

#include <functional>
#include <optional>

#include "client/scene/description/SCSceneModel.h"
#include "engine/base/Describe.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

// --- Responses of the back end

template <typename T>
struct HttpResp {
    static constexpr const char* Success = "suc0000";

    std::string error_code;
    std::optional<T> data;

    BOOST_DESCRIBE_CLASS(HttpResp, (), (error_code, data), (), ())
};

struct HttpComponentConfigInfo {
    std::string version, config_url;
    /// Null until ApiService::FetchConfiguration() has loaded it.
    std::shared_ptr<SCGeneralComponentModel> configModel;
};
BOOST_DESCRIBE_STRUCT(HttpComponentConfigInfo, (), (version, config_url))

struct HttpComponentInfo {
    std::string id;
    /// Base address of the component's files.
    std::string vum_url;
    HttpComponentConfigInfo config_info;
    int32_t disable = 0, state = 0;

    bool IsDisabled() const { return disable == 1; }
    bool IsOffline() const { return state == 0; }
};
BOOST_DESCRIBE_STRUCT(HttpComponentInfo, (), (id, vum_url, config_info, disable, state))

struct HttpComponentData {
    std::optional<std::vector<HttpComponentInfo>> list;

    /// Returns the first component with this id, or null if the registry doesn't know it.
    const HttpComponentInfo* Find(const std::string& id) const;
};
BOOST_DESCRIBE_STRUCT(HttpComponentData, (), (list))

/// Sends requests to the back end's registry of components.
class ApiService {
public:
    using OnComplete = std::function<void(bool success, const HttpComponentData& data)>;

    /// Asks the back end's component registry about the components `ids`. `onComplete` is called in any case.
    /// The result doesn't include the configurations yet; see FetchConfiguration().
    static void QueryComponentInfo(const std::vector<std::string>& ids, OnComplete onComplete);
    /// Loads the component's configuration from its `config_url` and returns `info` with it. The
    /// configuration gets its id and version from `info`, not from the file. `configModel` stays null if the
    /// configuration can't be loaded or used.
    static engine::Task<HttpComponentInfo> FetchConfiguration(HttpComponentInfo info);
    /// Returns the registry's entry for a component, including the component's configuration. Returns
    /// `std::nullopt` if the registry doesn't know the component or if its configuration can't be loaded.
    static engine::Task<std::optional<HttpComponentInfo>> FindComponent(std::string id);
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
