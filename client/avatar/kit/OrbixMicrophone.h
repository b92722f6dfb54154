#pragma once

#include "engine/audio/Microphone.h"
#include "engine/scene/SceneObject.h"

namespace LOM::Ivra {

/// Records a clip from a microphone, and measures a rough volume for a level meter. Scene scripts use this
/// class.
class OrbixMicrophone {
public:
    int32_t LengthSec = 60, Frequency = 16000;
    /// Name of the microphone to use. If no such microphone is connected, Start() replaces the name by that
    /// of the first one. Empty if there is no microphone, and until the user has given permission.
    std::string DeviceNameMIC;

    /// Asks the user for permission to record. `host` runs the task that waits for the answer.
    explicit OrbixMicrophone(engine::Component& host);
    virtual ~OrbixMicrophone() { m_permission.Stop(); }

    /// Returns the clip of the last recording. Null before the first Start(), or if the last Start() failed.
    engine::Asset<engine::AudioClip> ResultClip() const {
        return m_recording ? m_recording->Clip() : nullptr;
    }
    /// Starts a new recording, which ends by itself after `LengthSec` seconds.
    virtual void Start();
    virtual void End();
    /// Returns the volume of the last samples, from 0 to 99. Returns 0 while nothing is recorded.
    virtual float GetVolume() const;

protected:
    std::shared_ptr<engine::Recording> m_recording;

private:
    engine::Task<> AskForPermission();
    void ChooseDevice();

    engine::TaskHandle m_permission;
};

}  // namespace LOM::Ivra
