#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "client/framework/Service.h"
#include "engine/base/Delegate.h"
#include "engine/base/Describe.h"

namespace Telvo::Zuzi::QEL::Frame::Protocol {

/// Options for the start of the native core, which handles the network traffic. They contain secrets, so
/// there is no ToString() for logs.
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

    /// Returns the options as JSON for the native core. The keys have the same names and order as the members
    /// of this struct. Unset options are null.
    std::string JsonString() const;
};
BOOST_DESCRIBE_STRUCT(FrameOptions, (),
                      (platform, ak, sk, env, data_path, device_id, device_name, client_version,
                       client_channel, api_gateway_domain, business_domain, log, log_level,
                       meta_capability_domain))

/// The native core, which handles the network traffic of all native libraries. Start it before the other
/// libraries, and stop it after them. Main thread only.
class IFrameService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"FrameService", "Frame"}; }

    /// Code 0 means success.
    using InitCallback = engine::Delegate<void(int32_t code)>;
    /// Levels: 0 debug, 1 info, 2 warning, 3 error.
    using LogCallback = engine::Delegate<void(int32_t level, const std::string& text)>;

    /// Starts the native core. `initCallback` gets the result, either before this function returns or during
    /// a later Update(). After a failure, Init() may be called again; only the callback of the latest call
    /// gets results.
    virtual void Init(const FrameOptions& frameOptions, InitCallback initCallback) = 0;
    virtual void Uninit() = 0;
    /// Call this once per frame. It delivers all responses and events of the native libraries.
    virtual void Update() = 0;
    /// Releases a buffer that a native library handed out.
    virtual void MemoryFree(void* buffer) = 0;
    /// Passes data for fraud detection to the native core: JSON about the device and the user.
    virtual void SetRisk(const std::optional<std::string>& param) = 0;
    virtual void SetLogCallback(LogCallback logCallback) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Frame::Protocol
