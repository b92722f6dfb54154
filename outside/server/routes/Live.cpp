#include "outside/server/File.h"
#include "outside/server/routes/Routes.h"

#include <algorithm>
#include <vector>

namespace outside {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

/// Sends a film round and round at the pace at which it is watched. Whoever tunes in sees the same moment as
/// all others.
class Broadcast {
public:
    Broadcast(LocalServer& server, const std::filesystem::path& film)
        : m_server(server), m_film(ReadFile(film)) {
        m_film.resize(m_film.size() - m_film.size() % Packet);
    }

    static void Listen(const std::shared_ptr<Broadcast>& self, const Reply& reply) {
        if (self->m_film.empty()) return (void)reply.Status(404).Send("no such film\n");
        const bool first = self->m_listeners.empty();
        if (first) self->m_sent = self->Due();
        reply.Header("Content-Type", "video/mp2t");
        // Players look at the first seconds before they begin, and these are over already.
        reply.Write(self->Part(self->m_sent - std::min(self->m_sent, Ahead), self->m_sent));
        self->m_listeners.push_back(reply);
        if (first) Send(self);
    }

private:
    /// Bytes of the format's packets, and a second's at the rate at which the film was made.
    static constexpr uint64_t Packet = 188, Rate = 560'000 / 8, Ahead = 3 * Rate / Packet * Packet;
    static constexpr auto Pause = 100ms;
    /// Who takes nothing for so many pieces misses the next ones.
    static constexpr size_t LongestWait = 100;

    static void Send(const std::shared_ptr<Broadcast>& self) {
        const uint64_t due = self->Due();
        const std::string piece = self->Part(self->m_sent, due);
        self->m_sent = due;
        std::erase_if(self->m_listeners, [&](const Reply& reply) {
            return !reply.Write(reply.Waiting() < LongestWait ? piece : std::string());
        });
        if (!self->m_listeners.empty()) self->m_server.After(Pause, [self] { Send(self); });
    }

    /// How many bytes are over. The first listeners of a new server find some too.
    uint64_t Due() const {
        const auto seconds = std::chrono::duration<double>(Clock::now() - m_start).count();
        return Ahead + static_cast<uint64_t>(seconds * Rate) / Packet * Packet;
    }

    std::string Part(uint64_t from, uint64_t to) const {
        std::string part;
        while (from < to) {
            const uint64_t place = from % m_film.size(), count = std::min(to - from, m_film.size() - place);
            part.append(m_film, place, count);
            from += count;
        }
        return part;
    }

    LocalServer& m_server;
    std::string m_film;
    const Clock::time_point m_start = Clock::now();
    uint64_t m_sent = 0;
    std::vector<Reply> m_listeners;
};

}  // namespace

/// A live stream, whose times jump back whenever its film begins again.
void AddLive(LocalServer& server) {
    const auto broadcast =
        std::make_shared<Broadcast>(server, server.Options().contentFolder / "films/Live.ts");
    server.Route("GET", "/live/Live.ts",
                 [broadcast](const Request&, Reply reply) { Broadcast::Listen(broadcast, reply); });
}

}  // namespace outside
