#include "client/core/NetworkEvent.h"

namespace Telvo::Zuzi::QEL::MetaCore {

std::string ToString(NetworkErrorCode code) {
    // One case for each listed code.
    switch (code) {
#define CODE(name, value)        \
    case NetworkErrorCode::name: \
        return #name;
        NETWORK_ERROR_CODES(CODE)
#undef CODE
    }
    // The servers may send codes that aren't listed.
    return engine::ToText(code);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
