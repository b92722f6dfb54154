#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "client/framework/Service.h"
#include "engine/base/Describe.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Environment::Protocol {

/// The ids of the environments in the table.
enum RunEnvironment : int32_t {
    DEVELOP_ENVIRONMENT = 2,
    ONLINE_ENVIRONMENT = 7,
    TEST_ENVIRONMENT_AUDIT = 8,
    ONLINE_ENVIRONMENT_AUDIT = 9,
    TEST_ENVIRONMENT = 11
};

/// The build's flavour.
enum class RunVersion { NORMAL = 0, DEVELOP = 1 };

/// Where one environment's servers are, as "envConfig.json" names them. Domains are a scheme and a host
/// without a slash at the end: paths are put right behind them.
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
    /// A number, never a host's name.
    std::string cloudcontrol_ip;
    int32_t cloudcontrol_port = 0;
    int64_t bigworld_id = 0;
};
BOOST_DESCRIBE_STRUCT(EnvironmentConfig, (),
                      (id, name, bussiness_domain, apigateway_domain, meta_capability_domain,
                       vr_server_login_domain, vr_server_anonymous_login_domain, develop_cdn_domain_normal,
                       develop_cdn_domain_develop, develop_cdn_domain_audit, internal_cdn_domain,
                       pass_login_url, pta_domain, s3_endpoint, shop_domain, vrfe_domain, vr_web_domain,
                       cloudcontrol_ip, cloudcontrol_port, bigworld_id))

/// The file's form.
struct EnvironmentConfigList {
    std::vector<EnvironmentConfig> envs;
};
BOOST_DESCRIBE_STRUCT(EnvironmentConfigList, (), (envs))

/// Which servers the client talks to: the chosen environment and the table of all of them.
///
/// Every address is looked up here when it is needed, so a new choice or a new table counts from the next
/// request. Main thread only.
class IEnvironmentManager : public APPFramework::Protocol::IService {
public:
    using Entry = std::shared_ptr<const EnvironmentConfig>;

    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"Environment", "Env"}; }

    /// A RunEnvironment; 0 until it is chosen.
    virtual int32_t Environment() const = 0;
    virtual void SetEnvironment(int32_t environment) = 0;
    virtual RunVersion Version() const = 0;
    virtual void SetVersion(RunVersion version) = 0;
    virtual std::vector<Entry> EnvironmentConfigList() const = 0;
    /// None while the table has no entry for the chosen environment.
    virtual Entry CurEnvironmentConfig() const = 0;

    /// Fills the table anew from the shipped file; without a readable one it ends up empty.
    virtual engine::Task<> InitLocalConfig() = 0;
    /// Lays what cloud control knows as "envConfig" over the table. Ends with the answer, or at once when
    /// cloud control isn't started.
    virtual engine::Task<> InitCloudConfig() = 0;
    /// The table without what cloud control has laid over it, which comes in plain text.
    virtual std::vector<Entry> ShippedConfigList() const = 0;
};

}  // namespace Telvo::Zuzi::QEL::Environment::Protocol
