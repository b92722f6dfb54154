#include "engine/scene/Payload.h"

#include "engine/base/Log.h"

namespace engine {

void Payload::ReportMisfit(const std::string& wanted) const {
    LogError("A message's number, of the kind {0}, doesn't fit into {1}", KindName(), wanted);
}

}  // namespace engine
