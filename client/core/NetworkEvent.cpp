#include "client/core/NetworkEvent.h"

namespace Telvo::Zuzi::QEL::MetaCore {

std::string ToString(NetworkErrorCode code) {
    switch (code) {
#define CODE(name, value)        \
    case NetworkErrorCode::name: \
        return #name;
        NETWORK_ERROR_CODES(CODE)
#undef CODE
    }
    return engine::ToText(code);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
