#pragma once

#include <optional>
#include <string>

#include "client/framework/Singleton.h"
#include "client/voice/record/RecordVoice.h"
#include "engine/base/Delegate.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Speech input for text fields. Records until the user stops speaking, and passes the recognised text to a
/// callback.
///
///     ASRHelper::Instance()->ASRStartRecord(answered, 3, 3, 0.5);
///
/// During the recording, nearby players don't hear the user, and the wake word isn't recognised.
class ASRHelper : public VR::Singleton2<ASRHelper> {
public:
    /// If `ok` is true, `text` is what the user said. Otherwise `text` is empty, and `message` gives the
    /// reason.
    using ASRResult = engine::Delegate<void(bool ok, const std::string& message, const std::string& text)>;

    /// Starts a recording, and calls `asrResult` once with the recognised text. If the user doesn't speak,
    /// the recording ends after `normVolumeTime` seconds. If the user speaks, it ends after `endTime` seconds
    /// of silence. A volume of at least `normVolume` counts as speech; volumes go from 0 to 99.
    ///
    /// If the owner of `asrResult` is destroyed, the recording is cancelled. Calling this function again
    /// replaces the running recording, whose callback is then never called.
    void ASRStartRecord(ASRResult asrResult, float normVolume, float normVolumeTime, float endTime);

    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(ASRHelper, (VR::Singleton2<ASRHelper>), (), (), ())

private:
    struct Listening {
        ASRResult asrResult;
        /// A volume that is at least this high counts as speech.
        float speechVolume;
        /// Seconds of silence that end the recording. Once the user speaks, `maxSilence` is set to
        /// `maxSilenceAfterSpeech`.
        float maxSilence, maxSilenceAfterSpeech;
        /// Time when the user last spoke, in seconds of game time. Until the user speaks, time when the
        /// recording began.
        double silentSince;
    };

    void UpdateSilentSince();
    void End();
    static void ReserveMicrophone(bool on);
    engine::Task<> Recognise(ASRResult asrResult, engine::Asset<engine::AudioClip> clip, size_t samples);

    std::optional<LOM::Moxel::RecordVoice> record;
    std::optional<Listening> m_listening;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
