#include <unistd.h>

#include <cstdlib>
#include <vector>

#include "bench/Ratio.h"
#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"

// How long somebody who has been there waits on the way to the square, to the theatre and back: the whole client,
// without a window, against a server of its own.

namespace {

using engine::JsonData;

constexpr const char* ThereAndBack = "press TheatrePoster\npress TheatreBar/Buttons/Leave\nwait TheatrePoster\n";

void Run(const std::string& command) {
    if (std::system(command.c_str()) != 0) throw std::runtime_error("This failed: " + command);
}

struct Way {
    /// Seconds after the start: when the world let the user in, and when the place could be seen.
    double begins = 0, ends = 0;
};

std::vector<Way> Travel(const std::string& folder) {
    const std::string programs = BUILD_FOLDER "/bin/", trace = folder + "/trace";
    Run(programs + "ostrel --headless --deployment " + folder + "/server.json --data " + folder +
        "/data --robot " + folder + "/robot --trace " + trace);
    std::vector<Way> ways;
    for (const std::string& line : engine::Split(engine::files::Read(trace), "\n")) {
        if (line.empty()) continue;
        const JsonData post = JsonData::Parse(line);
        const double time = post.At("t").AsDouble();
        if (post.At("topic").AsText() == "InternalCoreEvent" &&
            post.At("event").AsText() == "EnterWorldSpaceSuccessed")
            ways.push_back({time});
        else if (post.At("topic").AsText() == "OnLoadingPanelEnd" && !ways.empty())
            ways.back().ends = time;
    }
    if (ways.size() != 3 || ways.back().ends == 0) throw std::runtime_error("The client never arrived");
    return ways;
}

const bench::Benchmark arrival("arrival", [] {
    char pattern[] = "/tmp/ostrel-bench-XXXXXX";
    const std::string folder = mkdtemp(pattern), content = BUILD_FOLDER "/content";
    engine::files::Write(folder + "/robot", ThereAndBack);
    Run(BUILD_FOLDER "/bin/ostrel-server --daemon --state " + folder + " --content " + content +
        " --client " + content + "/config >/dev/null");
    // The first time the theatre is fetched.
    Travel(folder);
    const std::vector<Way> ways = Travel(folder);
    bench::Report("start-to-the-square-seconds", ways[0].ends, 3);
    bench::Report("square-to-theatre-seconds", ways[1].ends - ways[1].begins, 1);
    bench::Report("theatre-to-square-seconds", ways[2].ends - ways[2].begins, 1);
    engine::files::Remove(folder);
});

}  // namespace
