#include "client/ui/widgets/RedBtnBase.h"

#include "client/core/Utils.h"
#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::UI {

void RedBtnBase::Refresh() {
    if (!_initialized) {
        _redDot = MetaCore::Utils::Get(0, this);
        SetMsgStr();
        HasTopic("_checkMsg");
        if (HasTopic("_msgRegister")) MetaCore::Utils::OnReceive(_redMsgStr, {this, &RedBtnBase::_OnReadMsg});
        _initialized = true;
    }
    SetNew();
}

void RedBtnBase::OnDestroyed() {
    if (HasTopic("_msgUnRegister")) MetaCore::Utils::BeRemoved(_redMsgStr, {this, &RedBtnBase::_OnReadMsg});
}

bool RedBtnBase::HasTopic(const char* caller) const {
    if (!_redMsgStr.empty()) return true;
    APPFramework::Utility::LoggerUtils::LogError(
        engine::Format("@RedBtnBase {0} Error, please set the value of _redMsgStr!", caller));
    return false;
}

}  // namespace Telvo::Zuzi::QEL::UI
