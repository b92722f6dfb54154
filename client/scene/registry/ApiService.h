#pragma once

#include <functional>
#include <optional>

#include "client/scene/description/SCSceneModel.h"
#include "engine/base/Describe.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

// --- What the back end answers

template <typename T>
struct HttpResp {
    static constexpr const char* Success = "suc0000";

    std::string error_code;
    std::optional<T> data;

    BOOST_DESCRIBE_CLASS(HttpResp, (), (error_code, data), (), ())
};

struct HttpComponentConfigInfo {
    std::string version, config_url;
    /// See ApiService::FetchConfiguration().
    std::shared_ptr<SCGeneralComponentModel> configModel;
};
BOOST_DESCRIBE_STRUCT(HttpComponentConfigInfo, (), (version, config_url))

struct HttpComponentInfo {
    std::string id;
    /// Below it are the component's files.
    std::string vum_url;
    HttpComponentConfigInfo config_info;
    int32_t disable = 0, state = 0;

    bool Disabled() const { return disable == 1; }
    bool Offline() const { return state == 0; }
};
BOOST_DESCRIBE_STRUCT(HttpComponentInfo, (), (id, vum_url, config_info, disable, state))

struct HttpComponentData {
    std::optional<std::vector<HttpComponentInfo>> list;

    /// The first of that id; none when it isn't known.
    const HttpComponentInfo* Find(const std::string& id) const;
};
BOOST_DESCRIBE_STRUCT(HttpComponentData, (), (list))

/// Asks the registry of components.
class ApiService {
public:
    using OnComplete = std::function<void(bool success, const HttpComponentData& data)>;

    /// Called back in any case. The configurations aren't there yet.
    static void QueryComponentInfo(const std::vector<std::string>& ids, OnComplete onComplete);
    /// Adds to the component's facts what is at its `config_url`, with the registry's id and version; nothing
    /// when there is nothing of use.
    static engine::Task<HttpComponentInfo> FetchConfiguration(HttpComponentInfo info);
    /// Of one component that can be made: none when it isn't known or has no configuration.
    static engine::Task<std::optional<HttpComponentInfo>> FindComponent(std::string id);
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
