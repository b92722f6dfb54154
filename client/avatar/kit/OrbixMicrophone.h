#pragma once

#include "engine/audio/Microphone.h"
#include "engine/scene/SceneObject.h"

namespace LOM::Ivra {

/// Records one clip from a microphone, for scene scripts, with a rough level for a meter.
class OrbixMicrophone {
public:
    int32_t LengthSec = 60, Frequency = 16000;
    /// The first one, unless somebody has chosen another that is there. Empty until the user has allowed it,
    /// and without a microphone.
    std::string DeviceNameMIC;

    /// Asks for permission on the host's time.
    explicit OrbixMicrophone(engine::Component& host);
    virtual ~OrbixMicrophone() { m_permission.Stop(); }

    /// None before the first start.
    engine::Asset<engine::AudioClip> ResultClip() const {
        return m_recording ? m_recording->Clip() : nullptr;
    }
    /// Ends by itself when the clip is full.
    virtual void Start();
    virtual void End();
    /// 0 to 99, of what came in last.
    virtual float GetVolume() const;

protected:
    std::shared_ptr<engine::Recording> m_recording;

private:
    engine::Task<> AskForPermission();
    void ChooseDevice();

    engine::TaskHandle m_permission;
};

}  // namespace LOM::Ivra
