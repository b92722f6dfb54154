#include <nlohmann/json.hpp>
#include <random>

#include "bench/Benchmark.h"
#include "engine/base/JsonData.h"
#include "engine/base/Text.h"

namespace {

/// Returns a JSON list of about `size` bytes. Its records are like those that servers send: ids, names,
/// places, flags and small lists.
std::string ManyRecords(size_t size) {
    std::mt19937_64 random(1);
    std::string text = "[";
    while (text.size() < size) {
        if (text.size() > 1) text += ',';
        text += engine::Format(
            R"({{"id":{0},"name":"欧斯楚 {1}","active":true,"position":[{2},{3},0.5],"owner":null,)"
            R"("description":"A longer text that says \"what\" the thing is","counts":{{"seats":{1},"guests":3}}}})",
            random(), random() % 1000, static_cast<double>(random() % 100000) / 7, 12.25);
    }
    return text + "]";
}

/// Compares reading and writing JSON with a common JSON library.
const bench::Benchmark json("json", [] {
    const std::string text = ManyRecords(5'000'000);
    bench::Compare(
        "json-read-write", 1.0, [&] { bench::DoNotOptimise(engine::JsonData::Parse(text).Write()); },
        [&] { bench::DoNotOptimise(nlohmann::ordered_json::parse(text).dump()); });
});

}  // namespace
