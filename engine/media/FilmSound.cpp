#include "engine/media/FilmSound.h"

#include <algorithm>

namespace engine {

void FilmSound::RestartAt(double clock) {
    m_readPosition = m_clock = clock;
    // Nothing has been read or heard from there yet.
    m_heardTime.reset();
    m_lastReadWasEmpty = true;
    // When this count changes, the mixer drops the sound that it has read but not played yet.
    ++m_flushCount;
}

void FilmSound::End() {
    m_ended = true;
    // This tells the mixer to stop now, instead of playing everything that it has read.
    ++m_flushCount;
}

std::optional<double> FilmSound::TakeHeardTime() { return std::exchange(m_heardTime, std::nullopt); }

/// Called by the mixer in every frame while it plays this stream. `secondsAhead`: how much sound it has read
/// but not played yet.
void FilmSound::OnReadAhead(double secondsAhead) {
    // At any speed but 1, the film is silent: the mixer plays nothing, so nothing is heard.
    if (silent) return;
    m_unplayedSeconds = 0;

    // If sound is missing, nothing is heard any more once the mixer has played all that it has read.
    const bool isHeard = !m_lastReadWasEmpty || secondsAhead > 0;
    if (isHeard) m_heardTime = m_readPosition - secondsAhead;
}

/// Called by the mixer to fill `samples`. Returns the number of sound frames written, each with one sample
/// per channel; 0 if there is no sound yet.
size_t FilmSound::Read(std::span<float> samples) {
    if (m_ended) return 0;
    std::lock_guard lock(m_work->mutex);
    // The film's clock may have moved on while the sound was missing. Continue where the clock is now.
    if (m_lastReadWasEmpty) m_readPosition = std::max(m_readPosition, m_clock);

    const size_t wantedFrames = samples.size() / FilmWork::Channels;
    size_t frames = 0;
    while (frames < wantedFrames && !m_work->sound.empty()) {
        FilmWork::Piece& piece = m_work->sound.front();
        const size_t added = ReadPiece(piece, samples.subspan(frames * FilmWork::Channels));
        frames += added;
        m_readPosition += static_cast<double>(added) / FilmWork::Rate;
        if (piece.usedSamples == piece.samples.size()) RemoveFirstPiece();
    }
    m_lastReadWasEmpty = frames == 0;
    return frames;
}

/// Writes the next sound frames to `samples`: sound from `piece`, or silence if the piece is due later. Skips
/// the part of the piece that comes too late. Returns the number of frames written.
size_t FilmSound::ReadPiece(FilmWork::Piece& piece, std::span<float> samples) const {
    const size_t wantedFrames = samples.size() / FilmWork::Channels;
    const size_t framesLeft = (piece.samples.size() - piece.usedSamples) / FilmWork::Channels;
    // Seconds until the rest of the piece is due; negative if it should have been read earlier.
    const double secondsUntilDue = piece.dueTime + FilmWork::Seconds(piece.usedSamples) - m_readPosition;
    const auto framesApart = static_cast<size_t>(std::abs(secondsUntilDue) * FilmWork::Rate);

    // Ignore gaps and overlaps of up to this many seconds, since timestamps in files are rounded.
    constexpr double Tolerance = 0.03;
    if (secondsUntilDue < -Tolerance) {
        piece.usedSamples += std::min(framesLeft, framesApart) * FilmWork::Channels;
        return 0;
    }
    if (secondsUntilDue > Tolerance) {
        const size_t count = std::min(wantedFrames, framesApart);
        std::fill_n(samples.begin(), count * FilmWork::Channels, 0.0f);
        return count;
    }
    const size_t count = std::min(wantedFrames, framesLeft);
    std::copy_n(piece.samples.begin() + static_cast<ptrdiff_t>(piece.usedSamples), count * FilmWork::Channels,
                samples.begin());
    piece.usedSamples += count * FilmWork::Channels;
    return count;
}

void FilmSound::RemoveFirstPiece() {
    // The decoder reuses the memory.
    m_work->spareSamples.push_back(std::move(m_work->sound.front().samples));
    m_work->sound.pop_front();
    // The decoder may be waiting until there is room for more sound.
    m_work->changed.notify_all();
}

void FilmSound::SkipUnheard(double clock, double seconds) {
    m_clock = clock;
    // While the mixer plays this stream, OnReadAhead() sets `m_unplayedSeconds` to 0 in every frame.
    m_unplayedSeconds += seconds;
    constexpr double TimeoutSeconds = 0.5;
    // At any speed but 1, the film is silent.
    const bool isPlayed = !silent && m_unplayedSeconds < TimeoutSeconds;
    if (isPlayed) return;

    m_readPosition = clock;
    while (!m_work->sound.empty()) {
        const FilmWork::Piece& piece = m_work->sound.front();
        const double end = piece.dueTime + FilmWork::Seconds(piece.samples.size());
        if (end > clock) break;
        RemoveFirstPiece();
    }
}

}  // namespace engine
