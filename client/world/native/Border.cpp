#include "client/world/native/Border.h"

#include "client/world/native/Adapters.h"

namespace Telvo::Zuzi::QEL::Frame::Common {

ScopedIntPtr::~ScopedIntPtr() {
    if (dataPtr) LogExceptions("ScopedIntPtr", [&] { FrameAdapter::MemoryFree(dataPtr); });
}

}  // namespace Telvo::Zuzi::QEL::Frame::Common
