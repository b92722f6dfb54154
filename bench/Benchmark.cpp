#include "bench/Benchmark.h"

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <limits>
#include <utility>
#include <vector>

namespace bench {

namespace {

std::vector<std::pair<std::string, std::function<void()>>>& All() {
    static std::vector<std::pair<std::string, std::function<void()>>> all;
    return all;
}

bool missedGoal = false;

double Seconds() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

}  // namespace

double SecondsFor(const std::function<void()>& run) {
    const double begin = Seconds();
    run();
    return Seconds() - begin;
}

Benchmark::Benchmark(std::string name, std::function<void()> run) {
    All().emplace_back(std::move(name), std::move(run));
}

void Compare(const std::string& name, double goal, const std::function<void()>& ours,
             const std::function<void()>& baseline) {
    constexpr int Rounds = 10;
    constexpr double Enough = 1, Patience = 5;
    double best = std::numeric_limits<double>::max(), baselines = best, spent = 0;
    // While the goal is missed, keep measuring for a while: other programs may have slowed the runs down.
    for (int round = 0; round < Rounds || spent < Enough || (best > goal * baselines && spent < Patience);
         ++round) {
        const double one = SecondsFor(ours), other = SecondsFor(baseline);
        best = std::min(best, one);
        baselines = std::min(baselines, other);
        spent += one + other;
    }
    Report(name, best / baselines, goal);
}

void Report(const std::string& name, double value, double goal) {
    std::printf("ratio %s %.2f goal %g\n", name.c_str(), value, goal);
    std::fflush(stdout);
    missedGoal |= !(value <= goal);
}

}  // namespace bench

int main(int count, char** arguments) {
    const std::vector<std::string> wanted(arguments + 1, arguments + count);
    size_t ran = 0;
    for (const auto& [name, run] : bench::All()) {
        if (!wanted.empty() && std::find(wanted.begin(), wanted.end(), name) == wanted.end()) continue;
        run();
        ++ran;
    }
    if (ran < std::max<size_t>(wanted.size(), 1)) {
        std::fprintf(stderr, "Some benchmark doesn't exist. There are:");
        for (const auto& entry : bench::All()) std::fprintf(stderr, " %s", entry.first.c_str());
        std::fprintf(stderr, "\n");
        return 2;
    }
    return bench::missedGoal ? 1 : 0;
}
