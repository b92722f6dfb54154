#include "outside/server/speech/Ears.h"

#include <stdexcept>

namespace outside::speech {

std::shared_ptr<Ear> Ears::Take() {
    // Each has its own model.
    constexpr int Most = 4;
    std::unique_ptr<Ear> ear;
    {
        const std::lock_guard lock(m_mutex);
        if (m_used == Most) throw std::runtime_error("too many speak at the same time");
        if (!m_idle.empty()) {
            ear = std::move(m_idle.back());
            m_idle.pop_back();
        }
        ++m_used;
    }
    const auto giveBack = [ears = shared_from_this()](Ear* used) {
        std::unique_ptr<Ear> back(used);
        const std::lock_guard lock(ears->m_mutex);
        --ears->m_used;
        if (back) ears->m_idle.push_back(std::move(back));
    };
    try {
        if (!ear) ear = std::make_unique<Ear>();
        ear->Forget();
    } catch (...) {
        giveBack(nullptr);
        throw;
    }
    return {ear.release(), giveBack};
}

}  // namespace outside::speech
