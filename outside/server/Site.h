#pragma once

#include "outside/server/Held.h"
#include "outside/server/LocalServer.h"

#include <deque>
#include <functional>
#include <map>
#include <string>
#include <vector>

namespace outside {

/// Values by path. A key that ends in "*" stands for all paths that begin like it.
template <class Value>
class PathTable {
public:
    using Entry = std::pair<const std::string, Value>;

    Value& operator[](const std::string& path) { return m_entries[path]; }
    void Erase(const std::string& path) { m_entries.erase(path); }
    void Clear() { m_entries.clear(); }

    /// The path itself, else the longest beginning that fits, else null.
    Entry* Find(const std::string& path) {
        if (auto exact = m_entries.find(path); exact != m_entries.end()) return &*exact;
        Entry* best = nullptr;
        for (Entry& entry : m_entries) {
            std::string_view key = entry.first;
            if (!key.ends_with('*') || !path.starts_with(key.substr(0, key.size() - 1))) continue;
            if (!best || key.size() > best->first.size()) best = &entry;
        }
        return best;
    }

private:
    std::map<std::string, Value> m_entries;
};

/// What all connections share. Lives on the server's thread.
struct Site {
    /// Keys are a method, a blank and a path.
    PathTable<LocalServer::Handler> routes;
    PathTable<LocalServer::SocketHandler> sockets;
    PathTable<std::deque<Fault>> faults;

    std::deque<Request> requests;
    size_t remembered = 0;
    size_t connections = 0;
    Held::Sum held;
    /// What busy sockets were given to send so far, and how many wait for that.
    uint64_t given = 0, resting = 0;
    /// When the last connection has gone; counts while there is none.
    std::chrono::steady_clock::time_point quietSince = std::chrono::steady_clock::now();
    std::function<void(const std::string& line)> log;

    void Remember(const Request& request);
    /// The fault that this request meets; it is used up by one. Paths below /control/ meet none, so that a
    /// server can always be healed.
    Fault TakeFault(const std::string& path);
};

}  // namespace outside
