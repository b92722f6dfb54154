#pragma once

#include "client/avatar/kit/OrbixMicrophone.h"

namespace LOM::Moxel {

/// Records speech from the first microphone, for up to a minute. Other recordings can run at the same time.
///
///     record.Start();
///     while (record.KeepTime()) { ... record.GetVolume() ... }      // once a frame
///     const std::string pcm = AudioClipConvert::ToBytesPCM(*record.ResultClip(), record.SampleCount());
class RecordVoice : public Ivra::OrbixMicrophone {
public:
    using OrbixMicrophone::OrbixMicrophone;

    void Start() override;
    void End() override;
    /// Ends the recording if it has reached `LengthSec` seconds. Returns whether it's still running. Call
    /// this once a frame.
    virtual bool KeepTime();
    /// Returns how many samples have been recorded.
    size_t SampleCount() const { return m_recording ? m_recording->Position() : 0; }

private:
    /// Whether a recording is running, and when it began, in seconds of game time.
    bool m_isTiming = false;
    double m_startTime = 0;
};

}  // namespace LOM::Moxel
