#pragma once

#include <optional>

#include "client/framework/Singleton.h"

namespace Telvo::Zuzi::QEL::Rtc {

/// The user's wishes about voices: how far they carry, and whether each room is heard.
///
/// The boot object has it. No room has a sound yet, so a wish is kept and acts on nothing.
class RtcClient : public VR::Singleton2<RtcClient> {
public:
    static constexpr const char* VOICERANGE = "VOICERANGE";

    /// In metres.
    float GetVoiceRange() const { return m_override.value_or(voiceRange); }
    /// Survives a restart.
    void SetVoiceRange(float range);
    /// Counts instead of the user's range until it is taken back with none. Lost with the process.
    void OverrideVoiceRange(std::optional<float> range) { m_override = range; }

    // Of the call room, or else of the near room. Without naming one, it is the call room.
    bool GetSpeakerEnable(bool isPhone = true) const {
        return isPhone ? isSpeakerEnablePhone : isSpeakerEnable;
    }
    void SetSpeakerEnable(bool enable, bool isPhone = true) {
        (isPhone ? isSpeakerEnablePhone : isSpeakerEnable) = enable;
    }

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(RtcClient, (VR::Singleton2<RtcClient>), (), (), ())

private:
    float voiceRange = 5;
    std::optional<float> m_override;
    bool isSpeakerEnable = true, isSpeakerEnablePhone = true;
};

}  // namespace Telvo::Zuzi::QEL::Rtc
