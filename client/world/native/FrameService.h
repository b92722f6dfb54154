#pragma once

#include "client/world/protocol/IFrameService.h"

namespace Telvo::Zuzi::QEL::Frame {

class FrameService : public Protocol::IFrameService {
public:
    void Init(const Protocol::FrameOptions& frameOptions, InitCallback initCallback) override;
    /// Requests that are still open are answered with a connection error: the libraries won't do it any more.
    void Uninit() override;
    void Update() override;
    void MemoryFree(void* buffer) override;
    void SetRisk(const std::optional<std::string>& param) override;
    void SetLogCallback(LogCallback logCallback) override;

private:
    static void OnInit(int32_t code);
    static void OnLog(int32_t level, void* data, int32_t len);

    // Of the process, since the library's callbacks bring no host.
    inline static InitCallback mInitCallback;
    inline static LogCallback mLogCallback;
};

}  // namespace Telvo::Zuzi::QEL::Frame
