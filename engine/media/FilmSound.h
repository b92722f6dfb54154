#pragma once

#include <memory>
#include <optional>

#include "engine/media/FilmWork.h"

namespace engine {

/// Passes a film's sound to the mixer, and tells the film which part of the sound is being heard.
class FilmSound : public SoundStream {
public:
    explicit FilmSound(std::shared_ptr<FilmWork> work) : m_work(std::move(work)) {}

    // --- Used by the film

    float volume = 1, yaw = 0;
    bool paused = true;
    /// If true, the sound isn't played, but skipped in step with the film's clock. True at any speed but 1.
    bool silent = false;
    /// Restarts at `clock`, the new value of the film's clock, for example after a seek. Discards sound that
    /// the mixer has read but not played yet.
    void RestartAt(double clock);
    void End();
    /// Returns which time on the playback timeline (see FilmWork) is being heard, in seconds. Returns
    /// `std::nullopt` if the mixer has reported nothing new since the last call.
    std::optional<double> TakeHeardTime();
    /// Returns the time on the playback timeline up to which the mixer has read the sound, in seconds.
    double ReadPosition() const { return m_readPosition; }
    /// If the mixer isn't playing this stream, discards the sound before `clock`, the current value of the
    /// film's clock. Call this in every frame while the film plays. `seconds`: playback time since the last
    /// call. The caller must hold FilmWork's mutex.
    void SkipUnheard(double clock, double seconds);

    int Channels() const override { return FilmWork::Channels; }
    int Rate() const override { return FilmWork::Rate; }
    size_t Read(std::span<float> samples) override;
    bool Ended() const override { return m_ended; }
    void OnReadAhead(double secondsAhead) override;
    float Volume() const override { return volume * Film::MasterVolume(); }
    float Yaw() const override { return yaw; }
    bool Paused() const override { return paused || silent; }
    uint32_t FlushCount() const override { return m_flushCount; }

private:
    size_t ReadPiece(FilmWork::Piece& piece, std::span<float> samples) const;
    void RemoveFirstPiece();

    const std::shared_ptr<FilmWork> m_work;
    /// Times on the playback timeline, in seconds. `m_readPosition`: see ReadPosition(). `m_clock`: value of
    /// the film's clock at the last SkipUnheard() or RestartAt(). `m_heardTime`: next result of
    /// TakeHeardTime().
    double m_readPosition = 0, m_clock = 0;
    std::optional<double> m_heardTime;
    /// Seconds of playback since the mixer last played this stream.
    double m_unplayedSeconds = 0;
    uint32_t m_flushCount = 0;
    /// True if the last Read() found no sound.
    bool m_lastReadWasEmpty = true;
    bool m_ended = false;
};

}  // namespace engine
