#include "outside/libs/rtc/Room.h"

#include <algorithm>
#include <cmath>

#include "outside/libs/frame/Frame.h"

using nlohmann::json;

namespace {

constexpr float Radians = 0.01745329f;
/// Fade times in seconds. `QuickFade`: when a room is muted or left, and for the users in a call. `SoftFade`:
/// when a user is subscribed or unsubscribed, or a sound's position or volume changes. `SlowFade`: when a
/// room's sound is turned on or off.
constexpr float QuickFade = 0.03f, SoftFade = 0.2f, SlowFade = 0.6f;

/// `MostSounds`: the most sounds that a room plays, more than any call or space has. `LongestSilence`:
/// seconds without a packet after which a user's sound is removed from a call.
constexpr size_t MostSounds = 64;
constexpr float LongestSilence = 5;
/// `MostArrived`: the most bytes of received messages that may wait for the audio thread. `MessageCost`:
/// bytes that each message counts in addition to its length, since even an empty message takes memory.
constexpr size_t MostArrived = 32 << 20, MessageCost = 1000;

std::string TextOrEmpty(const char* text) { return text ? text : ""; }

/// Reads a number of `size` bytes. The least significant byte comes first.
uint64_t NumberAt(std::string_view bytes, size_t offset, size_t size) {
    uint64_t number = 0;
    for (size_t i = size; i-- > 0;) number = number << 8 | static_cast<uint8_t>(bytes[offset + i]);
    return number;
}

}  // namespace

// --- On the thread that calls frame_update()

void Room::Start(const char* token, const char* name, uint64_t role) {
    Stop();
    const json greeting = {{"room", TextOrEmpty(name)}, {"role", role}, {"token", TextOrEmpty(token)}};
    constexpr int SingleLine = -1;
    const std::string text =
        greeting.dump(SingleLine, ' ', /*ensure_ascii=*/false, json::error_handler_t::replace);
    // The audio thread has its own copy of the session's number, for PostDelivery().
    m_audioThread.Post([this, session = m_session, text] {
        m_joinedSession = session;
        m_joined = false;
        const auto onMessage = [this](std::string& message) { QueueMessage(message); };
        m_connection = std::make_unique<RoomConnection>(text, onMessage);
    });
}

void Room::Stop() {
    // Drop all events and messages of the session that the client hasn't received yet.
    ++m_session;
    encoder.DropSamples();
    m_audioThread.Post([this] {
        // The mutex isn't needed: without a connection, no other thread adds messages.
        m_connection = nullptr;
        m_arrived.clear();
        m_arrivedBytes = 0;
        for (auto& [user, sound] : m_sounds) {
            sound.wanted = false;
            FadeToTarget(sound, QuickFade);
        }
    });
}

void Room::Subscribe(uint64_t user, const Placing& placing) {
    m_audioThread.Post([this, user, placing] {
        const auto [found, isNew] = m_sounds.try_emplace(user);
        Sound& sound = found->second;
        sound.placing = placing;
        sound.wanted = true;
        FadeToTarget(sound, SoftFade);
        if (isNew) SendSubscriptions();
    });
}

void Room::UpdatePlacing(uint64_t user, const Placing& placing) {
    m_audioThread.Post([this, user, placing] {
        const auto found = m_sounds.find(user);
        if (found == m_sounds.end() || !found->second.wanted) return;
        found->second.placing = placing;
        FadeToTarget(found->second, SoftFade);
    });
}

void Room::Unsubscribe(uint64_t user) {
    m_audioThread.Post([this, user] {
        const auto found = m_sounds.find(user);
        if (found == m_sounds.end()) return;
        found->second.wanted = false;
        FadeToTarget(found->second, SoftFade);
    });
}

void Room::SetLoudness(uint64_t user, float loudness) {
    m_audioThread.Post([this, user, loudness] {
        const auto found = m_sounds.find(user);
        if (found == m_sounds.end() || found->second.loudness == loudness) return;
        found->second.loudness = loudness;
        FadeToTarget(found->second, SoftFade);
    });
}

void Room::SetMuted(bool muted) {
    m_audioThread.Post([this, muted] {
        m_muted = muted;
        for (auto& [user, sound] : m_sounds) FadeToTarget(sound, QuickFade);
    });
}

void Room::SetEnabled(bool enabled) {
    m_audioThread.Post([this, enabled] {
        m_enabled = enabled;
        for (auto& [user, sound] : m_sounds) FadeToTarget(sound, SlowFade);
    });
}

