#include "engine/media/FilmSound.h"

#include <algorithm>

namespace engine {

void FilmSound::Continue(double place) {
    m_place = m_clock = place;
    m_heard.reset();
    m_dry = true;
    ++m_flushCount;
}

void FilmSound::End() {
    m_ended = true;
    ++m_flushCount;
}

std::optional<double> FilmSound::TakeHeardTime() { return std::exchange(m_heard, std::nullopt); }

void FilmSound::OnReadAhead(double seconds) {
    if (silent) return;
    m_unheard = 0;
    if (!m_dry || seconds > 0) m_heard = m_place - seconds;
}

size_t FilmSound::Read(std::span<float> samples) {
    if (m_ended) return 0;
    std::lock_guard lock(m_work->mutex);
    if (m_dry) m_place = std::max(m_place, m_clock);
    // Ignore gaps and overlaps of up to this many seconds, since timestamps in files are rounded.
    constexpr double Tolerance = 0.03;
    const size_t wanted = samples.size() / FilmWork::Channels;
    size_t count = 0;
    while (count < wanted && !m_work->sound.empty()) {
        FilmWork::Piece& piece = m_work->sound.front();
        const size_t left = (piece.samples.size() - piece.used) / FilmWork::Channels;
        const double gap =
            piece.place + static_cast<double>(piece.used) / FilmWork::Channels / FilmWork::Rate - m_place;
        const auto frames = static_cast<size_t>(std::abs(gap) * FilmWork::Rate);
        size_t taken = 0;
        if (gap < -Tolerance) {
            piece.used += std::min(left, frames) * FilmWork::Channels;
        } else if (gap > Tolerance) {
            taken = std::min(wanted - count, frames);
            std::fill_n(samples.begin() + static_cast<ptrdiff_t>(count * FilmWork::Channels),
                        taken * FilmWork::Channels, 0.0f);
        } else {
            taken = std::min(wanted - count, left);
            std::copy_n(piece.samples.begin() + static_cast<ptrdiff_t>(piece.used),
                        taken * FilmWork::Channels,
                        samples.begin() + static_cast<ptrdiff_t>(count * FilmWork::Channels));
            piece.used += taken * FilmWork::Channels;
        }
        count += taken;
        m_place += static_cast<double>(taken) / FilmWork::Rate;
        if (piece.used == piece.samples.size()) RemovePiece(piece);
    }
    m_dry = count == 0;
    return count;
}

void FilmSound::RemovePiece(FilmWork::Piece& piece) {
    m_work->spareSamples.push_back(std::move(piece.samples));
    m_work->sound.pop_front();
    m_work->changed.notify_all();
}

void FilmSound::SkipUnheard(double clock, double seconds) {
    m_clock = clock;
    m_unheard += seconds;
    constexpr double Timeout = 0.5;
    if (!silent && m_unheard < Timeout) return;
    m_place = clock;
    while (!m_work->sound.empty()) {
        FilmWork::Piece& piece = m_work->sound.front();
        const double length = static_cast<double>(piece.samples.size()) / FilmWork::Channels / FilmWork::Rate;
        if (piece.place + length > clock) break;
        RemovePiece(piece);
    }
}

}  // namespace engine
