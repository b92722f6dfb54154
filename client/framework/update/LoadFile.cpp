#include "client/framework/update/LoadFile.h"

#include "client/framework/LoggerUtils.h"

namespace Telvo::APPFramework::Core {

bool LoadFile::KeepWaiting() {
    if (m_isDone) return false;
    if (m_request->KeepWaiting()) return true;

    // The request has just ended. Store its result, and release it.
    const engine::HttpAnswer& answer = m_request->Answer();
    if (!answer.Succeeded()) {
        m_ErrorMessage = answer.error;
        Utility::LoggerUtils::Log("#####:" + m_ErrorMessage);
    }
    m_Content = answer.body;
    m_request = nullptr;
    m_isDone = true;
    return false;
}

}  // namespace Telvo::APPFramework::Core
