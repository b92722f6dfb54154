#include "client/core/IMetaLogic.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::NextFrame;
using engine::Task;

// By default, these callbacks do nothing, and their tasks end in the next frame.

Task<> IMetaLogic::OnComponentsInit(std::function<void()> /*InitClient*/) { co_await NextFrame(); }
Task<> IMetaLogic::OnInitQELBaseError() { co_await NextFrame(); }
Task<> IMetaLogic::OnInitClient() { co_await NextFrame(); }
Task<> IMetaLogic::OnSDKInit() { co_await NextFrame(); }

}  // namespace Telvo::Zuzi::QEL::MetaCore
