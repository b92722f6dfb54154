#pragma once

#include <functional>
#include <string>

// Most benchmarks compare our code with a plain baseline in the same run, so that their results mean the same
// on every machine:
//
//     static const bench::Benchmark sums("sums", [] {
//         const std::vector<int> numbers = Numbers();
//         bench::Compare(
//             "sums", 1.5, [&] { bench::DoNotOptimise(OurSum(numbers)); }, [&] {
//             bench::DoNotOptimise(PlainSum(numbers)); });
//     });
//
// The program runs all benchmarks, or those named on its command line, and fails when a goal is missed.

namespace bench {

/// Adds a benchmark to the program. `name` selects it on the command line.
struct Benchmark {
    Benchmark(std::string name, std::function<void()> run);
};

/// Runs both functions alternately and reports the best time of `ours` divided by the best time of
/// `baseline`. A result above `goal` makes the program fail. Counts only CPU time of the calling thread. Each
/// function should take a millisecond or more.
void Compare(const std::string& name, double goal, const std::function<void()>& ours,
             const std::function<void()>& baseline);

/// Returns the CPU time that the calling thread spends in `run`, in seconds. Other programs on the machine
/// hardly affect it.
double SecondsFor(const std::function<void()>& run);

/// Returns how often the calling thread allocates memory in `run`.
int AllocationsIn(const std::function<void()>& run);

/// Prints "ratio NAME VALUE goal GOAL". A value above the goal makes the program fail.
void Report(const std::string& name, double value, double goal);

/// Keeps the compiler from removing the computation of `value`, though nothing uses it.
template <typename T>
void DoNotOptimise(const T& value) {
    asm volatile("" : : "r"(&value) : "memory");
}

}  // namespace bench
