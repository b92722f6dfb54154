#include "outside/server/world/Messenger.h"

#include <algorithm>
#include <cstring>

#include "outside/server/Certificate.h"
#include "outside/server/File.h"
#include "outside/server/Text.h"
#include "outside/server/world/Visit.h"

namespace outside::world {

namespace {

/// Id of the channel for all users.
constexpr const char* WorldChannelId = "world";
/// In bytes.
constexpr size_t LargestVoice = 2 << 20;

std::string ChannelId(const Space& space) { return "space-" + std::to_string(space.id); }

/// Returns a message from this role that still needs its receiver and content.
proto::ChatMessage NewMessage(const Role& role, proto::EnumMessageType type) {
    proto::ChatMessage message;
    message.set_type(type);
    message.set_fromtype(proto::EnumMessageFromType_User);
    // In messages, the id of a user is that of the role, too.
    message.set_fromid(role.id);
    message.set_fromroleid(role.id);
    message.set_fromrolename(role.name);
    message.set_contenttype(proto::EnumMessageContentType_Text);
    return message;
}

/// Returns whether `file` is a WAV file that isn't empty.
bool HasSound(std::string_view file) {
    // The file's header consists of "RIFF", a size and "WAVE". Chunks follow. Each consists of a name, the
    // size of its data, and the data. Names and sizes have four bytes each.
    constexpr size_t FileHeader = 12, ChunkHeader = 8;
    const bool isWav = file.size() >= FileHeader && file.starts_with("RIFF") && file.substr(8, 4) == "WAVE";
    if (!isWav) return false;

    size_t chunk = FileHeader;
    while (chunk + ChunkHeader < file.size()) {
        uint32_t size = 0;
        std::memcpy(&size, file.data() + chunk + 4, sizeof size);
        const bool isSound = file.substr(chunk, 4) == "data";
        if (isSound) return size > 0;
        // If the size is odd, an unused byte follows the data.
        const size_t padding = size % 2;
        chunk += ChunkHeader + size + padding;
    }
    return false;
}

/// Returns the folder for recordings: beside the file with the messages, or a temporary one if there's no
/// such file.
std::filesystem::path VoicesFolder(const std::filesystem::path& messagesFile) {
    if (messagesFile.empty()) return std::filesystem::temp_directory_path() / ("ostrel-" + RandomKey(8));
    return std::filesystem::path(messagesFile).replace_extension();
}

proto::ChannelBaseInfo NewChannel(const std::string& id, const char* name, const char* type) {
    proto::ChannelBaseInfo channel;
    channel.set_channelid(id);
    channel.set_name(name);
    channel.set_channeltype(type);
    return channel;
}

std::vector<proto::ChannelBaseInfo> ListChannels() {
    std::vector<proto::ChannelBaseInfo> channels = {NewChannel(WorldChannelId, "世界频道", "world")};
    for (const Space& space : Spaces) channels.push_back(NewChannel(ChannelId(space), space.name, "space"));
    return channels;
}

}  // namespace

Messenger::Messenger(Town& town, const LocalServer& server)
    : messages(server.Options().messagesFile),
      m_town(town),
      m_server(server),
      m_prohibitedWords(server.Options(), "unsayable.json"),
      m_voicesFolder(VoicesFolder(server.Options().messagesFile)),
      m_smallTalk(town, server, *this) {
    // Don't give a new player the role id of an earlier one. Otherwise, the new player could read all private
    // messages of the earlier one.
    town.ReserveIdsUpTo(messages.HighestRoleId());
}

Messenger::~Messenger() {
    const bool isTemporary = m_server.Options().messagesFile.empty();
    std::error_code ignored;
    if (isTemporary) std::filesystem::remove_all(m_voicesFolder, ignored);
}

// --- Channels

const std::vector<proto::ChannelBaseInfo>& Messenger::Channels() {
    static const std::vector<proto::ChannelBaseInfo> channels = ListChannels();
    return channels;
}

std::set<std::string> Messenger::ChannelsIn(uint64_t copyId) {
    for (const Space& space : Spaces) {
        if (space.CopyId() == copyId) return {WorldChannelId, ChannelId(space)};
    }
    return {};
}

// --- Messages

Messenger::Message Messenger::NewPrivateMessage(const Role& from, const Role& to) {
    Message message = NewMessage(from, proto::EnumMessageType_Private);
    message.set_touserid(to.id);
    message.set_touserroleid(to.id);
    message.set_touserrolename(to.name);
    // Nobody reads the messages to residents, so they don't count as unread.
    message.set_read(to.IsResident());
    return message;
}

Messenger::Message Messenger::NewChannelMessage(const Role& from, const std::string& channel) {
    Message message = NewMessage(from, proto::EnumMessageType_Channel);
    message.set_tochannelid(channel);
    return message;
}

bool Messenger::HasProhibitedWords(const std::string& text) {
    const std::u32string lowerCaseText = ToLowerCase(text);
    for (const Json& entry : m_prohibitedWords.Read()) {
        if (!entry.is_string()) continue;
        const std::u32string words = ToLowerCase(entry);
        // Every text contains an empty one.
        if (!words.empty() && lowerCaseText.find(words) != lowerCaseText.npos) return true;
    }
    return false;
}

std::optional<std::string> Messenger::SaveVoice(const std::string& wav) const {
    if (wav.size() > LargestVoice || !HasSound(wav)) return std::nullopt;
    const std::string name = RandomKey(16) + ".wav";
    std::filesystem::create_directories(m_voicesFolder);
    // Keep the list of files private: anyone who knows the name of a recording can fetch it.
    std::filesystem::permissions(m_voicesFolder, std::filesystem::perms::owner_all);
    WriteFile(m_voicesFolder / name, wav);
    return name;
}

std::string Messenger::VoiceUrl(const std::string& voice) const { return m_server.Url("/voices/" + voice); }

std::string Messenger::ReadVoice(const std::filesystem::path& path) const {
    // Clients can request any path, but they get only recordings from this folder.
    if (path.extension() != ".wav") return "";
    return ReadFile(m_voicesFolder / path.filename());
}

proto::SCMsgPushChatMessageUpd Messenger::Describe(const Messages::Page& page) const {
    proto::SCMsgPushChatMessageUpd list;
    for (const Message* message : page) *list.add_messages() = Describe(*message);
    return list;
}

Messenger::Message Messenger::Describe(Message message) const {
    if (message.contenttype() == proto::EnumMessageContentType_Voice)
        message.set_simpletext(VoiceUrl(message.simpletext()));
    if (const Role* from = m_town.FindRole(message.fromroleid())) message.set_fromrolename(from->name);
    if (const Role* to = m_town.FindRole(message.touserroleid())) message.set_touserrolename(to->name);
    return message;
}

void Messenger::Send(Message message, const std::function<void()>& answer) {
    const Message& stored = messages.Add(std::move(message));
    // The message is saved, so the writer's request has succeeded. Respond to it before anybody gets the
    // message.
    answer();
    if (stored.type() == proto::EnumMessageType_Channel)
        SendToChannel(stored);
    else
        SendToReceiver(stored);
}

/// Sends a message to all clients in its channel.
void Messenger::SendToChannel(const Message& message) {
    const proto::SCMsgPushChatMessageUpd event = Describe({&message});
    for (Visit* visit : m_town.visits) {
        if (visit->IsInChannel(message.tochannelid())) visit->SendMessages(event);
    }
    // Residents greet users, but not each other.
    const Role* writer = m_town.FindRole(message.fromroleid());
    if (writer && !writer->IsResident()) m_smallTalk.Greet(*writer, message);
}

/// Sends a private message to its receiver, who may be a resident.
void Messenger::SendToReceiver(const Message& message) {
    Role* receiver = m_town.FindRole(message.touserroleid());
    if (!receiver) return;
    if (receiver->visit) receiver->visit->SendMessages(Describe({&message}));
    // Residents answer users, but not each other.
    const Role* writer = m_town.FindRole(message.fromroleid());
    if (writer && !writer->IsResident() && receiver->IsResident())
        m_smallTalk.Answer(*receiver, *writer, message);
}

}  // namespace outside::world
