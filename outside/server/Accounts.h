#pragma once

#include <map>
#include <string>

namespace outside {

struct Request;

/// Session tokens of the accounts that are signed in. The sign-in routes set them; the world and other routes
/// check them. Use this on the server's thread.
class Accounts {
public:
    void Set(const std::string& account, const std::string& token) { m_tokens[account] = token; }
    void Remove(const std::string& account) { m_tokens.erase(account); }
    /// Returns whether `token` is the current token of the account. An empty token is never valid.
    bool IsValidToken(const std::string& account, const std::string& token) const {
        const auto found = m_tokens.find(account);
        return found != m_tokens.end() && !token.empty() && found->second == token;
    }
    /// Returns the account whose session cookie came with the request, or an empty string if the cookie is
    /// missing or invalid.
    std::string Find(const Request& request) const;

private:
    std::map<std::string, std::string> m_tokens;
};

}  // namespace outside
