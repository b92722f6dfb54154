#include "outside/server/speech/RecogniserPool.h"

#include <stdexcept>

namespace outside::speech {

std::shared_ptr<Recogniser> RecogniserPool::Acquire() {
    // Limit the number of recognisers, because each one loads a model of its own.
    constexpr int MostRecognisers = 4;
    std::unique_ptr<Recogniser> recogniser;
    {
        const std::lock_guard lock(m_mutex);
        if (m_used == MostRecognisers)
            throw std::runtime_error("too many recordings are recognised at the same time");
        if (!m_idle.empty()) {
            recogniser = std::move(m_idle.back());
            m_idle.pop_back();
        }
        ++m_used;
    }

    const auto giveBack = [pool = shared_from_this()](Recogniser* used) {
        std::unique_ptr<Recogniser> returned(used);
        const std::lock_guard lock(pool->m_mutex);
        --pool->m_used;
        if (returned) pool->m_idle.push_back(std::move(returned));
    };
    try {
        // Create a recogniser without the lock, because that takes a while.
        if (!recogniser) recogniser = std::make_unique<Recogniser>();
        // The last user may have stopped in the middle of a sentence.
        recogniser->Cancel();
    } catch (...) {
        // There is no recogniser to return, but it no longer counts as used.
        giveBack(nullptr);
        throw;
    }
    return {recogniser.release(), giveBack};
}

}  // namespace outside::speech
