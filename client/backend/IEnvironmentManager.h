#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "client/framework/Service.h"
#include "engine/base/Describe.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Environment::Protocol {

/// Ids of the environments. Each environment is a set of servers, described by an EnvironmentConfig.
enum RunEnvironment : int32_t {
    DEVELOP_ENVIRONMENT = 2,
    ONLINE_ENVIRONMENT = 7,
    TEST_ENVIRONMENT_AUDIT = 8,
    ONLINE_ENVIRONMENT_AUDIT = 9,
    TEST_ENVIRONMENT = 11
};

/// Kind of client: NORMAL for users, DEVELOP for developers, who work in a sandbox with its own servers.
enum class RunVersion { NORMAL = 0, DEVELOP = 1 };

/// Addresses of one environment's servers, as in "envConfig.json". Each domain is a scheme and a host without
/// a slash at the end, since paths are appended directly.
struct EnvironmentConfig {
    int32_t id = 0;
    std::string name;
    std::string bussiness_domain;
    std::string apigateway_domain;
    std::string meta_capability_domain;
    std::string vr_server_login_domain;
    std::string vr_server_anonymous_login_domain;
    std::string develop_cdn_domain_normal;
    std::string develop_cdn_domain_develop;
    std::string develop_cdn_domain_audit;
    std::string internal_cdn_domain;
    std::string pass_login_url;
    std::string pta_domain;
    std::string s3_endpoint;
    std::string shop_domain;
    std::string vrfe_domain;
    std::string vr_web_domain;
    /// IP address, not a host name.
    std::string cloudcontrol_ip;
    int32_t cloudcontrol_port = 0;
    /// Not used by the client.
    int64_t bigworld_id = 0;
};
BOOST_DESCRIBE_STRUCT(EnvironmentConfig, (),
                      (id, name, bussiness_domain, apigateway_domain, meta_capability_domain,
                       vr_server_login_domain, vr_server_anonymous_login_domain, develop_cdn_domain_normal,
                       develop_cdn_domain_develop, develop_cdn_domain_audit, internal_cdn_domain,
                       pass_login_url, pta_domain, s3_endpoint, shop_domain, vrfe_domain, vr_web_domain,
                       cloudcontrol_ip, cloudcontrol_port, bigworld_id))

/// Content of "envConfig.json".
struct EnvironmentConfigList {
    std::vector<EnvironmentConfig> envs;
};
BOOST_DESCRIBE_STRUCT(EnvironmentConfigList, (), (envs))

/// Holds the table of environments, and which of them is chosen. An environment is a set of servers: the
/// client talks to those of the chosen one.
///
/// Every request looks up its address here, so a new choice or a new table takes effect with the next
/// request. Main thread only.
class IEnvironmentManager : public APPFramework::Protocol::IService {
public:
    using Entry = std::shared_ptr<const EnvironmentConfig>;

    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"Environment", "Env"}; }

    /// Returns a RunEnvironment, or 0 before an environment is chosen.
    virtual int32_t Environment() const = 0;
    virtual void SetEnvironment(int32_t environment) = 0;
    virtual RunVersion Version() const = 0;
    virtual void SetVersion(RunVersion version) = 0;
    virtual std::vector<Entry> EnvironmentConfigList() const = 0;
    /// Returns the chosen environment, or null if the table of environments doesn't contain it.
    virtual Entry CurEnvironmentConfig() const = 0;

    /// Replaces the table of environments with the one in the shipped file "envConfig.json". If the file
    /// can't be read, the table becomes empty.
    virtual engine::Task<> InitLocalConfig() = 0;
    /// Adds environments to the table, or replaces those with the same ids. Cloud control, the remote
    /// configuration, sends them as "envConfig". The task waits for this answer, but only while the stream to
    /// cloud control is open.
    virtual engine::Task<> InitCloudConfig() = 0;
    /// Returns the table of environments without changes by cloud control. Use this to decide which servers
    /// to trust: texts from cloud control may come unencrypted.
    virtual std::vector<Entry> ShippedConfigList() const = 0;
};

}  // namespace Telvo::Zuzi::QEL::Environment::Protocol
