#include "bench/Benchmark.h"

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <limits>
#include <utility>
#include <vector>

namespace bench {

namespace {

/// Returns all benchmarks of this program, by name.
std::vector<std::pair<std::string, std::function<void()>>>& All() {
    static std::vector<std::pair<std::string, std::function<void()>>> all;
    return all;
}

bool missedGoal = false;

/// Returns the CPU time that the calling thread has used so far, in seconds.
double CpuSeconds() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

}  // namespace

double SecondsFor(const std::function<void()>& run) {
    const double begin = CpuSeconds();
    run();
    return CpuSeconds() - begin;
}

Benchmark::Benchmark(std::string name, std::function<void()> run) {
    All().emplace_back(std::move(name), std::move(run));
}

/// Runs both functions alternately, and reports the best time of `ours` divided by the best time of
/// `baseline`.
void Compare(const std::string& name, double goal, const std::function<void()>& ours,
             const std::function<void()>& baseline) {
    constexpr int MinRounds = 10;
    constexpr double MinSeconds = 1, MaxSeconds = 5;
    double best = std::numeric_limits<double>::max(), bestBaseline = best, spent = 0;
    int rounds = 0;
    const auto needsAnotherRound = [&] {
        if (rounds < MinRounds || spent < MinSeconds) return true;
        // While the goal is missed, keep measuring for a while: other programs may have slowed the runs down.
        return best > goal * bestBaseline && spent < MaxSeconds;
    };
    for (; needsAnotherRound(); ++rounds) {
        const double seconds = SecondsFor(ours), baselineSeconds = SecondsFor(baseline);
        best = std::min(best, seconds);
        bestBaseline = std::min(bestBaseline, baselineSeconds);
        spent += seconds + baselineSeconds;
    }
    Report(name, best / bestBaseline, goal);
}

/// Prints the result of a benchmark. A value above the goal makes the program fail.
void Report(const std::string& name, double value, double goal) {
    std::printf("ratio %s %.2f goal %g\n", name.c_str(), value, goal);
    std::fflush(stdout);
    // Written this way, so that the goal also counts as missed if `value` isn't a number.
    missedGoal |= !(value <= goal);
}

}  // namespace bench

int main(int count, char** arguments) {
    // Run the benchmarks whose names are arguments of this program, or all of them if there are no arguments.
    const std::vector<std::string> chosen(arguments + 1, arguments + count);
    size_t runCount = 0;
    for (const auto& [name, run] : bench::All()) {
        const bool isChosen = chosen.empty() || std::find(chosen.begin(), chosen.end(), name) != chosen.end();
        if (!isChosen) continue;
        run();
        ++runCount;
    }
    if (runCount < std::max<size_t>(chosen.size(), 1)) {
        std::fprintf(stderr, "Some benchmark doesn't exist. There are:");
        for (const auto& entry : bench::All()) std::fprintf(stderr, " %s", entry.first.c_str());
        std::fprintf(stderr, "\n");
        return 2;
    }
    return bench::missedGoal ? 1 : 0;
}
