#include "client/core/IMetaLogic.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::NextFrame;
using engine::Task;

Task<> IMetaLogic::OnComponentsInit(std::function<void()> /*InitClient*/) { co_await NextFrame(); }
Task<> IMetaLogic::OnInitQELBaseError() { co_await NextFrame(); }
Task<> IMetaLogic::OnInitClient() { co_await NextFrame(); }
Task<> IMetaLogic::OnSDKInit() { co_await NextFrame(); }

}  // namespace Telvo::Zuzi::QEL::MetaCore
