#include "client/ui/widgets/RedBtnBase.h"

#include "client/core/Utils.h"
#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::UI {

void RedBtnBase::Refresh() {
    if (!_initialized) SetUp();
    SetNew();
}

/// Finds the red dot and subscribes to the topic of the messages that report changes.
void RedBtnBase::SetUp() {
    // The red dot is the first object in the button's ExtralDatas.
    _redDot = MetaCore::Utils::Get(/*index=*/0, this);
    SetMsgStr();
    // If SetMsgStr() of the subclass hasn't set a topic, both checks log an error: one for the topic, one for
    // the subscription.
    CheckTopic("_checkMsg");
    if (CheckTopic("_msgRegister")) MetaCore::Utils::OnReceive(_redMsgStr, {this, &RedBtnBase::_OnReadMsg});
    _initialized = true;
}

void RedBtnBase::OnDestroyed() {
    if (CheckTopic("_msgUnRegister")) MetaCore::Utils::BeRemoved(_redMsgStr, {this, &RedBtnBase::_OnReadMsg});
}

/// Returns whether the subclass has set `_redMsgStr`, the topic of the messages that report changes. If not,
/// logs an error with the caller's name.
bool RedBtnBase::CheckTopic(const char* caller) const {
    if (!_redMsgStr.empty()) return true;
    APPFramework::Utility::LoggerUtils::LogError(
        engine::Format("@RedBtnBase {0} Error, please set the value of _redMsgStr!", caller));
    return false;
}

}  // namespace Telvo::Zuzi::QEL::UI
