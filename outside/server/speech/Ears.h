#pragma once

#include <mutex>

#include "outside/server/speech/Ear.h"

namespace outside::speech {

/// One ear for each voice that is heard at the same time. They are made when they are needed, and used again.
class Ears : public std::enable_shared_from_this<Ears> {
public:
    /// Takes a while when all others are in use. Throws std::runtime_error when there are too many. It comes
    /// back by itself, from any thread.
    std::shared_ptr<Ear> Take();

private:
    std::mutex m_mutex;
    std::vector<std::unique_ptr<Ear>> m_idle;
    int m_used = 0;
};

}  // namespace outside::speech
