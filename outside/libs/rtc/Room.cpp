#include "outside/libs/rtc/Room.h"

#include <algorithm>
#include <cmath>

#include "outside/libs/frame/Frame.h"

using nlohmann::json;

namespace {

constexpr float RadiansPerDegree = 0.01745329f;
/// Fade times in seconds. `QuickFade`: when a room is muted or left, and for the users in a call. `SoftFade`:
/// when a user is subscribed or unsubscribed, or a sound's position or volume changes. `SlowFade`: when a
/// room's sound is turned on or off.
constexpr float QuickFade = 0.03f, SoftFade = 0.2f, SlowFade = 0.6f;

/// `MostSounds`: the most sounds that a room plays, more than any call or space has. `LongestSilence`:
/// seconds without a packet after which a user's sound is removed from a call.
constexpr size_t MostSounds = 64;
constexpr float LongestSilence = 5;
/// `MostArrivedBytes`: the most bytes of received messages that may wait for the audio thread.
/// `MessageOverhead`: bytes that each message counts in addition to its length, since even an empty message
/// takes memory.
constexpr size_t MostArrivedBytes = 32 << 20, MessageOverhead = 1000;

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
    // The audio thread needs its own copy of the session's number, which PostDelivery() compares later.
    m_audioThread.Post([this, session = m_session, text] {
        m_joinedSession = session;
        m_hasReportedJoin = false;
        const auto onMessage = [this](std::string& message) { QueueMessage(message); };
        m_connection = std::make_unique<RoomConnection>(text, onMessage);
    });
}

void Room::Stop() {
    // With a new number, PostDelivery() drops what the client hasn't received from this session yet.
    ++m_session;
    encoder.DropSamples();
    m_audioThread.Post([this] {
        // The mutex isn't needed: without a connection, no other thread adds messages.
        m_connection = nullptr;
        m_arrived.clear();
        m_arrivedBytes = 0;
        for (auto& [user, sound] : m_sounds) FadeOut(sound, QuickFade);
    });
}

void Room::Subscribe(uint64_t user, const Placement& placement) {
    m_audioThread.Post([this, user, placement] {
        const auto [found, isNew] = m_sounds.try_emplace(user);
        Sound& sound = found->second;
        sound.placement = placement;
        // If the user was unsubscribed just now, the sound may still be fading out. Let it come back.
        sound.isWanted = true;
        FadeToTarget(sound, SoftFade);
        if (isNew) SendSubscriptions();
    });
}

void Room::UpdatePlacement(uint64_t user, const Placement& placement) {
    m_audioThread.Post([this, user, placement] {
        const auto found = m_sounds.find(user);
        if (found == m_sounds.end() || !found->second.isWanted) return;
        found->second.placement = placement;
        FadeToTarget(found->second, SoftFade);
    });
}

void Room::Unsubscribe(uint64_t user) {
    m_audioThread.Post([this, user] {
        const auto found = m_sounds.find(user);
        if (found != m_sounds.end()) FadeOut(found->second, SoftFade);
    });
}

void Room::SetUserVolume(uint64_t user, float volume) {
    m_audioThread.Post([this, user, volume] {
        const auto found = m_sounds.find(user);
        if (found == m_sounds.end() || found->second.userVolume == volume) return;
        found->second.userVolume = volume;
        FadeToTarget(found->second, SoftFade);
    });
}

void Room::SetSpeakerMuted(bool isMuted) {
    m_audioThread.Post([this, isMuted] {
        m_isSpeakerMuted = isMuted;
        for (auto& [user, sound] : m_sounds) FadeToTarget(sound, QuickFade);
    });
}

void Room::SetSoundOn(bool isOn) {
    m_audioThread.Post([this, isOn] {
        m_isSoundOn = isOn;
        for (auto& [user, sound] : m_sounds) FadeToTarget(sound, SlowFade);
    });
}

