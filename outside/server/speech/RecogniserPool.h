#pragma once

#include <mutex>

#include "outside/server/speech/Recogniser.h"

namespace outside::speech {

/// A pool of speech recognisers, one for each voice that is heard at the same time. They are created when
/// they are needed, and reused.
class RecogniserPool : public std::enable_shared_from_this<RecogniserPool> {
public:
    /// Returns a free recogniser. If there is none, creates one, which takes a while. The recogniser returns
    /// to the pool when its last reference is released, on any thread. Throws std::runtime_error if too many
    /// are in use.
    std::shared_ptr<Recogniser> Acquire();

private:
    std::mutex m_mutex;
    std::vector<std::unique_ptr<Recogniser>> m_idle;
    /// Number of recognisers that are in use.
    int m_used = 0;
};

}  // namespace outside::speech
