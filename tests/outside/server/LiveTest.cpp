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

        // The server sends three seconds at once, and the rest at the speed of playback.
        constexpr double BytesPerSecond = 70'000;
        EXPECT_GT(response.body.size(), BytesPerSecond * 3);
        EXPECT_LT(response.body.size(), BytesPerSecond * (3.5 + response.seconds));

        // Each packet is followed by the next one, and the last by the first.
        for (size_t i = Packet; i < response.body.size(); ++i) {
            const bool beginsPacket = i % Packet == 0;
            const int before = response.body[i - 1];
            const int expected = beginsPacket ? (before + 1) % static_cast<int>(Count) : before;
            ASSERT_EQ(response.body[i], expected) << "at byte " << i;
        }
    }
    std::filesystem::remove_all(content.parent_path());
}

}  // namespace outside
