#include <unistd.h>

#include <cstdlib>

#include "bench/Ratio.h"
#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"

// How long somebody who is signed in waits for the square: the whole client, against a server of its own.

namespace {

using engine::JsonData;

void Run(const std::string& command) {
    if (std::system(command.c_str()) != 0) throw std::runtime_error("This failed: " + command);
}

/// Seconds from the boot scene to the open square.
double Arrive(const std::string& folder) {
    const std::string programs = BUILD_FOLDER "/bin/", trace = folder + "/trace";
    Run(programs + "ostrel --headless --seconds 12 --deployment " + folder + "/server.json --data " + folder +
        "/data --trace " + trace);
    for (const std::string& line : engine::Split(engine::files::Read(trace), "\n")) {
        if (line.empty()) continue;
        const JsonData post = JsonData::Parse(line);
        if (post.At("topic").AsText() == "OnLoadingPanelEnd") return post.At("t").AsDouble();
    }
    throw std::runtime_error("The client never arrived");
}

const bench::Benchmark arrival("arrival", [] {
    char pattern[] = "/tmp/ostrel-bench-XXXXXX";
    const std::string folder = mkdtemp(pattern), content = BUILD_FOLDER "/content";
    Run(BUILD_FOLDER "/bin/ostrel-server --daemon --state " + folder + " --content " + content +
        " --client " + content + "/config >/dev/null");
    // The first time a visitor signs in.
    Arrive(folder);
    // The welcome and the loading screen's end take their time on purpose. Bars slide only where they are
    // seen.
    constexpr double Pauses = 2 + 1, Slides = 1;
    bench::Report("signed-in-to-the-square", (Arrive(folder) + Slides) / Pauses, 2);
    engine::files::Remove(folder);
});

}  // namespace
