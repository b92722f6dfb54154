#include <gtest/gtest.h>
#include <unistd.h>

#include <future>

#include "outside/server/File.h"
#include "outside/server/routes/Routes.h"
#include "tests/outside/server/Fetch.h"

namespace outside {

TEST(Live, AllHearTheSameFilmRoundAndRound) {
    // The film consists of packets. Fill each of them with its number.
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

    const auto listen = [&](long milliseconds) {
        return std::async(std::launch::async, [&server, milliseconds] {
            return Fetch(server.Url("/live/Live.ts"), {.milliseconds = milliseconds});
        });
    };
    auto first = listen(1500), second = listen(600);
    for (auto* listener : {&first, &second}) {
        const Response response = listener->get();
        EXPECT_EQ(response.outcome, CURLE_OPERATION_TIMEDOUT) << "it never ends";
        // The server sends three seconds at once, and the rest at the speed of playback.
        constexpr double Rate = 70'000;
        EXPECT_GT(response.body.size(), Rate * 3);
        EXPECT_LT(response.body.size(), Rate * (3.5 + response.seconds));
        for (size_t i = Packet; i < response.body.size(); ++i) {
            const int next =
                i % Packet == 0 ? (response.body[i - 1] + 1) % static_cast<int>(Count) : response.body[i - 1];
            ASSERT_EQ(response.body[i], next) << "at " << i;
        }
    }
    std::filesystem::remove_all(content.parent_path());
}

}  // namespace outside
