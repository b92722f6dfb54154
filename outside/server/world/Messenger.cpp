#include "outside/server/world/Messenger.h"

#include <algorithm>
#include <cstring>

#include "outside/server/Certificate.h"
#include "outside/server/File.h"
#include "outside/server/Text.h"
#include "outside/server/world/Visit.h"

namespace outside::world {

namespace {

constexpr const char* World = "world";
constexpr size_t LargestVoice = 2 << 20;

std::string ChannelId(const Space& space) { return "space-" + std::to_string(space.id); }

proto::ChatMessage NewMessage(const Role& role, proto::EnumMessageType type) {
    proto::ChatMessage message;
    message.set_type(type);
    message.set_fromtype(proto::EnumMessageFromType_User);
    message.set_fromid(role.id);
    message.set_fromroleid(role.id);
    message.set_fromrolename(role.name);
    message.set_contenttype(proto::EnumMessageContentType_Text);
    return message;
}

bool HasSound(std::string_view wav) {
    if (!wav.starts_with("RIFF") || wav.size() < 12 || wav.substr(8, 4) != "WAVE") return false;
    for (size_t place = 12; place + 8 < wav.size();) {
        uint32_t size = 0;
        std::memcpy(&size, wav.data() + place + 4, sizeof size);
        if (wav.substr(place, 4) == "data") return size > 0;
        place += 8 + size_t{size} + size % 2;
    }
    return false;
}

std::filesystem::path VoicesFolder(const ServerOptions& options) {
    return options.messagesFile.empty() ? std::filesystem::temp_directory_path() / ("ostrel-" + RandomKey(8))
                                        : std::filesystem::path(options.messagesFile).replace_extension();
}

}  // namespace

Messenger::Messenger(Town& town, const LocalServer& server)
    : messages(server.Options().messagesFile),
      m_town(town),
      m_server(server),
      m_unsayable(server.Options(), "unsayable.json"),
      m_voices(VoicesFolder(server.Options())),
      m_smallTalk(town, server, *this) {
    // Don't give a new player the role id of an earlier one. Otherwise, the new player could read all private
    // messages of the earlier one.
    town.ReserveIdsUpTo(messages.HighestRoleId());
}

Messenger::~Messenger() {
    std::error_code ignored;
    if (m_server.Options().messagesFile.empty()) std::filesystem::remove_all(m_voices, ignored);
}

// --- Channels

const std::vector<proto::ChannelBaseInfo>& Messenger::Channels() {
    static const std::vector<proto::ChannelBaseInfo> channels = [] {
        std::vector<proto::ChannelBaseInfo> all;
        const auto add = [&](const std::string& id, const char* name, const char* type) {
            all.emplace_back().set_channelid(id);
            all.back().set_name(name);
            all.back().set_channeltype(type);
        };
        add(World, "世界频道", "world");
        for (const Space& space : Spaces) add(ChannelId(space), space.name, "space");
        return all;
    }();
    return channels;
}

std::set<std::string> Messenger::ChannelsIn(uint64_t copy) {
    for (const Space& space : Spaces) {
        if (space.CopyId() == copy) return {World, ChannelId(space)};
    }
    return {};
}

// --- Messages

Messenger::Message Messenger::NewPrivateMessage(const Role& from, const Role& to) {
    Message message = NewMessage(from, proto::EnumMessageType_Private);
    message.set_touserid(to.id);
    message.set_touserroleid(to.id);
    message.set_touserrolename(to.name);
    message.set_read(to.IsResident());
    return message;
}

Messenger::Message Messenger::NewChannelMessage(const Role& from, const std::string& channel) {
    Message message = NewMessage(from, proto::EnumMessageType_Channel);
    message.set_tochannelid(channel);
    return message;
}

bool Messenger::HasProhibitedWords(const std::string& text) {
    const std::u32string said = ToLowerCase(text);
    return std::ranges::any_of(m_unsayable.Read(), [&](const Json& json) {
        const std::u32string words = json.is_string() ? ToLowerCase(json) : U"";
        return !words.empty() && said.find(words) != said.npos;
    });
}

std::optional<std::string> Messenger::SaveVoice(const std::string& wav) const {
    if (wav.size() > LargestVoice || !HasSound(wav)) return std::nullopt;
    const std::string name = RandomKey(16) + ".wav";
    std::filesystem::create_directories(m_voices);
    // Keep the list of files private: anyone who knows the name of a recording can fetch it.
    std::filesystem::permissions(m_voices, std::filesystem::perms::owner_all);
    WriteFile(m_voices / name, wav);
    return name;
}

std::string Messenger::VoiceUrl(const std::string& voice) const { return m_server.Url("/voices/" + voice); }

std::string Messenger::ReadVoice(const std::filesystem::path& path) const {
    return path.extension() == ".wav" ? ReadFile(m_voices / path.filename()) : "";
}

proto::SCMsgPushChatMessageUpd Messenger::Describe(const Messages::Page& page) const {
    proto::SCMsgPushChatMessageUpd list;
    for (const Message* message : page) *list.add_messages() = Describe(*message);
    return list;
}

/// Returns the message as clients get it: with the players' current names, which may have changed since the
/// message was stored, and with the URL of a recording in place of its file name.
Messenger::Message Messenger::Describe(Message message) const {
    if (message.contenttype() == proto::EnumMessageContentType_Voice)
        message.set_simpletext(VoiceUrl(message.simpletext()));
    if (const Role* from = m_town.FindRole(message.fromroleid())) message.set_fromrolename(from->name);
    if (const Role* to = m_town.FindRole(message.touserroleid())) message.set_touserrolename(to->name);
    return message;
}

void Messenger::Send(Message message, const std::function<void()>& answer) {
    const Message& kept = messages.Add(std::move(message));
    answer();
    const proto::SCMsgPushChatMessageUpd push = Describe({&kept});
    const Role* from = m_town.FindRole(kept.fromroleid());
    const bool isUser = from && !from->IsResident();
    if (kept.type() == proto::EnumMessageType_Channel) {
        for (Visit* visit : m_town.visits) {
            if (visit->IsInChannel(kept.tochannelid())) visit->SendMessages(push);
        }
        if (isUser) m_smallTalk.Greet(*from, kept);
    } else if (Role* to = m_town.FindRole(kept.touserroleid())) {
        if (to->visit) to->visit->SendMessages(push);
        if (isUser && to->IsResident()) m_smallTalk.Answer(*to, *from, kept);
    }
}

}  // namespace outside::world
