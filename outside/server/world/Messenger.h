#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "outside/server/LiveFile.h"
#include "outside/server/world/Messages.h"
#include "outside/server/world/SmallTalk.h"
#include "outside/server/world/Town.h"

namespace outside::world {

/// Brings what somebody says to whoever may read it.
class Messenger {
public:
    using Message = proto::ChatMessage;

    Messenger(Town& town, const LocalServer& server);
    ~Messenger();
    Messenger(const Messenger&) = delete;

    /// All channels: the world's, then one for each space.
    static const std::vector<proto::ChannelBaseInfo>& Channels();
    /// Those of everybody who stands in the space.
    static std::set<std::string> ChannelsIn(uint64_t copy);

    // With everything but the content.

    static Message Private(const Role& from, const Role& to);
    static Message InChannel(const Role& from, const std::string& channel);

    /// Whether it holds words that nobody should say. answers/unsayable.json lists them.
    bool IsUnsayable(const std::string& text);
    /// Keeps a recording, and answers what its message says; none for what is no WAV file with sound, or too
    /// large.
    /// Throws std::runtime_error.
    std::optional<std::string> KeepVoice(const std::string& wav) const;
    /// Where clients hear it. Nobody can guess the address.
    std::string AddressOf(const std::string& voice) const;
    /// The recording at such a path; empty when there is none.
    std::string ReadVoice(const std::filesystem::path& path) const;

    /// Keeps it; throws std::runtime_error when that fails. `answer` runs before anybody hears of it.
    void Send(
        Message message, const std::function<void()>& answer = [] {});
    /// As clients read them.
    proto::SCMsgPushChatMessageUpd Describe(const Messages::Page& page) const;
    Message Describe(Message message) const;

    Messages messages;

private:
    Town& m_town;
    const LocalServer& m_server;
    LiveFile m_unsayable;
    std::filesystem::path m_voices;
    SmallTalk m_smallTalk;
};

}  // namespace outside::world