void Room::SetListenerPose(const std::array<float, 3>& place, float turn) {
    m_audioThread.Post([this, place, turn] {
        m_listenerPlace = place;
        m_listenerTurn = turn;
        for (auto& [id, sound] : m_sounds) PositionSound(sound);
    });
}

void Room::DeliverEvent(int type, uint64_t data) const {
    if (events.callback) events.callback(type, data, events.host);
}

void Room::DeliverMessage(const std::string& text) const {
    if (messages.callback)
        messages.callback(qelb::NewBuffer(text), static_cast<int32_t>(text.size()), messages.host);
}

std::function<void()> Room::FrameDelivery(uint64_t user, int width, int height, std::string_view planes) {
    // Releases the frame if no callback gets it, for example because frame_uninit() drops the function that
    // is returned below.
    struct Loan {
        FramePool& frames;
        FramePool::Frame* frame;
        ~Loan() { frames.Release(frame); }
    };
    const auto loan = std::make_shared<Loan>(m_frames, m_frames.NewFrame(user, width, height, planes));
    return [this, loan] {
        // The pool had no free frame, or the picture was damaged.
        if (!loan->frame) return;
        const auto listener = videoListeners.find(loan->frame->user);
        if (listener == videoListeners.end() || !listener->second.callback) return;

        // From now on, the client has the frame, and will release it.
        FramePool::Frame& frame = *loan->frame;
        loan->frame = nullptr;
        listener->second.callback(frame.luma.data(), frame.chroma.data(), frame.width, frame.height,
                                  frame.user, &frame, listener->second.host);
    };
}

void Room::PostDelivery(std::function<void()> delivery) {
    // Drop the delivery if the room has been left by then.
    qelb::Post([this, session = m_joinedSession, delivery = std::move(delivery)] {
        if (session == m_session) delivery();
    });
}

// --- On the audio thread

bool Room::Update(float seconds, ALCcontext* context) {
    HandleQueuedMessages();
    if (m_connection) SendPackets();
    UpdateSounds(seconds, context);
    return m_connection || !m_sounds.empty();
}

void Room::HandleQueuedMessages() {
    std::vector<std::string> arrived;
    {
        std::lock_guard lock(m_mutex);
        arrived.swap(m_arrived);
        m_arrivedBytes = 0;
    }
    for (std::string& message : arrived) HandleMessage(message);
}

void Room::SendPackets() {
    constexpr bool IsBinary = true;
    for (std::string_view packet = encoder.NextPacket(); !packet.empty(); packet = encoder.NextPacket())
        m_connection->Send(packet, IsBinary);
}

void Room::UpdateSounds(float seconds, ALCcontext* context) {
    for (auto& [user, sound] : m_sounds) {
        sound.voice->Update(seconds, context);
        sound.silence += seconds;

        // Where all users are heard, nobody unsubscribes from a user who has left.
        const bool seemsToHaveLeft = m_hears == Hears::All && sound.silence >= LongestSilence;
        if (seemsToHaveLeft && sound.wanted) {
            sound.wanted = false;
            FadeToTarget(sound, QuickFade);
        }
    }

    const auto hasFadedOut = [](const auto& entry) {
        const Sound& sound = entry.second;
        return !sound.wanted && sound.voice->IsSilent();
    };
    const size_t removedCount = std::erase_if(m_sounds, hasFadedOut);
    if (removedCount > 0) SendSubscriptions();
}

void Room::Clear() {
    m_connection = nullptr;
    m_sounds.clear();
}

void Room::QueueMessage(std::string& message) {
    std::lock_guard lock(m_mutex);
    const size_t bytes = m_arrivedBytes + message.size() + MessageCost;
    if (bytes > MostArrived) return;
    m_arrivedBytes = bytes;
    m_arrived.push_back(std::move(message));
}

void Room::HandleMessage(std::string& message) {
    if (message.starts_with('{')) {
        HandleJson(json::parse(message, nullptr, /*allow_exceptions=*/false));
        return;
    }

    // A binary message consists of a letter for the kind of its content, the sender's id, and the content.
    constexpr size_t IdOffset = 1, IdSize = 8, ContentOffset = 9;
    constexpr char VoicePacket = 'S', VideoFrame = 'P';
    if (message.size() <= ContentOffset) return;
    const char kind = message[0];
    const uint64_t sender = NumberAt(message, IdOffset, IdSize);
    const std::string_view content = std::string_view(message).substr(ContentOffset);

    // Where all users are heard, nobody subscribes to them. Their first packet starts their sound.
    if (m_hears == Hears::All) AddSpeaker(sender);
    const auto found = m_sounds.find(sender);
    if (found == m_sounds.end()) return;
    Sound& sound = found->second;
    sound.silence = 0;
    if (kind == VoicePacket) sound.voice->Play(content);
    if (kind == VideoFrame && sound.wanted) DeliverPicture(sender, content);
}

