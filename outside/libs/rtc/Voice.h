#pragma once

#include <AL/al.h>
#include <AL/alc.h>
#include <opus/opus.h>

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

/// Where a sound comes from and how loud it is. The direction is the world's, so that it holds while the
/// listener turns: y is up, z where an unturned listener looks, x to the right of that. One shorter than 1 is
/// less distinct, and 0 means from everywhere.
struct Placing {
    float x = 0, y = 0, z = 0;
    float loudness = 0;

    /// As somebody sees it who has turned to the left by so many radians.
    Placing Turned(float angle) const;
};

/// How far OpenAL's listener has turned to the right, in radians.
float Heading();

/// One sound that arrives in packets, as a source of OpenAL's. It glides wherever it is sent, so nothing
/// clicks.
///
/// OpenAL's own queue evens out how irregularly packets come: it is kept as short as it can be without
/// running dry, by playing a little faster or slower, which nobody hears. Where a packet is missing, the
/// decoder makes something up that dies away.
class Voice {
public:
    Voice();
    ~Voice();
    Voice(const Voice&) = delete;
    Voice& operator=(const Voice&) = delete;

    /// `seconds` is the time in which most of the way is gone.
    void Glide(const Placing& target, float seconds = 0.2f);
    void Play(std::string_view packet);
    /// `context` is the one that is current, or none.
    void Step(float seconds, ALCcontext* context);
    /// Nothing of it is heard, nor will be.
    bool Silent() const;

private:
    /// The packets' own length; others may have others.
    static constexpr int Rate = 48000, Packet = Rate / 50, Longest = Rate * 120 / 1000;
    /// More samples than ever wait.
    static constexpr int Plenty = 1 << 30;

    void Open();
    /// The decoded samples, at this loudness from 0 to 1 at their end.
    void Queue(int samples, float level);
    /// Takes back what has been played.
    void Collect();
    /// How many samples wait to be played.
    int Waiting() const;
    void Steer(float seconds, int waiting);

    std::unique_ptr<OpusDecoder, void (*)(OpusDecoder*)> m_decoder;
    std::vector<float> m_samples;
    ALCcontext* m_context = nullptr;
    ALuint m_source = 0;
    std::vector<ALuint> m_buffers;
    /// Those that aren't in the source's queue, and what is in it.
    std::vector<ALuint> m_free;
    int m_queued = 0;

    Placing m_now, m_target;
    float m_pace = 0.2f;
    bool m_placed = false;

    /// Of what went into the queue last: concealed packets fade to 0.
    float m_level = 0;
    bool m_playing = false;
    /// How much the mixer takes at once: always more has to wait.
    int m_stride = 1024;
    /// Of all that ever was queued.
    int64_t m_total = 0, m_played = 0;
    /// The least that waited in the running second.
    int m_least = Plenty;
    float m_second = 0;
};
