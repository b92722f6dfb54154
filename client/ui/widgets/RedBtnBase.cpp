#include "client/ui/widgets/RedBtnBase.h"

#include "client/core/Utils.h"
#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::UI {

void RedBtnBase::Refresh() {
    if (!_initialized) SetUp();
    SetNew();
}

void RedBtnBase::SetUp() {
    // The red dot is the first object in the button's ExtralDatas.
    _redDot = MetaCore::Utils::Get(/*index=*/0, this);
    SetMsgStr();
    // Both checks log an error if the topic is missing.
    CheckTopic("_checkMsg");
    if (CheckTopic("_msgRegister")) MetaCore::Utils::OnReceive(_redMsgStr, {this, &RedBtnBase::_OnReadMsg});
    _initialized = true;
}

void RedBtnBase::OnDestroyed() {
    if (CheckTopic("_msgUnRegister")) MetaCore::Utils::BeRemoved(_redMsgStr, {this, &RedBtnBase::_OnReadMsg});
}

bool RedBtnBase::CheckTopic(const char* caller) const {
    if (!_redMsgStr.empty()) return true;
    APPFramework::Utility::LoggerUtils::LogError(
        engine::Format("@RedBtnBase {0} Error, please set the value of _redMsgStr!", caller));
    return false;
}

}  // namespace Telvo::Zuzi::QEL::UI
