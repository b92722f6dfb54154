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

/// Stores all chat messages, private ones and those in channels. Reading and adding messages stays fast,
/// however many are stored.
///
/// Each line of the file is a message. When a user has read a message, the message is appended once more,
/// marked as read, and replaces the earlier line. The next start removes the replaced lines.
class Messages {
public:
    using Message = proto::ChatMessage;
    /// Messages, the oldest first. The pointers are valid until the next call that changes a message or adds
    /// one.
    using Page = std::vector<const Message*>;
    /// A private conversation of one player with another one. `partner`: role id of the other player.
    struct Talk {
        uint64_t partner;
        const Message& last;
        size_t unread;
    };

    /// Loads the messages that earlier runs have saved in the file `file`. If the path is empty, messages
    /// last only for this run.
    explicit Messages(const std::filesystem::path& file = {});

    /// Stores a message and returns it as stored: with a new id, and a time later than that of all others. If
    /// the message can't be saved, doesn't store it and throws std::runtime_error.
    const Message& Add(Message message);

    // The next two functions return the last messages before a time, in milliseconds since 1970. If the time
    // is 0, they return the latest messages.

    Page PrivateMessages(uint64_t one, uint64_t other, size_t most, uint64_t before) const;
    Page ChannelMessages(const std::string& channel, size_t most, uint64_t before) const;

    /// Returns the highest id of all roles that have sent or received a message. New roles must get higher
    /// ids, or they could read the messages of earlier ones.
    uint64_t HighestRoleId() const;
    std::vector<Talk> TalksOf(uint64_t role) const;
    size_t CountUnread(uint64_t reader) const;
    /// Returns the latest unread messages to `reader`, from all senders together, at most `most`.
    Page UnreadMessages(uint64_t reader, size_t most) const;
    /// Marks messages from `writer` to `reader` as read if `hasBeenSeen` returns true for them. Throws
    /// std::runtime_error if that can't be saved.
    void MarkRead(uint64_t reader, uint64_t writer, const std::function<bool(const Message&)>& hasBeenSeen);

private:
    /// Key of a conversation: its channel, or the ids of the two roles in a private one, the lower one first.
    struct ConversationKey {
        std::string channel;
        uint64_t lowerRole = 0, higherRole = 0;
        auto operator<=>(const ConversationKey&) const = default;
    };
    /// Messages with ascending ids and times.
    using Conversation = std::deque<Message>;

    static ConversationKey KeyOf(const Message& message);
    static ConversationKey PrivateConversation(uint64_t one, uint64_t other);
    Page LastMessages(const ConversationKey& key, size_t most, uint64_t before) const;
    void ReadLines(std::string_view lines);
    void AddSaved(Message&& message);
    void ListUnread();
    void CompactFile() const;
    void AppendLines(const std::string& lines) const;

    std::filesystem::path m_file;
    std::map<ConversationKey, Conversation> m_conversations;
    /// Ids of unread messages, by reader and writer. Each private conversation has an entry for both sides,
    /// even if all messages have been read.
    std::map<uint64_t, std::map<uint64_t, std::set<uint64_t>>> m_unread;
    uint64_t m_lastId = 0, m_lastTime = 0;
};

}  // namespace outside::world
