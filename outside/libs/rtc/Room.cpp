#include "outside/libs/rtc/Room.h"

#include <algorithm>
#include <cmath>

#include "outside/libs/frame/Frame.h"

using nlohmann::json;

namespace {

constexpr float Radians = 0.01745329f;
/// In which what is muted or left falls silent, and in which somebody comes or goes.
constexpr float QuickFade = 0.03f, SoftFade = 0.2f, SlowFade = 0.6f;

/// More than speak in a call or stand in a space, and after how many seconds of silence one lets go of them.
constexpr size_t MostSounds = 64;
constexpr float LongestSilence = 5;
/// Of what waits for the studio, with so many more for each message.
constexpr size_t MostArrived = 32 << 20, MessageCost = 1000;

std::string TextOf(const char* text) { return text ? text : ""; }

uint64_t NumberAt(std::string_view bytes, size_t place, size_t size) {
    uint64_t number = 0;
    for (size_t i = size; i-- > 0;) number = number << 8 | static_cast<uint8_t>(bytes[place + i]);
    return number;
}

}  // namespace

// --- The pumping thread

void Room::Start(const char* token, const char* name, uint64_t role) {
    Stop();
    const json greeting = {{"room", TextOf(name)}, {"role", role}, {"token", TextOf(token)}};
    m_studio.Do(
        [this, session = m_session, text = greeting.dump(-1, ' ', false, json::error_handler_t::replace)] {
            m_joinedSession = session;
            m_joined = false;
            m_entrance = std::make_unique<Entrance>(text, [this](std::string& message) { Take(message); });
        });
}

void Room::Stop() {
    ++m_session;
    speech.Forget();
    m_studio.Do([this] {
        m_entrance = nullptr;
        m_arrived.clear();
        m_arrivedBytes = 0;
        for (auto& [user, sound] : m_sounds) {
            sound.wanted = false;
            Aim(sound, QuickFade);
        }
    });
}

void Room::Subscribe(uint64_t user, const Placing& placing) {
    m_studio.Do([this, user, placing] {
        const auto [found, added] = m_sounds.try_emplace(user);
        found->second.placing = placing;
        found->second.wanted = true;
        Aim(found->second, SoftFade);
        if (added) Choose();
    });
}

void Room::Update(uint64_t user, const Placing& placing) {
    m_studio.Do([this, user, placing] {
        const auto found = m_sounds.find(user);
        if (found == m_sounds.end() || !found->second.wanted) return;
        found->second.placing = placing;
        Aim(found->second, SoftFade);
    });
}

void Room::Unsubscribe(uint64_t user) {
    m_studio.Do([this, user] {
        const auto found = m_sounds.find(user);
        if (found == m_sounds.end()) return;
        found->second.wanted = false;
        Aim(found->second, SoftFade);
    });
}

void Room::SetLoudness(uint64_t user, float loudness) {
    m_studio.Do([this, user, loudness] {
        const auto found = m_sounds.find(user);
        if (found == m_sounds.end() || found->second.loudness == loudness) return;
        found->second.loudness = loudness;
        Aim(found->second, SoftFade);
    });
}

void Room::SetMuted(bool muted) {
    m_studio.Do([this, muted] {
        m_muted = muted;
        for (auto& [user, sound] : m_sounds) Aim(sound, QuickFade);
    });
}

void Room::SetEnabled(bool enabled) {
    m_studio.Do([this, enabled] {
        m_enabled = enabled;
        for (auto& [user, sound] : m_sounds) Aim(sound, SlowFade);
    });
}

void Room::Listen(const std::array<float, 3>& place, float turn) {
    m_studio.Do([this, place, turn] {
        m_ears = place;
        m_turn = turn;
        for (auto& [number, sound] : m_sounds) Place(sound);
    });
}

void Room::DeliverEvent(int type, uint64_t data) const {
    if (events.callback) events.callback(type, data, events.host);
}

void Room::DeliverMessage(const std::string& text) const {
    if (messages.callback)
        messages.callback(qelb::HandOut(text), static_cast<int32_t>(text.size()), messages.host);
}

std::function<void()> Room::Hand(uint64_t user, int width, int height, std::string_view planes) {
    // Comes back also when the pump drops what is queued.
    struct Loan {
        Frames& frames;
        Frames::Frame* frame;
        ~Loan() { frames.Release(frame); }
    };
    const auto loan = std::make_shared<Loan>(m_frames, m_frames.Fill(user, width, height, planes));
    return [this, loan] {
        if (!loan->frame) return;
        const auto listener = pictures.find(loan->frame->user);
        if (listener == pictures.end() || !listener->second.callback) return;
        Frames::Frame& frame = *std::exchange(loan->frame, nullptr);
        listener->second.callback(frame.luma.data(), frame.chroma.data(), frame.width, frame.height,
                                  frame.user, &frame, listener->second.host);
    };
}

