#include <gtest/gtest.h>
#include <unistd.h>

#include <future>

#include "outside/server/File.h"
#include "outside/server/routes/Routes.h"
#include "tests/outside/server/Fetch.h"

namespace outside {

TEST(Live, StreamRepeatsTheFilmAtTheSpeedOfPlayback) {
    // The film consists of 50 packets. Fill each of them with its number.
    constexpr size_t Packet = 188, Count = 50;
    std::string film;
    for (size_t i = 0; i < Count; ++i) film.append(Packet, static_cast<char>(i));
    const auto content =
        std::filesystem::temp_directory_path() / ("ostrel-live-" + std::to_string(getpid())) / "content";
    std::filesystem::create_directories(content / "films");
    WriteFile(content / "films/Live.ts", film);
    LocalServer server({.contentFolder = content});
    AddRoutes(server);
    server.Start();

    // Two clients watch at the same time, one for 1.5 s and the other for 0.6 s.
    const auto watch = [&](long milliseconds) {
        return std::async(std::launch::async, [&server, milliseconds] {
            return Fetch(server.Url("/live/Live.ts"), {.milliseconds = milliseconds});
        });
    };
    auto first = watch(1500), second = watch(600);

    for (auto* watching : {&first, &second}) {
        const Response response = watching->get();
        // The stream never ends by itself.
        EXPECT_EQ(response.outcome, CURLE_OPERATION_TIMEDOUT);

        // Playback needs 70'000 bytes per second. Three seconds are sent at once, as a head start.
        constexpr double BytesPerSecond = 70'000;
        EXPECT_GT(response.body.size(), BytesPerSecond * 3);
        EXPECT_LT(response.body.size(), BytesPerSecond * (3.5 + response.seconds));

        // The stream begins with any packet. After the film's last packet comes its first one again.
        std::string expected;
        for (auto i = static_cast<size_t>(response.body[0]); expected.size() < response.body.size(); ++i)
            expected.append(Packet, static_cast<char>(i % Count));
        EXPECT_TRUE(response.body == expected.substr(0, response.body.size()));
    }
    std::filesystem::remove_all(content.parent_path());
}

}  // namespace outside
