#include "engine/base/Random.h"

#include <random>

namespace engine {

namespace {
thread_local std::mt19937 t_generator{std::random_device()()};
}

int Random::Range(int low, int high) {
    if (high <= low) return low;
    return std::uniform_int_distribution<int>(low, high - 1)(t_generator);
}

float Random::Range(float low, float high) {
    // Choose one of many evenly spaced numbers, `low` and `high` included. A float can count exactly up to
    // this number of steps.
    constexpr auto Steps = 1u << 24;
    const uint32_t step = std::uniform_int_distribution<uint32_t>(0, Steps)(t_generator);
    return low + (high - low) * (static_cast<float>(step) / static_cast<float>(Steps));
}

}  // namespace engine
