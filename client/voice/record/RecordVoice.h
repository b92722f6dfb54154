#pragma once

#include "client/avatar/kit/OrbixMicrophone.h"

namespace LOM::Moxel {

/// Records one voice from the first microphone, for a minute at most, beside whoever else listens.
///
///     record.Start();
///     while (record.KeepTime()) { ... record.GetVolume() ... }      // once a frame
///     const std::string pcm = AudioClipConvert::ToBytesPCM(*record.ResultClip(), record.Recorded());
class RecordVoice : public Ivra::OrbixMicrophone {
public:
    using OrbixMicrophone::OrbixMicrophone;

    void Start() override;
    void End() override;
    /// Ends the recording after LengthSec seconds. Whether it still runs.
    virtual bool KeepTime();
    /// How many samples of the clip are filled.
    size_t Recorded() const { return m_recording ? m_recording->Position() : 0; }

private:
    bool m_isTiming = false;
    double m_startTime = 0;
};

}  // namespace LOM::Moxel
