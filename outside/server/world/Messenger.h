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

/// Stores chat messages, and sends them to all clients that may read them.
class Messenger {
public:
    using Message = proto::ChatMessage;

    Messenger(Town& town, const LocalServer& server);
    ~Messenger();
    Messenger(const Messenger&) = delete;

    /// Returns all chat channels: the world's, then one for each space.
    static const std::vector<proto::ChannelBaseInfo>& Channels();
    /// Returns the ids of the channels for players in this copy of a space.
    static std::set<std::string> ChannelsIn(uint64_t copyId);

    // The next two functions create a message that still needs its content.

    static Message NewPrivateMessage(const Role& from, const Role& to);
    static Message NewChannelMessage(const Role& from, const std::string& channel);

    /// Returns whether a text contains prohibited words. answers/unsayable.json lists them.
    bool HasProhibitedWords(const std::string& text);
    /// Saves the recording of a voice message, and returns its file name, which becomes the message's text.
    /// Returns std::nullopt if the recording is too large, or isn't a WAV file with sound. Throws
    /// std::runtime_error if it can't be saved.
    std::optional<std::string> SaveVoice(const std::string& wav) const;
    /// Returns the URL at which clients can fetch the recording with this file name. Nobody can guess the
    /// URL.
    std::string VoiceUrl(const std::string& voice) const;
    /// Returns the recording for the URL path that a client has requested, or an empty string if there's
    /// none.
    std::string ReadVoice(const std::filesystem::path& path) const;

    /// Saves a message, calls `answer`, and then sends the message to the clients that may read it. Throws
    /// std::runtime_error if the message can't be saved.
    void Send(
        Message message, const std::function<void()>& answer = [] {});
    /// The next two functions return stored messages in the form that clients get: with the players' current
    /// names, and with the URL of a recording in place of its file name.
    proto::SCMsgPushChatMessageUpd Describe(const Messages::Page& page) const;
    Message Describe(Message message) const;

    Messages messages;

private:
    void SendToChannel(const Message& message);
    void SendToReceiver(const Message& message);

    Town& m_town;
    const LocalServer& m_server;
    LiveFile m_prohibitedWords;
    std::filesystem::path m_voicesFolder;
    SmallTalk m_smallTalk;
};

}  // namespace outside::world
