#pragma once

#include "client/world/protocol/IFrameService.h"

namespace Telvo::Zuzi::QEL::Frame {

class FrameService : public Protocol::IFrameService {
public:
    void Init(const Protocol::FrameOptions& frameOptions, InitCallback initCallback) override;
    /// Stops the native core, which handles the network traffic. Pending requests get no response any more,
    /// so this function calls their handlers with a connection error.
    void Uninit() override;
    void Update() override;
    void MemoryFree(void* buffer) override;
    void SetRisk(const std::optional<std::string>& param) override;
    void SetLogCallback(LogCallback logCallback) override;

private:
    static void OnInit(int32_t code);
    static void OnLog(int32_t level, void* data, int32_t len);

    // Static, since the library's callbacks don't say which object they're for.
    inline static InitCallback mInitCallback;
    inline static LogCallback mLogCallback;
};

}  // namespace Telvo::Zuzi::QEL::Frame
