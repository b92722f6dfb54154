#include "outside/server/File.h"
#include "outside/server/routes/Routes.h"

#include <algorithm>
#include <vector>

namespace outside {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

/// Broadcasts a film in an endless loop, at the speed at which it's watched. All clients see the same moment,
/// no matter when they join.
class Broadcast {
public:
    Broadcast(LocalServer& server, const std::filesystem::path& film)
        : m_server(server), m_film(ReadFile(film)) {
        m_film.resize(m_film.size() - m_film.size() % Packet);
    }

    /// Sends the stream to one more client, until the client disconnects.
    static void AddClient(const std::shared_ptr<Broadcast>& self, const Reply& reply) {
        if (self->m_film.empty()) {
            reply.Status(404).Send("no such film\n");
            return;
        }

        // Without clients, nothing was sent for a while. Skip what was due in that time.
        const bool isFirst = self->m_clients.empty();
        if (isFirst) self->m_sent = self->BytesDue();

        reply.Header("Content-Type", "video/mp2t");
        // Give the client a head start of three seconds, because media players examine the first seconds of a
        // stream before they start.
        const uint64_t start = self->m_sent - std::min(self->m_sent, HeadStart);
        reply.Write(self->StreamBytes(start, self->m_sent));

        self->m_clients.push_back(reply);
        // SendDueBytes() calls itself again and again until all clients have left, so only the first client
        // starts it.
        if (isFirst) SendDueBytes(self);
    }

private:
    /// `Packet`: bytes in a packet of the film's format. `Rate`: bytes to send per second; the film's file
    /// has to be made for this rate. `HeadStart`: bytes of the three seconds that each new client gets at
    /// once, in whole packets.
    static constexpr uint64_t Packet = 188, Rate = 560'000 / 8, HeadStart = 3 * Rate / Packet * Packet;
    static constexpr auto Pause = 100ms;
    /// While this many pieces wait for a slow client, new ones aren't sent to it.
    static constexpr size_t MostQueuedPieces = 100;

    /// Sends all clients what is due since the last call, and schedules the next call. `self` keeps the
    /// object alive until then.
    static void SendDueBytes(const std::shared_ptr<Broadcast>& self) {
        const uint64_t due = self->BytesDue();
        const std::string piece = self->StreamBytes(self->m_sent, due);
        self->m_sent = due;

        // Returns false if the client has disconnected.
        const auto sendPiece = [&](const Reply& reply) {
            // A client that is too slow misses this piece. Write() sends nothing then, but still checks the
            // connection.
            const bool isTooSlow = reply.QueuedPieces() >= MostQueuedPieces;
            return reply.Write(isTooSlow ? std::string() : piece);
        };
        std::erase_if(self->m_clients, [&](const Reply& reply) { return !sendPiece(reply); });

        if (!self->m_clients.empty()) self->m_server.After(Pause, [self] { SendDueBytes(self); });
    }

    /// Returns how many bytes should have been broadcast by now. The count starts at `HeadStart`, because
    /// even the first client gets that much at once.
    uint64_t BytesDue() const {
        const auto seconds = std::chrono::duration<double>(Clock::now() - m_start).count();
        return HeadStart + static_cast<uint64_t>(seconds * Rate) / Packet * Packet;
    }

    /// Returns a part of the endless stream, in which the film follows itself again and again.
    std::string StreamBytes(uint64_t from, uint64_t to) const {
        std::string bytes;
        while (from < to) {
            const uint64_t filmPosition = from % m_film.size();
            const uint64_t count = std::min(to - from, m_film.size() - filmPosition);
            bytes.append(m_film, filmPosition, count);
            from += count;
        }
        return bytes;
    }

    LocalServer& m_server;
    std::string m_film;
    const Clock::time_point m_start = Clock::now();
    /// Number of bytes of the stream that were sent so far, counted like BytesDue().
    uint64_t m_sent = 0;
    std::vector<Reply> m_clients;
};

}  // namespace

/// Adds a live stream of a film that starts again and again. The timestamps jump back each time it does.
void AddLive(LocalServer& server) {
    const auto broadcast =
        std::make_shared<Broadcast>(server, server.Options().contentFolder / "films/Live.ts");
    server.Route("GET", "/live/Live.ts",
                 [broadcast](const Request&, Reply reply) { Broadcast::AddClient(broadcast, reply); });
}

}  // namespace outside