void Room::DeliverPicture(uint64_t user, std::string_view picture) {
    // Width and height have 2 bytes each. The planes follow.
    constexpr size_t PlanesOffset = 4;
    if (picture.size() <= PlanesOffset) return;
    const int width = static_cast<int>(NumberAt(picture, 0, 2));
    const int height = static_cast<int>(NumberAt(picture, 2, 2));
    PostDelivery(FrameDelivery(user, width, height, picture.substr(PlanesOffset)));
}

void Room::AddSpeaker(uint64_t user) {
    const bool isFull = m_sounds.size() >= MostSounds;
    if (isFull && !m_sounds.contains(user)) return;

    const auto [found, isNew] = m_sounds.try_emplace(user);
    Sound& sound = found->second;
    const bool isAlreadyHeard = !isNew && sound.wanted;
    if (isAlreadyHeard) return;
    sound.wanted = true;
    // In a call, voices have no position, so they come from all sides.
    sound.placing.loudness = 1;
    FadeToTarget(sound, QuickFade);
}

void Room::HandleJson(const json& head) {
    if (!head.is_object()) return;

    if (head.contains("joined")) {
        // A new connection knows no subscriptions.
        SendSubscriptions();
        const auto sounds = head.find("sounds");
        if (sounds != head.end() && m_hears == Hears::Described) AddDescribedSounds(*sounds);

        // After a reconnection, the client doesn't get this event again.
        if (!m_joined) {
            m_joined = true;
            constexpr int Joined = 100;
            PostDelivery([this] { DeliverEvent(Joined, 0); });
        }
    }

    const auto text = head.find("message");
    if (text != head.end() && text->is_string())
        PostDelivery([this, message = text->get<std::string>()] { DeliverMessage(message); });
}

void Room::AddDescribedSounds(const json& descriptions) {
    for (const json& description : descriptions) {
        try {
            AddDescribedSound(description);
        } catch (const json::exception&) {
            // Skip a sound with an incomplete description, and play the others.
        }
    }
}

void Room::AddDescribedSound(const json& description) {
    const uint64_t id = description.at("id");
    const bool isFull = m_sounds.size() >= MostSounds;
    if (isFull && !m_sounds.contains(id)) return;

    Sound& sound = m_sounds[id];
    sound.wanted = true;
    sound.place = description.at("place");
    sound.nearDistance = description.at("near");
    sound.volume = description.at("volume");
    PositionSound(sound);
}

void Room::SendSubscriptions() {
    if (m_hears != Hears::Chosen || !m_connection) return;
    json users = json::array();
    for (const auto& [user, sound] : m_sounds) users.push_back(user);
    m_connection->Send(json{{"hear", std::move(users)}}.dump());
}

void Room::FadeToTarget(Sound& sound, float seconds) const {
    Placing placing = sound.placing;
    const bool isAudible = sound.wanted && m_enabled && !m_muted;
    placing.loudness *= isAudible ? sound.loudness : 0;
    sound.voice->Glide(placing, seconds);
}

void Room::PositionSound(Sound& sound) const {
    // From the listener to the sound.
    const float x = sound.place[0] - m_listenerPlace[0];
    const float y = sound.place[1] - m_listenerPlace[1];
    const float z = sound.place[2] - m_listenerPlace[2];
    const float distance = std::max(std::sqrt(x * x + y * y + z * z), 0.01f);

    // Within `nearDistance`, make the sound's direction less distinct the closer the listener is. Farther
    // away, the vector has the length 1.
    const float scale = std::min(distance / sound.nearDistance, 1.0f) / distance;
    const float cosine = std::cos(m_listenerTurn * Radians), sine = std::sin(m_listenerTurn * Radians);
    sound.placing = {.x = (x * cosine - z * sine) * scale,
                     .y = y * scale,
                     .z = (x * sine + z * cosine) * scale,
                     .loudness = sound.volume * std::min(sound.nearDistance / distance, 1.0f)};
    FadeToTarget(sound, SoftFade);
}
