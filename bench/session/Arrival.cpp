#include <unistd.h>

#include <cstdlib>
#include <vector>

#include "bench/Benchmark.h"
#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"

// Measures how long a returning user waits on the way to the town square, from there to the theatre, and
// back. Runs the whole client, without a window, and a local server.

namespace {

using engine::JsonData;

/// What the user does, in the language of the client's option --robot.
constexpr const char* ThereAndBack = "press TheatrePoster\npress TheatreBar/Buttons/Leave\nwait TheatrePoster\n";

/// Runs a command of the shell. Throws if it fails.
void Run(const std::string& command) {
    if (std::system(command.c_str()) != 0) throw std::runtime_error("The command failed: " + command);
}

struct Trip {
    /// Times in seconds after the client's start. `begins`: when the server let the user into the space.
    /// `ends`: when the loading screen was gone.
    double begins = 0, ends = 0;
};

/// Starts the client, and lets the user go to the square, to the theatre and back. Returns these three trips,
/// as the client's trace describes them.
std::vector<Trip> Travel(const std::string& folder) {
    const std::string programs = BUILD_FOLDER "/bin/", trace = folder + "/trace";
    Run(programs + "ostrel --headless --deployment " + folder + "/server.json --data " + folder +
        "/data --robot " + folder + "/robot --trace " + trace);
    std::vector<Trip> trips;
    for (const std::string& line : engine::Split(engine::files::Read(trace), "\n")) {
        if (line.empty()) continue;
        const JsonData post = JsonData::Parse(line);
        const double time = post.At("t").AsDouble();
        if (post.At("topic").AsText() == "InternalCoreEvent" &&
            post.At("event").AsText() == "EnterWorldSpaceSuccessed")
            trips.push_back({time});
        else if (post.At("topic").AsText() == "OnLoadingPanelEnd" && !trips.empty())
            trips.back().ends = time;
    }
    if (trips.size() != 3 || trips.back().ends == 0) throw std::runtime_error("The client never arrived");
    return trips;
}

/// Measures how long a returning user waits for each space.
const bench::Benchmark arrival("arrival", [] {
    char pattern[] = "/tmp/ostrel-bench-XXXXXX";
    const std::string folder = mkdtemp(pattern), content = BUILD_FOLDER "/content";
    engine::files::Write(folder + "/robot", ThereAndBack);
    Run(BUILD_FOLDER "/bin/ostrel-server --daemon --state " + folder + " --content " + content +
        " --client " + content + "/config >/dev/null");
    // The first run isn't measured, because it also downloads the theatre.
    Travel(folder);
    const std::vector<Trip> trips = Travel(folder);
    bench::Report("start-to-the-square-seconds", trips[0].ends, 3);
    bench::Report("square-to-theatre-seconds", trips[1].ends - trips[1].begins, 1);
    bench::Report("theatre-to-square-seconds", trips[2].ends - trips[2].begins, 1);
    engine::files::Remove(folder);
});

}  // namespace
