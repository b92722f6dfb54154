#include "client/ui/keyboard/input/Page.h"

namespace Telvo::VR::IME {

const std::shared_ptr<const Page> Page::EMPTY = Builder().Build();

}  // namespace Telvo::VR::IME
