#include "content/generators/sounds/Applause.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

#include "content/generators/sounds/Tones.h"

namespace content {

namespace {

/// The sounds of many hands. Each pair claps at a pace and with a ring of its own.
class Hall {
public:
    explicit Hall(double seconds) : m_samples(static_cast<size_t>(seconds * Rate)) {}

    /// From 0 to 1.
    double Any() {
        m_random = m_random * 1664525 + 1013904223;
        return static_cast<double>(m_random) / 4294967296.0;
    }

    /// The air between two palms rings for a moment at `pitch`, in hertz.
    void Clap(double start, double pitch, double loudness) {
        const double fall = std::exp(-1 / (0.0022 * Rate)), turn = 2 * std::cos(pitch * Turn / Rate) * fall;
        const auto first = static_cast<size_t>(start * Rate);
        double last = 0, before = 0;
        for (size_t i = 0; i < Rate / 16 && first + i < m_samples.size(); ++i) {
            const double time = static_cast<double>(i) / Rate;
            const double burst = (2 * Any() - 1) * std::exp(-time / 0.0035);
            const double ring = burst + turn * last - fall * fall * before;
            before = std::exchange(last, ring);
            m_samples[first + i] += loudness * (ring + 1.5 * burst);
        }
    }

    /// Somebody claps from `start` to `end`.
    void Person(double start, double end, double loudness) {
        const double pitch = 900 + 900 * Any(), pace = 0.21 + 0.08 * Any();
        for (double time = start; time < end; time += pace * (0.94 + 0.12 * Any()))
            Clap(time, pitch * (0.96 + 0.08 * Any()), loudness * (0.75 + 0.25 * Any()));
    }

    void Gong(double loudness) {
        constexpr struct {
            double pitch, share, lasts;
        } Tones[] = {{98, 1, 1.6},     {147, 0.7, 1.3},  {203, 0.6, 1.1}, {262, 0.45, 0.9},
                     {331, 0.4, 0.75}, {427, 0.3, 0.55}, {558, 0.2, 0.4}, {811, 0.12, 0.25}};
        for (size_t i = 0; i < m_samples.size(); ++i) {
            const double time = static_cast<double>(i) / Rate;
            for (const auto& [pitch, share, lasts] : Tones) {
                // High ones come a moment after the stroke.
                const double rise = 1 - std::exp(-time * 6000 / pitch);
                m_samples[i] +=
                    loudness * share * rise * std::exp(-time / lasts) * std::sin(pitch * Turn * time);
            }
        }
    }

    /// Loudest at 1, and silent at the end.
    std::vector<float> Finish(double loudness) const {
        double loudest = 0;
        for (const double sample : m_samples) loudest = std::max(loudest, std::abs(sample));
        std::vector<float> finished;
        const double end = static_cast<double>(m_samples.size()), fade = 0.15 * Rate;
        for (const double sample : m_samples) {
            const double left = std::min((end - static_cast<double>(finished.size())) / fade, 1.0);
            finished.push_back(static_cast<float>(std::tanh(1.4 * sample / loudest) * loudness * left));
        }
        return finished;
    }

private:
    std::vector<double> m_samples;
    uint32_t m_random = 5;
};

std::vector<float> Hands() {
    Hall hall(2.4);
    hall.Person(0.02, 2.3, 1);
    return hall.Finish(0.5);
}

/// It swells within a second, and thins out at the end.
std::vector<float> House() {
    Hall hall(8);
    for (int i = 0; i < 260; ++i) {
        const double far = hall.Any();
        hall.Person(1.8 * hall.Any(), 8 - 4.5 * hall.Any(), 1 / (1 + 9 * far));
    }
    return hall.Finish(0.6);
}

std::vector<float> Stroke() {
    Hall hall(4);
    hall.Gong(1);
    return hall.Finish(0.55);
}

}  // namespace

void WriteApplause(const std::string& assets, const std::string& theatreAssets) {
    constexpr auto Folder = "/Sounds/Theatre/";
    WriteSound(assets + Folder + "Clap", Hands());
    WriteSound(theatreAssets + Folder + "Applause", House());
    WriteSound(theatreAssets + Folder + "Gong", Stroke());
}

}  // namespace content
