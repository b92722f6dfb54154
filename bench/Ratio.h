#pragma once

#include <functional>
#include <string>

// A figure is measured beside a plain baseline in the same run, so that it means the same on every machine:
//
//     static const bench::Benchmark sums("sums", [] {
//         const std::vector<int> numbers = Numbers();
//         bench::Compare(
//             "sums", 1.5, [&] { bench::Keep(OurSum(numbers)); }, [&] { bench::Keep(PlainSum(numbers)); });
//     });
//
// The program runs all benchmarks, or those named on its command line, and fails when a goal is missed.

namespace bench {

/// Adds `run` to the program, under the name that its command line takes.
struct Benchmark {
    Benchmark(std::string name, std::function<void()> run);
};

/// Runs both in turns, takes the best time of each and reports how many times the baseline's ours is. Only
/// work on the calling thread counts. Each should take a millisecond or more.
void Compare(const std::string& name, double goal, const std::function<void()>& ours,
             const std::function<void()>& baseline);

/// How long the calling thread itself works on it, so that other programs on the machine count little.
double SecondsFor(const std::function<void()>& run);

/// How often the calling thread takes memory during it.
int AllocationsIn(const std::function<void()>& run);

/// Prints "ratio NAME VALUE goal GOAL"; the goal is the highest good value.
void Report(const std::string& name, double value, double goal);

/// Makes the compiler compute `value` although nobody reads it.
template <typename T>
void Keep(const T& value) {
    asm volatile("" : : "r"(&value) : "memory");
}

}  // namespace bench
