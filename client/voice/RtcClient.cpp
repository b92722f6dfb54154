#include "client/voice/RtcClient.h"

#include "engine/device/Preferences.h"

namespace Telvo::Zuzi::QEL::Rtc {

void RtcClient::OnCreated() { voiceRange = engine::Preferences::Get().GetFloat(VOICERANGE, voiceRange); }

void RtcClient::SetVoiceRange(float range) {
    engine::Preferences::Get().SetFloat(VOICERANGE, range);
    voiceRange = range;
}

}  // namespace Telvo::Zuzi::QEL::Rtc
