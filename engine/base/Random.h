#pragma once

#include <span>
#include <utility>

namespace engine {

/// Chance for what is seen, never for secrets: see Crypto.h for those. Each thread has its own.
class Random {
public:
    /// From `low` up to and without `high`; `low` when nothing lies between.
    static int Range(int low, int high);
    /// Both bounds may come.
    static float Range(float low, float high);

    /// An element of a list that isn't empty.
    static auto& OneOf(auto& list) {
        return list[static_cast<size_t>(Range(0, static_cast<int>(list.size())))];
    }

    static void Shuffle(auto&& range) {
        const std::span list(range);
        for (size_t i = 0; i + 1 < list.size(); ++i)
            std::swap(list[i], list[i + static_cast<size_t>(Range(0, static_cast<int>(list.size() - i)))]);
    }
};

}  // namespace engine
