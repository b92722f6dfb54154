#include "outside/server/world/Messages.h"

#include <algorithm>
#include <stdexcept>

#include "outside/server/Clock.h"
#include "outside/server/Encoding.h"
#include "outside/server/File.h"

namespace outside::world {

namespace {

/// Returns a message as a line of the file. The line break comes first: if the program died while it was
/// writing the previous line, only that line is lost.
std::string LineOf(const proto::ChatMessage& message) { return "\n" + ToBase64(message.SerializeAsString()); }

/// Returns an iterator to the message with this id, or `conversation.end()` if there's none.
template <typename Conversation>
auto Find(Conversation& conversation, uint64_t id) {
    const auto found = std::ranges::lower_bound(conversation, id, {}, &proto::ChatMessage::id);
    const bool hasId = found != conversation.end() && found->id() == id;
    return hasId ? found : conversation.end();
}

}  // namespace

Messages::Messages(const std::filesystem::path& file) : m_file(file) {
    // Without a file, messages last only for this run.
    if (file.empty()) return;
    ReadLines(ReadFile(file));
    try {
        CompactFile();
    } catch (const std::runtime_error&) {
        // Use the file as it is. It only has more lines than necessary: some were replaced by later ones.
    }
}

/// Adds the messages from the lines of the file. Skips damaged lines.
void Messages::ReadLines(std::string_view lines) {
    while (!lines.empty()) {
        const size_t end = std::min(lines.find('\n'), lines.size());
        const std::optional<std::string> bytes = FromBase64(lines.substr(0, end));
        lines.remove_prefix(std::min(end + 1, lines.size()));
        Message message;
        const bool isValid = bytes && message.ParseFromString(*bytes);
        // A message that was saved only in part has no time, since the time comes near the end.
        const bool isComplete = message.timestamp() != 0;
        if (isValid && isComplete) AddSaved(std::move(message));
    }
    ListUnread();
}

/// Adds a message from the file, or replaces it if there was an earlier line with this message.
void Messages::AddSaved(Message&& message) {
    m_lastId = std::max(m_lastId, message.id());
    m_lastTime = std::max(m_lastTime, message.timestamp());
    Conversation& conversation = m_conversations[KeyOf(message)];
    const auto earlierLine = Find(conversation, message.id());
    // Find() needs ascending ids, so skip a new message that would break this order.
    const bool isNext = conversation.empty() || conversation.back().id() < message.id();
    if (earlierLine != conversation.end())
        *earlierLine = std::move(message);
    else if (isNext)
        conversation.push_back(std::move(message));
}

/// Fills `m_unread` from `m_conversations`.
void Messages::ListUnread() {
    for (const auto& [key, conversation] : m_conversations) {
        const bool isPrivate = key.channel.empty();
        if (!isPrivate) continue;
        // Both sides need an entry even if all messages have been read, since TalksOf() lists these entries.
        m_unread[key.lowerRole].try_emplace(key.higherRole);
        m_unread[key.higherRole].try_emplace(key.lowerRole);
        for (const Message& message : conversation) {
            if (!message.read()) m_unread[message.touserroleid()][message.fromroleid()].insert(message.id());
        }
    }
}

/// Writes the file again, with one line for each message.
void Messages::CompactFile() const {
    std::string lines;
    for (const auto& [key, conversation] : m_conversations) {
        for (const Message& message : conversation) lines += LineOf(message);
    }
    WriteFile(m_file, lines);
}

void Messages::AppendLines(const std::string& lines) const {
    if (!m_file.empty()) AppendToFile(m_file, lines);
}

const Messages::Message& Messages::Add(Message message) {
    message.set_id(m_lastId + 1);
    message.set_timestamp(std::max(UtcMilliseconds(), m_lastTime + 1));
    // Save the message before anything else changes, since this may throw an exception.
    AppendLines(LineOf(message));
    m_lastId = message.id();
    m_lastTime = message.timestamp();

    const ConversationKey key = KeyOf(message);
    const bool isPrivate = key.channel.empty();
    if (isPrivate) {
        // Both sides need an entry even if all messages have been read, since TalksOf() lists these entries.
        m_unread[message.fromroleid()].try_emplace(message.touserroleid());
        std::set<uint64_t>& unread = m_unread[message.touserroleid()][message.fromroleid()];
        if (!message.read()) unread.insert(message.id());
    }
    return m_conversations[key].emplace_back(std::move(message));
}

// --- Reading

Messages::ConversationKey Messages::PrivateConversation(uint64_t one, uint64_t other) {
    return {"", std::min(one, other), std::max(one, other)};
}

Messages::ConversationKey Messages::KeyOf(const Message& message) {
    if (!message.tochannelid().empty()) return {message.tochannelid()};
    return PrivateConversation(message.fromroleid(), message.touserroleid());
}

/// Returns the last messages of a conversation before the time `before`, the oldest first. `before`: in
/// milliseconds since 1970, or 0 for the latest messages.
Messages::Page Messages::LastMessages(const ConversationKey& key, size_t most, uint64_t before) const {
    Page page;
    const auto found = m_conversations.find(key);
    if (found == m_conversations.end()) return page;
    const Conversation& conversation = found->second;
    const auto end = before == 0 ? conversation.end()
                                 : std::ranges::lower_bound(conversation, before, {}, &Message::timestamp);
    const size_t count = std::min(most, static_cast<size_t>(end - conversation.begin()));
    const auto begin = end - static_cast<ptrdiff_t>(count);
    for (auto message = begin; message != end; ++message) page.push_back(&*message);
    return page;
}

Messages::Page Messages::PrivateMessages(uint64_t one, uint64_t other, size_t most, uint64_t before) const {
    return LastMessages(PrivateConversation(one, other), most, before);
}

Messages::Page Messages::ChannelMessages(const std::string& channel, size_t most, uint64_t before) const {
    return LastMessages({channel}, most, before);
}

uint64_t Messages::HighestRoleId() const {
    uint64_t highest = 0;
    for (const auto& [key, conversation] : m_conversations) {
        for (const Message& message : conversation)
            highest = std::max({highest, message.fromroleid(), message.touserroleid()});
    }
    return highest;
}

/// Returns all private conversations of a role: each partner, the last message, and the number of unread
/// ones.
std::vector<Messages::Talk> Messages::TalksOf(uint64_t role) const {
    std::vector<Talk> talks;
    const auto found = m_unread.find(role);
    if (found == m_unread.end()) return talks;
    // `m_unread` has an entry for each conversation, even if there's nothing unread.
    for (const auto& [partner, unread] : found->second)
        talks.push_back(
            {partner, m_conversations.at(PrivateConversation(role, partner)).back(), unread.size()});
    return talks;
}

size_t Messages::CountUnread(uint64_t reader) const {
    size_t count = 0;
    for (const Talk& talk : TalksOf(reader)) count += talk.unread;
    return count;
}

Messages::Page Messages::UnreadMessages(uint64_t reader, size_t most) const {
    Page page;
    const auto found = m_unread.find(reader);
    if (found == m_unread.end()) return page;
    for (const auto& [writer, ids] : found->second) {
        const Conversation& conversation = m_conversations.at(PrivateConversation(reader, writer));
        // Take the latest messages of each writer.
        const size_t count = std::min(most, ids.size());
        const auto firstId = std::prev(ids.end(), static_cast<ptrdiff_t>(count));
        for (auto id = firstId; id != ids.end(); ++id) page.push_back(&*Find(conversation, *id));
    }

    // Keep the latest messages of all writers together.
    std::ranges::sort(page, {}, &Message::id);
    const size_t count = std::min(most, page.size());
    page.erase(page.begin(), page.end() - static_cast<ptrdiff_t>(count));
    return page;
}

void Messages::MarkRead(uint64_t reader, uint64_t writer,
                        const std::function<bool(const Message&)>& hasBeenSeen) {
    const auto talks = m_unread.find(reader);
    if (talks == m_unread.end() || !talks->second.contains(writer)) return;
    std::set<uint64_t>& unread = talks->second[writer];
    Conversation& conversation = m_conversations[PrivateConversation(reader, writer)];
    std::string changedLines;
    for (auto id = unread.begin(); id != unread.end();) {
        Message& message = *Find(conversation, *id);
        if (!hasBeenSeen(message)) {
            ++id;
            continue;
        }
        message.set_read(true);
        changedLines += LineOf(message);
        id = unread.erase(id);
    }
    // In the file, a message's last line replaces the earlier ones.
    if (!changedLines.empty()) AppendLines(changedLines);
}

}  // namespace outside::world
