#pragma once

#include <compare>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "client/protocol/world_protocal_define.pb.h"

namespace outside::world {

namespace proto = ::QELBase::Proto;

/// Everything that was said: in private, and in channels. Nothing takes longer because much is kept.
///
/// A line of the file is a message, or one that was there before and has been read meanwhile. The file only
/// grows until the next start.
class Messages {
public:
    using Message = proto::ChatMessage;
    /// The oldest first; good until the next call that changes something.
    using Page = std::vector<const Message*>;
    /// What somebody has said and heard with somebody else.
    struct Talk {
        uint64_t partner;
        const Message& last;
        size_t unread;
    };

    /// Goes on with what earlier runs have kept. With an empty path, nothing outlives this one.
    explicit Messages(const std::filesystem::path& kept = {});

    /// Gives it an id, and a time that is later than any before. Throws std::runtime_error when it can't be
    /// kept; then it wasn't said.
    const Message& Add(Message message);

    // The last ones before a time, in milliseconds since 1970; 0 means now.

    Page Between(uint64_t one, uint64_t other, size_t most, uint64_t before) const;
    Page In(const std::string& channel, size_t most, uint64_t before) const;

    /// The highest id of those who have said or heard something.
    uint64_t LastRole() const;
    std::vector<Talk> TalksOf(uint64_t role) const;
    size_t CountUnread(uint64_t reader) const;
    /// The last ones from anybody.
    Page Unread(uint64_t reader, size_t most) const;
    /// Those for which `isRead` is true. Throws std::runtime_error when that can't be kept.
    void MarkRead(uint64_t reader, uint64_t writer, const std::function<bool(const Message&)>& isRead);

private:
    /// A channel, or the two sides of a private talk.
    struct Place {
        std::string channel;
        uint64_t low = 0, high = 0;
        auto operator<=>(const Place&) const = default;
    };
    using Run = std::deque<Message>;

    static Place Of(const Message& message);
    static Place Private(uint64_t one, uint64_t other);
    Page Last(const Place& place, size_t most, uint64_t before) const;
    void Read(std::string_view lines);
    void Tidy() const;
    void Keep(const std::string& lines) const;

    std::filesystem::path m_kept;
    std::map<Place, Run> m_said;
    /// The ids of what hasn't been read, by reader and writer. Both sides of each private talk have an entry.
    std::map<uint64_t, std::map<uint64_t, std::set<uint64_t>>> m_unread;
    uint64_t m_lastId = 0, m_lastTime = 0;
};

}  // namespace outside::world
