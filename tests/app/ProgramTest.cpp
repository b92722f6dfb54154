#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cstdio>
#include <filesystem>
#include <fstream>

// These tests start the program as users do, but without a window and with a temporary home folder.

namespace {

/// A temporary folder, in which the client runs. At first, it only has the files that lie beside this one,
/// such as "windows.robot". These are scripts for the client's robot, which operates it like a user.
class Program : public testing::Test {
protected:
    Program() { std::filesystem::copy(TEST_DATA, folder); }
    ~Program() override { std::filesystem::remove_all(folder); }

    /// Runs a shell script in which `$client` starts the client without a window. Returns the exit code, and
    /// everything that the script has printed.
    std::pair<int, std::string> Run(const std::string& line) const {
        const std::string script = "cd '" + folder.string() +
                                   "'; export HOME=$PWD; unset XDG_DATA_HOME XDG_CACHE_HOME; exec 2>&1\n"
                                   "PATH='" BUILD_FOLDER
                                   "/bin':$PATH\n"
                                   "export client='ostrel --headless'\n" +
                                   line;
        FILE* terminal = popen(script.c_str(), "r");
        std::string shown;
        for (int c; (c = std::fgetc(terminal)) != EOF;) shown += static_cast<char>(c);
        return {WEXITSTATUS(pclose(terminal)), shown};
    }

    /// Exit codes of the client.
    static constexpr int Success = 0, Failure = 1;
    /// A PNG file in the size of the screen is smaller than this if it has only one colour. In bytes.
    static constexpr size_t SizeOfEmptyPicture = 10'000;
    const std::filesystem::path folder =
        std::filesystem::path(testing::TempDir()) / ("ostrel-program-" + std::to_string(getpid()));
};

TEST_F(Program, FailedStartPrintsOneLineWithItsReason) {
    std::ofstream(folder / "letter") << "Dear Ann";
    std::ofstream(folder / "endless") << "wait Nobody";
    const std::pair<const char*, const char*> starts[] = {
        {"--width -5", "The setting width can't be \"-5\""},
        {"--log --seconds=1", "--log needs a value"},
        {"--profile toaster", "\"toaster\" is no build profile: phone, desktop or headset"},
        {"--scene Nowhere", "The scene Nowhere can't be opened: No catalog has \"Nowhere\""},
        {"--picture none/a.png", "--picture none/a.png: No such file or directory"},
        {"--data letter", "Can't write to the data folder: Not a directory. Choose another one with --data"},
        {"--robot letter", "robot: line 1: Dear Ann: there is no such step"},
        {"--scene Gallery --seconds 0.2 --robot endless",
         "robot: line 1: wait Nobody wasn't finished before the client ended"}};
    for (const auto& [settings, reason] : starts) {
        EXPECT_THAT(Run(std::string("$client ") + settings),
                    testing::Pair(Failure, std::string(reason) + "\n"));
    }
}

TEST_F(Program, FullDiskIsReportedOnlyIfClearingTheCacheIsNotEnough) {
    // Runs a shell script in which the folder "data" is a disk of 300 KB.
    const auto runWithSmallDisk = [&](const std::string& script) {
        // `unshare` makes the user root, whose home folder isn't writable, so there can be no shader cache.
        return Run(
            "mkdir -p data; MESA_SHADER_CACHE_DISABLE=1 unshare -rm sh -c '"
            "mount -t tmpfs -o size=300k none data" +
            script + "'");
    };
    const bool canMount = runWithSmallDisk("").first == 0;
    if (!canMount) GTEST_SKIP() << "the system doesn't permit to mount a disk";

    // The client usually begins with the window "Agree". Before that, "ServiceRetaining" reports a full disk.
    // After "alone", the robot doesn't press any buttons by itself.
    std::ofstream(folder / "expect-no-report") << "alone\nwait Agree";
    std::ofstream(folder / "expect-report") << "alone\nwait ServiceRetaining\npress Cancel\nwait Agree";

    // First, a film in the cache fills the disk, then a file of the user.
    const auto seen = runWithSmallDisk(R"(
        mkdir data/cache; cat /dev/zero >data/cache/film 2>/dev/null
        $client --data data --robot expect-no-report || exit 1
        [ -e data/cache/film ] && echo "the film is still there"
        cat /dev/zero >data/letters 2>/dev/null
        $client --data data --robot expect-report)");
    EXPECT_THAT(seen, testing::Pair(Success, ""));
}

TEST_F(Program, ClientEndsAfterItsRobotScriptAndSavesAPicture) {
    std::ofstream(folder / "script") << "wait Gallery/Page\npress Primary";
    EXPECT_THAT(Run("$client --scene Gallery --robot script --picture a.png"), testing::Pair(Success, ""));
    EXPECT_GT(std::filesystem::file_size(folder / "a.png"), SizeOfEmptyPicture);
}

TEST_F(Program, EachKindOfWindowOpensAndClosesOnScreenAndInHeadset) {
    // Run both clients at the same time.
    EXPECT_THAT(Run(R"(client="$client --scene Windows --robot windows.robot"
        $client --data screen & screen=$!
        $client --data headset --profile headset && wait $screen)"),
                testing::Pair(Success, testing::Not(testing::HasSubstr("ERROR"))));
}

TEST_F(Program, EachCommandOfTheFilmPlayersWorksWithoutError) {
    EXPECT_THAT(Run("$client --scene Screens --robot screens.robot"), testing::Pair(Success, ""));
}

TEST_F(Program, EachImageEffectTurnsOnAndOffWithoutError) {
    // Without "--log always", the log would end after the client's start.
    EXPECT_THAT(Run("$client --scene Effects --width 160 --height 90 --log always --robot effects.robot"),
                testing::Pair(Success, testing::Not(testing::ContainsRegex("ERROR|EXCEPTION"))));
}

TEST_F(Program, ToolsWriteTheirPicturesWithoutError) {
    // The client logs some harmless steps as errors, such as "ERROR [12:00:00]: [Vask] Call_Init". The text
    // of other errors doesn't begin with "[".
    EXPECT_THAT(Run("$client --scene Tools --width 160 --height 90 --data tools --robot tools.robot"),
                testing::Pair(Success, testing::Not(testing::ContainsRegex("\\]: [^[]"))));
    for (const char* file : {"source.png", "testpng.png", "testpng2.png", "畸变帧/0.png", "畸变帧/3.png"})
        EXPECT_TRUE(std::filesystem::exists(folder / "tools/persistent/Tools" / file)) << file;
}

TEST_F(Program, SecondClientIsAnotherUserAndTheFirstSavesItsPictureAtCtrlC) {
    // The second client starts as soon as the first one uses its data. The signal INT is that of Ctrl+C.
    const auto seen = Run(R"(
        $client --scene Gallery --picture a.png & first=$!
        until [ -e .local/share/ostrel/private/in-use ]; do sleep 0.05; done
        $client --scene Gallery --seconds 0.1
        kill -INT $first; wait $first)");
    const std::string notice =
        "Another client is already running; this one uses the data of the user guest2\n";
    EXPECT_THAT(seen, testing::Pair(Success, notice));
    EXPECT_GT(std::filesystem::file_size(folder / "a.png"), SizeOfEmptyPicture);
}

}  // namespace
