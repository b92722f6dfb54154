#pragma once

#include <memory>
#include <optional>

#include "engine/media/FilmWork.h"

namespace engine {

/// A film's sound on its way to the mixer, and what the film learns from there.
class FilmSound : public SoundStream {
public:
    explicit FilmSound(std::shared_ptr<FilmWork> work) : m_work(std::move(work)) {}

    // --- For the film

    float volume = 1, yaw = 0;
    bool holds = true;
    /// It passes unheard.
    bool silent = false;
    /// From here on, as after a jump.
    void Continue(double place);
    void End();
    /// What is heard at this moment; none when nothing new is known.
    std::optional<double> TakeHeard();
    /// The place up to which all was read.
    double ReadUntil() const { return m_place; }
    /// Drops what is over when nobody hears it. Under the mutex of the work.
    void Pass(double clock, double seconds);

    int Channels() const override { return FilmWork::Channels; }
    int Rate() const override { return FilmWork::Rate; }
    size_t Read(std::span<float> samples) override;
    bool Ended() const override { return m_ended; }
    void OnAhead(double seconds) override;
    float Volume() const override { return volume * Film::VolumeOfAll(); }
    float Yaw() const override { return yaw; }
    bool Holds() const override { return holds || silent; }
    uint32_t Jumps() const override { return m_jumps; }

private:
    void Finish(FilmWork::Piece& piece);

    const std::shared_ptr<FilmWork> m_work;
    double m_place = 0, m_clock = 0;
    std::optional<double> m_heard;
    double m_unheard = 0;
    uint32_t m_jumps = 0;
    /// There was nothing to read the last time.
    bool m_dry = true;
    bool m_ended = false;
};

}  // namespace engine
