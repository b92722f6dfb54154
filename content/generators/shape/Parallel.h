#pragma once

#include <algorithm>
#include <atomic>
#include <functional>
#include <thread>
#include <vector>

namespace content {

/// Calls `step` with each number from 0 to count - 1, on as many threads as there are processors, and waits
/// for all calls. Calls must not write to the same data, so that the result doesn't depend on their order.
inline void ParallelFor(int count, const std::function<void(int)>& step) {
    std::atomic<int> next{0};
    const int threads =
        std::clamp(static_cast<int>(std::thread::hardware_concurrency()), 1, std::max(count, 1));
    std::vector<std::jthread> workers;
    for (int i = 0; i < threads; ++i) {
        workers.emplace_back([&] {
            for (int index = next++; index < count; index = next++) step(index);
        });
    }
}

/// Calls `step` as ParallelFor() does, for many short steps: each thread takes `batch` numbers at a time.
template <typename Step>
void ParallelForBatches(int count, int batch, const Step& step) {
    const int batches = (count + batch - 1) / batch;
    ParallelFor(batches, [&](int number) {
        const int end = std::min(count, (number + 1) * batch);
        for (int i = number * batch; i < end; ++i) step(i);
    });
}

}  // namespace content
