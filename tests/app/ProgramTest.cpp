#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cstdio>
#include <filesystem>
#include <fstream>

// These tests start the program as users do, but without a window and with a temporary home folder.

namespace {

/// A temporary folder, in which the client runs. It contains a text file, "file".
class Program : public testing::Test {
protected:
    Program() {
        std::filesystem::create_directories(folder);
        std::ofstream(folder / "file") << "no script";
    }
    ~Program() override { std::filesystem::remove_all(folder); }

    /// Runs a shell script in which `$client` starts the client without a window. Returns the exit code, and
    /// everything that the script has printed.
    std::pair<int, std::string> Run(const std::string& line) const {
        const std::string script = "cd '" + folder.string() +
                                   "'; export HOME=$PWD; unset XDG_DATA_HOME XDG_CACHE_HOME; exec 2>&1\n"
                                   "PATH='" BUILD_FOLDER "/bin':$PATH; client='ostrel --headless'\n" +
                                   line;
        FILE* terminal = popen(script.c_str(), "r");
        std::string shown;
        for (int c; (c = std::fgetc(terminal)) != EOF;) shown += static_cast<char>(c);
        return {WEXITSTATUS(pclose(terminal)), shown};
    }

    const std::filesystem::path folder =
        std::filesystem::path(testing::TempDir()) / ("ostrel-program-" + std::to_string(getpid()));
};

TEST_F(Program, ImpossibleStartFailsWithOneLineThatSaysWhy) {
    const std::pair<const char*, const char*> starts[] = {
        {"--width -5", "The setting width can't be \"-5\""},
        {"--log --seconds=1", "--log needs a value"},
        {"--profile toaster", "\"toaster\" is no build profile: phone, desktop or headset"},
        {"--scene Nowhere", "The scene Nowhere can't be opened: No catalog has \"Nowhere\""},
        {"--picture none/a.png", "--picture none/a.png: No such file or directory"},
        {"--data file", "Can't write to the data folder: Not a directory. Choose another one with --data"},
        {"--robot file", "robot: line 1: no script: there is no such step"},
        {"--scene Gallery --seconds 0.2 --robot wait",
         "robot: line 1: wait Godot wasn't finished before the client ended"}};
    // A robot script that waits for something that never appears.
    std::ofstream(folder / "wait") << "wait Godot";
    for (const auto& [settings, reason] : starts) {
        EXPECT_THAT(Run(std::string("$client ") + settings), testing::Pair(1, std::string(reason) + "\n"));
    }
}

TEST_F(Program, FullDiskIsReportedOnlyIfClearingCacheIsNotEnough) {
    // Mounts a disk of 300 KB as the folder "data", if the system permits that. The shader cache is off,
    // because `unshare` makes the user root, whose home folder isn't writable.
    const std::string disk =
        "mkdir data; MESA_SHADER_CACHE_DISABLE=1 unshare -rm sh -c 'mount -t tmpfs -o size=300k none data";
    if (Run(disk + "'").first != 0) GTEST_SKIP() << "no disk can be made here";

    // These robot scripts wait for the first window of the client, "Agree". In "asked", the client first
    // shows a question about the full disk.
    std::ofstream(folder / "asked") << "alone\nwait ServiceRetaining\npress Cancel\nwait Agree";
    std::ofstream(folder / "quiet") << "alone\nwait Agree";
    const std::string client = "'\"$client\"' --data data --robot ";

    // First, a film in the client's cache fills the disk. The client must delete it and start without a
    // question. The exit code 2 or 3 means that it hasn't. Then a file of the user fills the disk, so the
    // client must ask.
    const auto seen = Run("rmdir data; " + disk + R"(
        mkdir data/cache; cat /dev/zero >data/cache/film 2>/dev/null
        )" + client + R"(quiet || exit 2
        [ -e data/cache/film ] && exit 3
        cat /dev/zero >data/letters 2>/dev/null
        )" + client + "asked'");
    EXPECT_THAT(seen, testing::Pair(0, ""));
}

TEST_F(Program, EndsAfterItsScriptAndSavesPicture) {
    std::ofstream(folder / "script") << "wait Gallery/Page\npress Primary";
    EXPECT_THAT(Run("$client --scene Gallery --robot script --picture a.png"), testing::Pair(0, ""));
    EXPECT_GT(std::filesystem::file_size(folder / "a.png"), 10'000u);
}

TEST_F(Program, OpensAndClosesEachKindOfWindowOnScreenAndInHeadset) {
    std::filesystem::copy(TEST_DATA "/windows.robot", folder / "script");
    // Both clients run at the same time.
    EXPECT_THAT(Run(R"(client="$client --scene Windows --robot script"
        $client --data screen & screen=$!
        $client --data headset --profile headset && wait $screen)"),
                testing::Pair(0, testing::Not(testing::HasSubstr("ERROR"))));
}

TEST_F(Program, RunsEachCommandOfFilmPlayersWithoutError) {
    std::filesystem::copy(TEST_DATA "/screens.robot", folder / "script");
    EXPECT_THAT(Run("$client --scene Screens --robot script"), testing::Pair(0, ""));
}

TEST_F(Program, TurnsEachImageEffectOnAndOffWithoutError) {
    std::filesystem::copy(TEST_DATA "/effects.robot", folder / "script");
    EXPECT_THAT(Run("$client --scene Effects --width 160 --height 90 --log always --robot script"),
                testing::Pair(0, testing::Not(testing::ContainsRegex("ERROR|EXCEPTION"))));
}

TEST_F(Program, ToolsWriteTheirPicturesWithoutError) {
    std::filesystem::copy(TEST_DATA "/tools.robot", folder / "script");
    // The scene also checks whether the client runs on a phone in the cloud. The client logs each step of
    // this check as an error that begins with "[", such as "[Vask] Call_Init". The log may contain only such
    // lines.
    EXPECT_THAT(Run("$client --scene Tools --width 160 --height 90 --data tools --robot script"),
                testing::Pair(0, testing::Not(testing::ContainsRegex("\\]: [^[]"))));
    for (const char* file : {"source.png", "testpng.png", "testpng2.png", "畸变帧/0.png", "畸变帧/3.png"})
        EXPECT_TRUE(std::filesystem::exists(folder / "tools/persistent/Tools" / file)) << file;
}

TEST_F(Program, SecondClientIsOtherUserAndCtrlCEndsFirstWithPicture) {
    // Start a client, and a second one as soon as the first uses its data. Then end the first as Ctrl+C does.
    // It must still save its picture.
    const auto seen = Run(R"(
        $client --scene Gallery --picture a.png & first=$!
        until [ -e .local/share/ostrel/private/in-use ]; do sleep 0.05; done
        $client --scene Gallery --seconds 0.1
        kill -INT $first; wait $first)");
    EXPECT_THAT(
        seen,
        testing::Pair(0, "Another client is already running; this one uses the data of the user guest2\n"));
    EXPECT_GT(std::filesystem::file_size(folder / "a.png"), 10'000u);
}

}  // namespace
