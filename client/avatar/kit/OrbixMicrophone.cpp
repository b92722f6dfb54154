#include "client/avatar/kit/OrbixMicrophone.h"

#include <algorithm>

#include "client/framework/App.h"
#include "client/framework/device/DeviceInterface.h"
#include "engine/base/Log.h"

namespace LOM::Ivra {

using Telvo::APPFramework::Native::DeviceInterface;
using Telvo::APPFramework::Native::PermissionType;

namespace {

bool IsMicrophoneForbidden() {
    return Telvo::APPFramework::Utility::App::IsAndroid() &&
           !DeviceInterface::Instance()->HasUserAuthorizedPermission(PermissionType::Microphone);
}

}  // namespace

OrbixMicrophone::OrbixMicrophone(engine::Component& host) {
    m_permission = host.StartTask(AskForPermission());
}

engine::Task<> OrbixMicrophone::AskForPermission() {
    // Ask only once, but keep checking: users who refuse can still give permission in the system settings.
    if (IsMicrophoneForbidden()) DeviceInterface::Instance()->RequestPemission({PermissionType::Microphone});
    while (IsMicrophoneForbidden()) co_await engine::Seconds(1);
    ChooseDevice();
}

/// Keeps the chosen microphone if it's connected, otherwise chooses the first one. Chooses none until the
/// user has given permission.
void OrbixMicrophone::ChooseDevice() {
    std::vector<std::string> devices;
    if (!IsMicrophoneForbidden()) devices = engine::Microphone::Devices();

    const bool isConnected = std::ranges::find(devices, DeviceNameMIC) != devices.end();
    if (isConnected) return;
    DeviceNameMIC = devices.empty() ? "" : devices.front();
}

void OrbixMicrophone::Start() {
    End();
    // Choose again: since the last call, a microphone may have been plugged in or permitted.
    ChooseDevice();
    if (DeviceNameMIC.empty())
        m_recording = nullptr;
    else
        m_recording = engine::Microphone::Open(DeviceNameMIC, /*loop=*/false, LengthSec, Frequency);
    if (!m_recording) engine::LogWarning("There is no microphone to record from");
}

void OrbixMicrophone::End() {
    if (m_recording) m_recording->End();
}

float OrbixMicrophone::GetVolume() const {
    constexpr float MaxVolume = 99;
    /// Number of samples from which the volume is measured.
    constexpr size_t Window = 128;
    const bool isRecording = m_recording && m_recording->Running();
    if (!isRecording || m_recording->Position() <= Window) return 0;

    // The newest sample, at Position() - 1, is left out.
    float samples[Window] = {};
    m_recording->Clip()->Read(m_recording->Position() - Window - 1, samples);
    const float peak = *std::max_element(std::begin(samples), std::end(samples));
    return MaxVolume * std::max(0.0f, peak);
}

}  // namespace LOM::Ivra
