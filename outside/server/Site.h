#pragma once

#include "outside/server/LocalServer.h"
#include "outside/server/MemoryUse.h"

#include <deque>
#include <functional>
#include <map>
#include <string>
#include <vector>

namespace outside {

/// A map from paths to values. A key that ends in "*" matches all paths with that prefix.
template <class Value>
class PathTable {
public:
    using Entry = std::pair<const std::string, Value>;

    Value& operator[](const std::string& path) { return m_entries[path]; }
    void Erase(const std::string& path) { m_entries.erase(path); }
    void Clear() { m_entries.clear(); }

    /// Returns the entry with exactly this path, else the one with the longest matching prefix, else null.
    Entry* Find(const std::string& path) {
        if (auto exact = m_entries.find(path); exact != m_entries.end()) return &*exact;

        Entry* longest = nullptr;
        for (Entry& entry : m_entries) {
            const std::string_view key = entry.first;
            const bool isMatch = key.ends_with('*') && path.starts_with(key.substr(0, key.size() - 1));
            if (!isMatch) continue;
            if (!longest || key.size() > longest->first.size()) longest = &entry;
        }
        return longest;
    }

private:
    std::map<std::string, Value> m_entries;
};

/// State that all connections share. Use it on the server's thread.
struct Site {
    /// Handlers by method and path, such as "GET /name".
    PathTable<LocalServer::Handler> routes;
    PathTable<LocalServer::SocketHandler> sockets;
    PathTable<std::deque<Fault>> faults;

    std::deque<Request> requests;
    size_t rememberedRequests = 0;
    size_t connections = 0;
    MemoryUse::Sum memoryUse;
    /// `totalBacklogBytes`: bytes that were added so far to WebSockets that were still busy with earlier
    /// data. `pausedSockets`: number of WebSockets from which the server doesn't read for a moment, because
    /// their last message has added such bytes. See limits::SendRate.
    uint64_t totalBacklogBytes = 0, pausedSockets = 0;
    /// Time at which the last open connection closed. Meaningless while there are connections.
    std::chrono::steady_clock::time_point quietSince = std::chrono::steady_clock::now();
    std::function<void(const std::string& line)> log;

    void Remember(const Request& request);
    /// Returns the fault for a request to `path`, and counts the request in the fault's `times`. If the path
    /// has no fault, returns one without any effect. Paths below /control/ never have a fault, so that faults
    /// can always be removed there.
    Fault TakeFault(const std::string& path);
};

}  // namespace outside
