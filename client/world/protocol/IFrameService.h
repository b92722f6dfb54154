#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "client/framework/Service.h"
#include "engine/base/Delegate.h"
#include "engine/base/Describe.h"

namespace Telvo::Zuzi::QEL::Frame::Protocol {

/// What the native core is started with. Holds secrets: has no text form for logs on purpose.
struct FrameOptions {
    using Text = std::optional<std::string>;

    Text platform;
    Text ak;
    Text sk;
    Text env;
    Text data_path;
    Text device_id;
    Text device_name;
    Text client_version;
    Text client_channel;
    Text api_gateway_domain;
    Text business_domain;
    Text log;
    Text log_level;
    Text meta_capability_domain;

    /// The members in this order, null for an unset one: what the native core reads.
    std::string JsonString() const;
};
BOOST_DESCRIBE_STRUCT(FrameOptions, (),
                      (platform, ak, sk, env, data_path, device_id, device_name, client_version,
                       client_channel, api_gateway_domain, business_domain, log, log_level,
                       meta_capability_domain))

/// The native core, which carries the traffic of all native libraries. Started before every other one of
/// them, stopped after them. Main thread only.
class IFrameService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"FrameService", "Frame"}; }

    /// 0 is success.
    using InitCallback = engine::Delegate<void(int32_t code)>;
    /// Levels: 0 debug, 1 info, 2 warning, 3 error.
    using LogCallback = engine::Delegate<void(int32_t level, const std::string& text)>;

    /// Answers inside the call or from a later Update(). May be called again after a failure; only the last
    /// handler hears results.
    virtual void Init(const FrameOptions& frameOptions, InitCallback initCallback) = 0;
    virtual void Uninit() = 0;
    /// Once per frame. Every answer and event of the native libraries arrives from inside this call.
    virtual void Update() = 0;
    /// Releases a buffer that a native library handed out.
    virtual void MemoryFree(void* buffer) = 0;
    /// The current risk facts as JSON.
    virtual void SetRisk(const std::optional<std::string>& param) = 0;
    virtual void SetLogCallback(LogCallback logCallback) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Frame::Protocol
