#include "outside/server/Accounts.h"

#include <algorithm>

#include "outside/server/Request.h"
#include "outside/server/Text.h"

namespace outside {

std::string Accounts::Find(const Request& request) const {
    std::string account, token;
    for (const std::string& part : Split(request.Header("Cookie"), ';')) {
        std::string pair = part.substr(std::min(part.find_first_not_of(' '), part.size()));
        if (pair.starts_with("vr-account-id=")) account = pair.substr(pair.find('=') + 1);
        if (pair.starts_with("X-telvovr-auth-token=")) token = pair.substr(pair.find('=') + 1);
    }
    return Check(account, token) ? account : "";
}

}  // namespace outside
