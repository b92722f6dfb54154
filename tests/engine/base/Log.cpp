#include "engine/base/Log.h"

#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "engine/base/Errors.h"
#include "engine/base/Settings.h"

namespace engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

/// Collects the lines that the logger writes, each with its severity. Before each test, the logger is enabled
/// and its filter lets everything pass.
class LogTest : public testing::Test {
protected:
    LogTest() {
        m_before = m_logger.SetSink(
            [this](Severity severity, std::string_view line) { m_lines.emplace_back(severity, line); });
    }
    ~LogTest() override {
        m_logger.SetSink(m_before);
        m_logger.SetFilter(Severity::Log);
        m_logger.SetEnabled(true);
        Settings::Get() = {};
    }

    Logger& m_logger = Logger::Shared();
    std::vector<std::pair<Severity, std::string>> m_lines;
    Logger::Sink m_before;
};

TEST_F(LogTest, FilterDropsLessUrgentLinesButNoExceptions) {
    using enum Severity;
    const struct {
        Severity filter;
        std::vector<Severity> passing;
    } cases[] = {
        // from the most urgent severity to the least
        {Error, {Error, Exception}},
        {Assert, {Error, Assert, Exception}},
        {Warning, {Error, Assert, Warning, Exception}},
        {Log, {Error, Assert, Warning, Log, Exception}},
        // The last filter drops everything else.
        {Exception, {Exception}},
    };
    for (const auto& c : cases) {
        m_logger.SetFilter(c.filter);
        m_lines.clear();

        for (const Severity severity : {Error, Assert, Warning, Log, Exception}) m_logger.Write(severity, "");

        std::vector<Severity> passed;
        for (const auto& [severity, line] : m_lines) passed.push_back(severity);
        EXPECT_EQ(passed, c.passing) << "with the filter " << static_cast<int>(c.filter);
    }
}

TEST_F(LogTest, EachFunctionWritesItsSeverityAndText) {
    m_logger.Write(Severity::Warning, "tag", "{0}");
    LogInfo("{0} as it is");  // without arguments, braces stay
    LogError("{0} of {1}", 1, 2.5);
    LogException("Lamp", std::runtime_error("broken"));

    EXPECT_THAT(m_lines,
                ElementsAre(Pair(Severity::Warning, "tag: {0}"), Pair(Severity::Log, "{0} as it is"),
                            Pair(Severity::Error, "1 of 2.5"), Pair(Severity::Exception, "Lamp: broken")));
}

TEST_F(LogTest, CatchAndLogReportsAThrownNumberAsUnknownError) {
    EXPECT_FALSE(CatchAndLog("Lamp", [] { throw 5; }));

    EXPECT_THAT(m_lines, ElementsAre(Pair(Severity::Error, "Lamp: unknown error")));
}

TEST_F(LogTest, DisabledLoggerWritesOnlyIfTheSettingLogIsAlways) {
    m_logger.SetEnabled(false);
    LogException("Lamp", std::runtime_error("broken"));
    EXPECT_THAT(m_lines, ElementsAre());

    Settings::Get().Set("log", "always");
    LogInfo("repaired");
    EXPECT_THAT(m_lines, ElementsAre(Pair(Severity::Log, "repaired")));
}

TEST_F(LogTest, ThreadsCallTheSinkOneAtATimeEvenIfItLogsAndThrows) {
    constexpr int Threads = 4, LinesOfEachThread = 500;
    int lines = 0;  // not atomic, so calls at the same time would lose some
    m_logger.SetSink([&](Severity, std::string_view line) {
        ++lines;
        if (line == "outer") LogInfo("inner");
        throw std::runtime_error("full disk");
    });

    std::vector<std::thread> threads;
    for (int i = 0; i < Threads; ++i) {
        threads.emplace_back([] {
            for (int k = 0; k < LinesOfEachThread; ++k) LogInfo("outer");
        });
    }
    for (std::thread& thread : threads) thread.join();

    // The sink logs an "inner" line for each "outer" one.
    EXPECT_EQ(lines, 2 * Threads * LinesOfEachThread);
}

TEST_F(LogTest, WithoutASinkEachEntryIsOneLineOnStandardError) {
    m_logger.SetSink(nullptr);

    testing::internal::CaptureStderr();
    LogWarning("two\nlines");

    EXPECT_EQ(testing::internal::GetCapturedStderr(), "WARNING two\\nlines\n");
}

TEST(Settings, CommandLineGivesValuesAfterABlankOrAnEqualsSign) {
    Settings settings;

    // "--headless" is a switch, which needs no value.
    settings.ReadCommandLine({"--headless", "--seconds", "1.5", "--scene=a=b", "fps=30", "--user=--odd"});

    EXPECT_TRUE(settings.headless);
    EXPECT_EQ(settings.seconds, 1.5);
    EXPECT_EQ(settings.scene, "a=b");
    EXPECT_EQ(settings.fps, 30);
    EXPECT_EQ(settings.user, "--odd");
}

TEST(Settings, SwitchOnTheCommandLineMayHaveAValue) {
    Settings settings;
    settings.headless = true;

    settings.ReadCommandLine({"--headless", "false", "--help"});

    EXPECT_FALSE(settings.headless);
    EXPECT_TRUE(settings.help);
}

TEST(Settings, HelpListsTheSettings) { EXPECT_THAT(Settings::Help(), HasSubstr("--fps")); }

TEST(Settings, MistakeOnTheCommandLineThrowsAndLeavesTheValues) {
    Settings settings;
    settings.ReadCommandLine({"fps=30", "--user=--odd"});

    const std::vector<std::string> mistakes[] = {
        // no such setting
        {"--nothing", "1"},
        {"--nothing"},
        // no value
        {"fps"},
        {"--fps"},
        {"--user"},
        {"--seconds="},
        {"--user", "--headless"},
        // a value of a wrong kind, or out of range
        {"--fps", "many"},
        {"headless=2"},
        {"--fps", "0"},
        {"--width=-5"},
        {"--seconds", "-3"},
        {"--seconds=nan"},
    };
    for (const auto& arguments : mistakes) {
        EXPECT_THROW(settings.ReadCommandLine(arguments), InvalidArgumentError) << Join(arguments, " ");
    }

    EXPECT_EQ(settings.fps, 30);
    EXPECT_EQ(settings.user, "--odd");
}

TEST(Settings, FileHasOneSettingInEachLine) {
    const std::string path = testing::TempDir() + "engine-settings";
    std::ofstream(path) << "width = 640\r\n\nscene=Welcome\n";
    Settings settings;

    settings.ReadFile(path);

    EXPECT_EQ(settings.width, 640);
    EXPECT_EQ(settings.scene, "Welcome");
    std::remove(path.c_str());
}

TEST(Settings, MissingFileThrows) {
    const std::string path = testing::TempDir() + "engine-settings-that-are-missing";

    EXPECT_THROW(Settings().ReadFile(path), FileError);
}

}  // namespace
}  // namespace engine
