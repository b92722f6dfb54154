#include "engine/render/animation/AnimationClip.h"

#include <algorithm>

namespace engine {

void AnimationClip::Find(float time, std::vector<Key>& keys) const {
    keys.resize(timelines.size());
    for (size_t i = 0; i < timelines.size(); ++i) {
        const std::vector<float>& times = timelines[i];
        const auto next = std::upper_bound(times.begin(), times.end(), time);
        if (next == times.begin()) {
            keys[i] = {0, 0};
        } else if (next == times.end()) {
            keys[i] = {static_cast<uint32_t>(times.size() - 1), 0};
        } else {
            const float before = next[-1];
            keys[i] = {static_cast<uint32_t>(next - times.begin() - 1), (time - before) / (*next - before)};
        }
    }
}

}  // namespace engine
