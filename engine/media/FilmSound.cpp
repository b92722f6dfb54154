#include "engine/media/FilmSound.h"

#include <algorithm>

namespace engine {

void FilmSound::Continue(double place) {
    m_readPosition = m_clock = place;
    m_heardTime.reset();
    m_lastReadWasEmpty = true;
    ++m_flushCount;
}

void FilmSound::End() {
    m_ended = true;
    ++m_flushCount;
}

std::optional<double> FilmSound::TakeHeardTime() { return std::exchange(m_heardTime, std::nullopt); }

void FilmSound::OnReadAhead(double secondsAhead) {
    // The mixer doesn't play the sound of a silent film, so nothing is heard.
    if (silent) return;
    m_unplayedSeconds = 0;

    // If sound is missing, nothing is heard any more once the mixer has played all that it has read.
    const bool isHeard = !m_lastReadWasEmpty || secondsAhead > 0;
    if (isHeard) m_heardTime = m_readPosition - secondsAhead;
}

size_t FilmSound::Read(std::span<float> samples) {
    if (m_ended) return 0;
    std::lock_guard lock(m_work->mutex);
    // The film's clock may have moved on while the sound was missing. Continue where the clock is now.
    if (m_lastReadWasEmpty) m_readPosition = std::max(m_readPosition, m_clock);

    const size_t wanted = samples.size() / FilmWork::Channels;
    size_t count = 0;
    while (count < wanted && !m_work->sound.empty()) {
        FilmWork::Piece& piece = m_work->sound.front();
        const size_t added = ReadPiece(piece, samples.subspan(count * FilmWork::Channels));
        count += added;
        m_readPosition += static_cast<double>(added) / FilmWork::Rate;
        if (piece.used == piece.samples.size()) RemoveFirstPiece();
    }
    m_lastReadWasEmpty = count == 0;
    return count;
}

size_t FilmSound::ReadPiece(FilmWork::Piece& piece, std::span<float> samples) const {
    const size_t wanted = samples.size() / FilmWork::Channels;
    const size_t left = (piece.samples.size() - piece.used) / FilmWork::Channels;
    // Time from the read position to the rest of the piece; negative if that should have been read earlier.
    const double gap = piece.place + FilmWork::Seconds(piece.used) - m_readPosition;
    const auto gapFrames = static_cast<size_t>(std::abs(gap) * FilmWork::Rate);

    // Ignore gaps and overlaps of up to this many seconds, since timestamps in files are rounded.
    constexpr double Tolerance = 0.03;
    if (gap < -Tolerance) {
        piece.used += std::min(left, gapFrames) * FilmWork::Channels;
        return 0;
    }
    if (gap > Tolerance) {
        const size_t count = std::min(wanted, gapFrames);
        std::fill_n(samples.begin(), count * FilmWork::Channels, 0.0f);
        return count;
    }
    const size_t count = std::min(wanted, left);
    std::copy_n(piece.samples.begin() + static_cast<ptrdiff_t>(piece.used), count * FilmWork::Channels,
                samples.begin());
    piece.used += count * FilmWork::Channels;
    return count;
}

void FilmSound::RemoveFirstPiece() {
    m_work->spareSamples.push_back(std::move(m_work->sound.front().samples));
    m_work->sound.pop_front();
    m_work->changed.notify_all();
}

void FilmSound::SkipUnheard(double clock, double seconds) {
    m_clock = clock;
    // While the mixer plays this stream, OnReadAhead() sets `m_unplayedSeconds` to 0 in every frame.
    m_unplayedSeconds += seconds;
    constexpr double TimeoutSeconds = 0.5;
    const bool isPlayed = !silent && m_unplayedSeconds < TimeoutSeconds;
    if (isPlayed) return;

    m_readPosition = clock;
    while (!m_work->sound.empty()) {
        const FilmWork::Piece& piece = m_work->sound.front();
        const double end = piece.place + FilmWork::Seconds(piece.samples.size());
        if (end > clock) break;
        RemoveFirstPiece();
    }
}

}  // namespace engine
