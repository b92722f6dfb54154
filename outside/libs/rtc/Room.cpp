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

uint64_t NumberAt(std::string_view bytes, size_t place, size_t size) {
    uint64_t number = 0;
    for (size_t i = size; i-- > 0;) number = number << 8 | static_cast<uint8_t>(bytes[place + i]);
    return number;
}

}  // namespace

// --- On the thread that calls frame_update()

void Room::Start(const char* token, const char* name, uint64_t role) {
    Stop();
    const json greeting = {{"room", TextOrEmpty(name)}, {"role", role}, {"token", TextOrEmpty(token)}};
    m_audioThread.Post([this, session = m_session,
                        text = greeting.dump(-1, ' ', false, json::error_handler_t::replace)] {
        m_joinedSession = session;
        m_joined = false;
        m_connection =
            std::make_unique<RoomConnection>(text, [this](std::string& message) { QueueMessage(message); });
    });
}

void Room::Stop() {
    ++m_session;
    encoder.DropSamples();
    m_audioThread.Post([this] {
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
        const auto [found, added] = m_sounds.try_emplace(user);
        found->second.placing = placing;
        found->second.wanted = true;
        FadeToTarget(found->second, SoftFade);
        if (added) SendSubscriptions();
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
        m_ears = place;
        m_turn = turn;
        for (auto& [number, sound] : m_sounds) PositionSound(sound);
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
        if (!loan->frame) return;
        const auto listener = videoListeners.find(loan->frame->user);
        if (listener == videoListeners.end() || !listener->second.callback) return;
        FramePool::Frame& frame = *std::exchange(loan->frame, nullptr);
        listener->second.callback(frame.luma.data(), frame.chroma.data(), frame.width, frame.height,
                                  frame.user, &frame, listener->second.host);
    };
}

void Room::PostDelivery(std::function<void()> delivery) {
    qelb::Post([this, session = m_joinedSession, delivery = std::move(delivery)] {
        if (session == m_session) delivery();
    });
}

// --- On the audio thread

bool Room::Update(float seconds, ALCcontext* context) {
    std::vector<std::string> arrived;
    {
        std::lock_guard lock(m_mutex);
        arrived.swap(m_arrived);
        m_arrivedBytes = 0;
    }
    for (std::string& message : arrived) HandleMessage(message);
    if (m_connection) {
        for (std::string_view packet = encoder.NextPacket(); !packet.empty(); packet = encoder.NextPacket())
            m_connection->Send(packet, true);
    }
    const size_t before = m_sounds.size();
    for (auto& [user, sound] : m_sounds) {
        sound.voice->Update(seconds, context);
        sound.silence += seconds;
        if (m_hears != Hears::All || !sound.wanted || sound.silence < LongestSilence) continue;
        sound.wanted = false;
        FadeToTarget(sound, QuickFade);
    }
    std::erase_if(m_sounds,
                  [](const auto& entry) { return !entry.second.wanted && entry.second.voice->IsSilent(); });
    if (m_sounds.size() != before) SendSubscriptions();
    return m_connection || !m_sounds.empty();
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
    if (message.starts_with('{')) return HandleJson(json::parse(message, nullptr, false));
    constexpr size_t Head = 9, Sizes = 4;
    if (message.size() <= Head) return;
    const uint64_t from = NumberAt(message, 1, 8);
    const std::string_view rest = std::string_view(message).substr(Head);
    if (m_hears == Hears::All) AddSpeaker(from);
    const auto found = m_sounds.find(from);
    if (found == m_sounds.end()) return;
    found->second.silence = 0;
    if (message[0] == 'S') found->second.voice->Play(rest);
    if (message[0] == 'P' && rest.size() > Sizes && found->second.wanted)
        PostDelivery(FrameDelivery(from, static_cast<int>(NumberAt(rest, 0, 2)),
                                   static_cast<int>(NumberAt(rest, 2, 2)), rest.substr(Sizes)));
}

void Room::AddSpeaker(uint64_t user) {
    if (m_sounds.size() >= MostSounds && !m_sounds.contains(user)) return;
    const auto [found, added] = m_sounds.try_emplace(user);
    if (!added && found->second.wanted) return;
    found->second.wanted = true;
    found->second.placing.loudness = 1;
    FadeToTarget(found->second, QuickFade);
}

void Room::HandleJson(const json& head) {
    if (!head.is_object()) return;
    if (head.contains("joined")) {
        SendSubscriptions();
        if (const auto sounds = head.find("sounds"); sounds != head.end()) Describe(*sounds);
        if (!std::exchange(m_joined, true)) {
            constexpr int Joined = 100;
            PostDelivery([this] { DeliverEvent(Joined, 0); });
        }
    }
    if (const auto text = head.find("message"); text != head.end() && text->is_string())
        PostDelivery([this, message = text->get<std::string>()] { DeliverMessage(message); });
}

void Room::Describe(const json& sounds) {
    if (m_hears != Hears::Described) return;
    for (const json& entry : sounds) {
        try {
            const uint64_t id = entry.at("id");
            if (m_sounds.size() >= MostSounds && !m_sounds.contains(id)) continue;
            Sound& sound = m_sounds[id];
            sound.wanted = true;
            sound.place = entry.at("place");
            sound.nearDistance = entry.at("near");
            sound.volume = entry.at("volume");
            PositionSound(sound);
        } catch (const json::exception&) {
            // Skip a sound with an incomplete description, and play the others.
        }
    }
}

void Room::SendSubscriptions() {
    if (m_hears != Hears::Chosen || !m_connection) return;
    json users = json::array();
    for (const auto& [user, sound] : m_sounds) users.push_back(user);
    m_connection->Send(json{{"hear", std::move(users)}}.dump());
}

void Room::FadeToTarget(Sound& sound, float seconds) const {
    Placing placing = sound.placing;
    placing.loudness *= sound.wanted && m_enabled && !m_muted ? sound.loudness : 0;
    sound.voice->Glide(placing, seconds);
}

void Room::PositionSound(Sound& sound) const {
    const float x = sound.place[0] - m_ears[0], y = sound.place[1] - m_ears[1],
                z = sound.place[2] - m_ears[2];
    const float distance = std::max(std::sqrt(x * x + y * y + z * z), 0.01f);
    const float across = std::cos(m_turn * Radians), along = std::sin(m_turn * Radians);
    // Within `nearDistance`, make the sound's direction less distinct the closer the listener is.
    const float aside = std::min(distance / sound.nearDistance, 1.0f) / distance;
    sound.placing = {(x * across - z * along) * aside, y * aside, (x * along + z * across) * aside,
                     sound.volume * std::min(sound.nearDistance / distance, 1.0f)};
    FadeToTarget(sound, SoftFade);
}
