#pragma once

#include <map>
#include <string>

namespace outside {

struct Request;

/// Who may sign in, and with which token: filled by the sign-in routes, checked by the world. On the server's thread.
class Accounts {
public:
    void Set(const std::string& account, const std::string& token) { m_tokens[account] = token; }
    void Remove(const std::string& account) { m_tokens.erase(account); }
    /// An empty token fits nobody.
    bool Check(const std::string& account, const std::string& token) const {
        const auto found = m_tokens.find(account);
        return found != m_tokens.end() && !token.empty() && found->second == token;
    }
    /// The account whose session cookie came with the request; empty when the cookie isn't good.
    std::string Find(const Request& request) const;

private:
    std::map<std::string, std::string> m_tokens;
};

}  // namespace outside