void Room::SetListenerPose(const std::array<float, 3>& position, float degrees) {
    m_audioThread.Post([this, position, degrees] {
        m_listenerPosition = position;
        m_listenerDegrees = degrees;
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

// Returns a function that passes the video frame to the client's callback. It has to run in frame_update().
std::function<void()> Room::MakeFrameDelivery(uint64_t user, int width, int height, std::string_view planes) {
    // Releases the frame if no callback gets it, for example because frame_uninit() drops the function that
    // is returned below.
    struct UndeliveredFrame {
        FramePool& frames;
        FramePool::Frame* frame;
        ~UndeliveredFrame() { frames.Release(frame); }
    };
    const auto undelivered =
        std::make_shared<UndeliveredFrame>(m_frames, m_frames.NewFrame(user, width, height, planes));
    return [this, undelivered] {
        // The pool had no free frame, or `planes` had the wrong size.
        if (!undelivered->frame) return;
        const auto listener = videoListeners.find(undelivered->frame->user);
        if (listener == videoListeners.end() || !listener->second.callback) return;

        // From now on, the client has the frame, and will release it.
        FramePool::Frame& frame = *undelivered->frame;
        undelivered->frame = nullptr;
        listener->second.callback(frame.luma.data(), frame.chroma.data(), frame.width, frame.height,
                                  frame.user, &frame, listener->second.host);
    };
}

/// Runs `delivery`, which calls a callback of the client, in the next frame_update(), unless the room has
/// been left by then.
void Room::PostDelivery(std::function<void()> delivery) {
    qelb::Post([this, session = m_joinedSession, delivery = std::move(delivery)] {
        // Start() and Stop() change the session's number.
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

/// Sends what the user has said since the last step.
void Room::SendPackets() {
    constexpr bool IsVoicePacket = true;
    for (std::string_view packet = encoder.NextPacket(); !packet.empty(); packet = encoder.NextPacket())
        m_connection->Send(packet, IsVoicePacket);
}

/// Updates all sounds, and removes those that have faded out.
void Room::UpdateSounds(float seconds, ALCcontext* context) {
    for (auto& [user, sound] : m_sounds) {
        sound.voice->Update(seconds, context);
        sound.secondsSincePacket += seconds;

        // Where all users are heard, nobody unsubscribes from a user who has left.
        const bool seemsToHaveLeft = m_hears == Hears::AllUsers && sound.secondsSincePacket >= LongestSilence;
        if (seemsToHaveLeft && sound.isWanted) FadeOut(sound, QuickFade);
    }

    const auto hasFadedOut = [](const auto& entry) {
        const Sound& sound = entry.second;
        return !sound.isWanted && sound.voice->IsSilent();
    };
    const size_t removedCount = std::erase_if(m_sounds, hasFadedOut);
    // The server doesn't need to send their packets any more.
    if (removedCount > 0) SendSubscriptions();
}

void Room::Clear() {
    m_connection = nullptr;
    m_sounds.clear();
}

/// Queues a message for the audio thread, or drops it if too many are waiting. Called on the connection's
/// thread.
void Room::QueueMessage(std::string& message) {
    std::lock_guard lock(m_mutex);
    const size_t bytes = m_arrivedBytes + message.size() + MessageOverhead;
    if (bytes > MostArrivedBytes) return;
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
    if (m_hears == Hears::AllUsers) AddSpeaker(sender);
    const auto found = m_sounds.find(sender);
    if (found == m_sounds.end()) return;
    Sound& sound = found->second;
    sound.secondsSincePacket = 0;
    // After an Unsubscribe(), the user is still heard while the sound fades out, but not seen any more.
    if (kind == VoicePacket) sound.voice->Play(content);
    if (kind == VideoFrame && sound.isWanted) DeliverVideoFrame(sender, content);
}

/// Passes a received video frame on to the client. `picture`: width, height and planes.
void Room::DeliverVideoFrame(uint64_t user, std::string_view picture) {
    // Width and height have 2 bytes each. The planes follow.
    constexpr size_t PlanesOffset = 4;
    if (picture.size() <= PlanesOffset) return;
    const int width = static_cast<int>(NumberAt(picture, /*offset=*/0, /*size=*/2));
    const int height = static_cast<int>(NumberAt(picture, /*offset=*/2, /*size=*/2));
    PostDelivery(MakeFrameDelivery(user, width, height, picture.substr(PlanesOffset)));
}

/// Starts to play the voice of a user who has begun to speak, unless it's playing already. Only for rooms in
/// which all users are heard.
void Room::AddSpeaker(uint64_t user) {
    const bool isFull = m_sounds.size() >= MostSounds;
    if (isFull && !m_sounds.contains(user)) return;

    const auto [found, isNew] = m_sounds.try_emplace(user);
    Sound& sound = found->second;
    const bool isAlreadyHeard = !isNew && sound.isWanted;
    if (isAlreadyHeard) return;
    sound.isWanted = true;
    // Without a position, the voice comes from all sides.
    sound.placement.volume = 1;
    FadeToTarget(sound, QuickFade);
}

void Room::HandleJson(const json& message) {
    if (!message.is_object()) return;

    if (message.contains("joined")) {
        // A new connection knows no subscriptions.
        SendSubscriptions();
        const auto sounds = message.find("sounds");
        if (sounds != message.end() && m_hears == Hears::SpaceSounds) AddSpaceSounds(*sounds);

        // After a reconnection, the client doesn't get this event again.
        if (!m_hasReportedJoin) {
            m_hasReportedJoin = true;
            constexpr int Joined = 100, NoData = 0;
            PostDelivery([this] { DeliverEvent(Joined, NoData); });
        }
    }

    const auto forClient = message.find("message");
    if (forClient != message.end() && forClient->is_string())
        PostDelivery([this, text = forClient->get<std::string>()] { DeliverMessage(text); });
}

void Room::AddSpaceSounds(const json& descriptions) {
    for (const json& description : descriptions) {
        try {
            AddSpaceSound(description);
        } catch (const json::exception&) {
            // Skip a sound with an incomplete description, and play the others.
        }
    }
}

/// Starts to play a sound of the space, or updates it. Throws a json::exception if the description is
/// incomplete.
void Room::AddSpaceSound(const json& description) {
    const uint64_t id = description.at("id");
    const bool isFull = m_sounds.size() >= MostSounds;
    if (isFull && !m_sounds.contains(id)) return;

    Sound& sound = m_sounds[id];
    sound.isWanted = true;
    sound.position = description.at("place");
    sound.nearDistance = description.at("near");
    sound.fullVolume = description.at("volume");
    PositionSound(sound);
}

/// Tells the server which users the client wants to hear.
void Room::SendSubscriptions() {
    if (m_hears != Hears::SubscribedUsers || !m_connection) return;
    json users = json::array();
    for (const auto& [user, sound] : m_sounds) users.push_back(user);
    m_connection->Send(json{{"hear", std::move(users)}}.dump());
}

/// Lets the sound change smoothly to its position and volume, or to silence if it shouldn't be heard.
void Room::FadeToTarget(Sound& sound, float seconds) const {
    Placement target = sound.placement;
    const bool isAudible = sound.isWanted && m_isSoundOn && !m_isSpeakerMuted;
    target.volume *= isAudible ? sound.userVolume : 0;
    sound.voice->GlideTo(target, seconds);
}

/// Lets the sound fade to silence. UpdateSounds() removes it afterwards.
void Room::FadeOut(Sound& sound, float seconds) const {
    // UpdateSounds() removes the sound once it's silent.
    sound.isWanted = false;
    FadeToTarget(sound, seconds);
}

/// Calculates where a sound of the space comes from, as heard from the listener's position.
void Room::PositionSound(Sound& sound) const {
    // From the listener to the sound.
    const float x = sound.position[0] - m_listenerPosition[0];
    const float y = sound.position[1] - m_listenerPosition[1];
    const float z = sound.position[2] - m_listenerPosition[2];
    constexpr float ShortestDistance = 0.01f;  // so that it can be a divisor
    const float distance = std::max(std::sqrt(x * x + y * y + z * z), ShortestDistance);

    // Within `nearDistance`, the closer the listener is, the less distinct the sound's direction is. The
    // length of a Placement says how distinct it is.
    const float distinctness = std::min(distance / sound.nearDistance, 1.0f);
    const float scale = distinctness / distance;

    // The listener looks this much further to the right than OpenAL's own. Turn the vector to the left by
    // the same angle.
    const float angle = m_listenerDegrees * RadiansPerDegree;
    const float cosine = std::cos(angle), sine = std::sin(angle);
    sound.placement = {.x = (x * cosine - z * sine) * scale,
                       .y = y * scale,
                       .z = (x * sine + z * cosine) * scale,
                       .volume = sound.fullVolume * std::min(sound.nearDistance / distance, 1.0f)};
    FadeToTarget(sound, SoftFade);
}
