#include "client/voice/record/RecordVoice.h"

#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace LOM::Moxel {

void RecordVoice::Start() {
    OrbixMicrophone::Start();
    m_isTiming = true;
    m_startTime = engine::Now();
}

void RecordVoice::End() {
    OrbixMicrophone::End();
    m_isTiming = false;
}

bool RecordVoice::KeepTime() {
    if (m_isTiming && engine::Now() - m_startTime >= LengthSec) {
        End();
        engine::LogInfo("时间到！");
    }
    return m_isTiming;
}

}  // namespace LOM::Moxel
