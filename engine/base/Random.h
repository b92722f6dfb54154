#pragma once

#include <span>
#include <utility>

namespace engine {

/// Random numbers for effects and behaviour. Don't use them for secrets; see Crypto.h for those. Each thread
/// has its own generator.
class Random {
public:
    /// Returns a number from `low` to `high - 1`. Returns `low` if `high` isn't larger than `low`.
    static int Range(int low, int high);
    /// Returns a number from `low` to `high`, both included.
    static float Range(float low, float high);

    /// Returns a random element of `list`, which mustn't be empty.
    static auto& OneOf(auto& list) {
        return list[static_cast<size_t>(Range(0, static_cast<int>(list.size())))];
    }

    static void Shuffle(auto&& range) {
        const std::span list(range);
        for (size_t i = 0; i + 1 < list.size(); ++i) {
            // Choose the element for position i from those that have no final position yet.
            const int remaining = static_cast<int>(list.size() - i);
            const size_t chosen = i + static_cast<size_t>(Range(0, remaining));
            std::swap(list[i], list[chosen]);
        }
    }
};

}  // namespace engine
