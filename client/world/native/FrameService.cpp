#include "client/world/native/FrameService.h"

#include "client/world/native/Adapters.h"
#include "client/world/native/Border.h"
#include "client/world/native/DataParser.h"
#include "client/world/native/HostHandles.h"
#include "engine/base/JsonMapping.h"

namespace Telvo::Zuzi::QEL::Frame {

std::string Protocol::FrameOptions::JsonString() const { return engine::ToJson(*this).Write(); }

void FrameService::Init(const Protocol::FrameOptions& frameOptions, InitCallback initCallback) {
    mInitCallback = std::move(initCallback);
    FrameAdapter::Init(frameOptions.JsonString().c_str(), &OnInit);
}

void FrameService::Uninit() {
    // Calling a null delegate does nothing, so the library may still make callbacks.
    mInitCallback = nullptr;
    mLogCallback = nullptr;
    FrameAdapter::Uninit();
    // Pending requests get no response any more, so this calls their handlers with an error.
    Common::HostHandles::GiveUpRequests();
}

void FrameService::Update() { FrameAdapter::Update(); }

void FrameService::MemoryFree(void* buffer) { FrameAdapter::MemoryFree(buffer); }

void FrameService::SetRisk(const std::optional<std::string>& param) {
    FrameAdapter::SetRisk(param ? param->c_str() : nullptr);
}

void FrameService::SetLogCallback(LogCallback logCallback) {
    mLogCallback = std::move(logCallback);
    FrameAdapter::SetLogCallback(&OnLog);
}

void FrameService::OnInit(int32_t code) {
    Common::LogExceptions("Frame.FrameInitCallback", [&] { mInitCallback(code); });
}

/// Called by the native core with a text for the log.
void FrameService::OnLog(int32_t level, void* data, int32_t len) {
    // Frees `data` at the end.
    const Common::ScopedIntPtr buffer(data);
    Common::LogExceptions("Frame.FrameLogCallback", [&] {
        std::string text;
        World::Core::Utils::DataParser::Parse(data, len, text);
        mLogCallback(level, text);
    });
}

}  // namespace Telvo::Zuzi::QEL::Frame
