#include "client/framework/update/LoadFile.h"

#include "client/framework/LoggerUtils.h"

namespace Telvo::APPFramework::Core {

/// Returns whether the download is still running. When it has just ended, stores its result.
bool LoadFile::KeepWaiting() {
    if (m_isDone) return false;
    if (m_request->KeepWaiting()) return true;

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
