#pragma once

#include <optional>
#include <string>

#include "client/framework/Singleton.h"
#include "client/voice/record/RecordVoice.h"
#include "engine/base/Delegate.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Fills a text field by voice: records until the user is silent, and tells what was said.
///
///     ASRHelper::Instance()->ASRStartRecord(answered, 3, 3, 0.5);
///
/// While it records, nobody else hears the microphone.
class ASRHelper : public VR::Singleton2<ASRHelper> {
public:
    /// `message` says why it isn't `ok`; `text` is empty then.
    using ASRResult = engine::Delegate<void(bool ok, const std::string& message, const std::string& text)>;

    /// A level from 0 to 99 counts as speech from `normVolume` on. Ends after `normVolumeTime` seconds of
    /// silence, or `endTime` seconds once somebody has spoken, and at once with the owner of `asrResult`.
    /// Calls back once, but never for a recording that the next call takes the place of.
    void ASRStartRecord(ASRResult asrResult, float normVolume, float normVolumeTime, float endTime);

    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(ASRHelper, (VR::Singleton2<ASRHelper>), (), (), ())

private:
    struct Listening {
        ASRResult asrResult;
        float normVolume, normVolumeTime, endTime;
        /// When somebody spoke last, or when it began.
        double zeroVolumeTime;
    };

    bool GoesOn();
    void End();
    static void Reserve(bool microphone);
    engine::Task<> Recognise(ASRResult asrResult, engine::Asset<engine::AudioClip> clip, size_t samples);

    std::optional<LOM::Moxel::RecordVoice> record;
    std::optional<Listening> m_listening;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