void Room::Report(std::function<void()> delivery) {
    qelb::Post([this, session = m_joinedSession, delivery = std::move(delivery)] {
        if (session == m_session) delivery();
    });
}

// --- The studio's thread

bool Room::Step(float seconds, ALCcontext* context) {
    std::vector<std::string> arrived;
    {
        std::lock_guard lock(m_mutex);
        arrived.swap(m_arrived);
        m_arrivedBytes = 0;
    }
    for (std::string& message : arrived) Receive(message);
    if (m_entrance) {
        for (std::string_view packet = speech.Next(); !packet.empty(); packet = speech.Next())
            m_entrance->Send(packet, true);
    }
    const size_t before = m_sounds.size();
    for (auto& [user, sound] : m_sounds) {
        sound.voice->Step(seconds, context);
        sound.silence += seconds;
        if (m_hears != Hears::All || !sound.wanted || sound.silence < LongestSilence) continue;
        sound.wanted = false;
        Aim(sound, QuickFade);
    }
    std::erase_if(m_sounds,
                  [](const auto& entry) { return !entry.second.wanted && entry.second.voice->Silent(); });
    if (m_sounds.size() != before) Choose();
    return m_entrance || !m_sounds.empty();
}

void Room::Clear() {
    m_entrance = nullptr;
    m_sounds.clear();
}

void Room::Take(std::string& message) {
    std::lock_guard lock(m_mutex);
    const size_t bytes = m_arrivedBytes + message.size() + MessageCost;
    if (bytes > MostArrived) return;
    m_arrivedBytes = bytes;
    m_arrived.push_back(std::move(message));
}

void Room::Receive(std::string& message) {
    if (message.starts_with('{')) return Read(json::parse(message, nullptr, false));
    constexpr size_t Head = 9, Sizes = 4;
    if (message.size() <= Head) return;
    const uint64_t from = NumberAt(message, 1, 8);
    const std::string_view rest = std::string_view(message).substr(Head);
    if (m_hears == Hears::All) Welcome(from);
    const auto found = m_sounds.find(from);
    if (found == m_sounds.end()) return;
    found->second.silence = 0;
    if (message[0] == 'S') found->second.voice->Play(rest);
    if (message[0] == 'P' && rest.size() > Sizes && found->second.wanted)
        Report(Hand(from, static_cast<int>(NumberAt(rest, 0, 2)), static_cast<int>(NumberAt(rest, 2, 2)),
                    rest.substr(Sizes)));
}

void Room::Welcome(uint64_t user) {
    if (m_sounds.size() >= MostSounds && !m_sounds.contains(user)) return;
    const auto [found, added] = m_sounds.try_emplace(user);
    if (!added && found->second.wanted) return;
    found->second.wanted = true;
    found->second.placing.loudness = 1;
    Aim(found->second, QuickFade);
}

void Room::Read(const json& head) {
    if (!head.is_object()) return;
    if (head.contains("joined")) {
        Choose();
        if (const auto sounds = head.find("sounds"); sounds != head.end()) Describe(*sounds);
        if (!std::exchange(m_joined, true)) {
            constexpr int Joined = 100;
            Report([this] { DeliverEvent(Joined, 0); });
        }
    }
    if (const auto text = head.find("message"); text != head.end() && text->is_string())
        Report([this, message = text->get<std::string>()] { DeliverMessage(message); });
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
            Place(sound);
        } catch (const json::exception&) {
            // The others still play.
        }
    }
}

void Room::Choose() {
    if (m_hears != Hears::Chosen || !m_entrance) return;
    json users = json::array();
    for (const auto& [user, sound] : m_sounds) users.push_back(user);
    m_entrance->Send(json{{"hear", std::move(users)}}.dump());
}

void Room::Aim(Sound& sound, float seconds) const {
    Placing placing = sound.placing;
    placing.loudness *= sound.wanted && m_enabled && !m_muted ? sound.loudness : 0;
    sound.voice->Glide(placing, seconds);
}

void Room::Place(Sound& sound) const {
    const float x = sound.place[0] - m_ears[0], y = sound.place[1] - m_ears[1],
                z = sound.place[2] - m_ears[2];
    const float distance = std::max(std::sqrt(x * x + y * y + z * z), 0.01f);
    const float across = std::cos(m_turn * Radians), along = std::sin(m_turn * Radians);
    // Inside its near distance a sound is all around.
    const float aside = std::min(distance / sound.nearDistance, 1.0f) / distance;
    sound.placing = {(x * across - z * along) * aside, y * aside, (x * along + z * across) * aside,
                     sound.volume * std::min(sound.nearDistance / distance, 1.0f)};
    Aim(sound, SoftFade);
}
