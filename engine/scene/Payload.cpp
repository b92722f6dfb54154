#include "engine/scene/Payload.h"

#include "engine/base/Log.h"

namespace engine {

void Payload::LogOutOfRange(const std::string& wanted) const {
    LogError("A number of the type {0} in a message is out of range for {1}", KindName(), wanted);
}

}  // namespace engine
