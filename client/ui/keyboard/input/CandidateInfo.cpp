#include "client/ui/keyboard/input/CandidateInfo.h"

namespace Telvo::VR::IME {

const std::shared_ptr<const CandidateInfo> CandidateInfo::NONE = Builder().Build();

}  // namespace Telvo::VR::IME
