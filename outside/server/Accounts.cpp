#include "outside/server/Accounts.h"

#include "outside/server/Request.h"

namespace outside {

std::string Accounts::Find(const Request& request) const {
    const std::string account = request.Cookie("vr-account-id");
    const std::string token = request.Cookie("X-telvovr-auth-token");
    return IsValidToken(account, token) ? account : "";
}

}  // namespace outside
