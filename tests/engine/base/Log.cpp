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

/// Fixture that resets the logger to its default settings, and collects the lines that aren't filtered out.
class LogTest : public testing::Test {
protected:
    LogTest() {
        m_before = m_logger.SetSink([this](Severity severity, std::string_view line) {
            m_lines.push_back(Format("{0} {1}", severity, line));
        });
    }
    ~LogTest() override {
        m_logger.SetSink(m_before);
        m_logger.SetFilter(Severity::Log);
        m_logger.SetEnabled(true);
        Settings::Get() = {};
    }

    Logger& m_logger = Logger::Shared();
    std::vector<std::string> m_lines;
    Logger::Sink m_before;
};

TEST_F(LogTest, TheFilterLetsItsSeverityAndMoreUrgentOnesPass) {
    const struct {
        Severity filter;
        const char* passing;
    } cases[] = {{Severity::Error, "04"},
                 {Severity::Assert, "014"},
                 {Severity::Warning, "0124"},
                 {Severity::Log, "01234"},
                 {Severity::Exception, "4"}};
    for (const auto& c : cases) {
        m_logger.SetFilter(c.filter);
        m_lines.clear();
        for (int severity = 0; severity <= 4; ++severity) m_logger.Write(Severity(severity), "");
        EXPECT_EQ(ReplaceAll(Join(m_lines, ""), " ", ""), c.passing);
    }
}

TEST_F(LogTest, LinesHaveTheirForms) {
    m_logger.Write(Severity::Warning, "tag", "{0}");
    LogInfo("{0} as it is");
    LogError("{0} of {1}", 1, 2.5);
    LogException("Lamp", std::runtime_error("broken"));
    EXPECT_FALSE(CatchAndLog("Lamp", [] { throw 5; }));
    EXPECT_THAT(m_lines, ElementsAre("2 tag: {0}", "3 {0} as it is", "0 1 of 2.5", "4 Lamp: broken",
                                     "0 Lamp: unknown error"));
}

TEST_F(LogTest, OffMeansOffUnlessTheSettingSaysAlways) {
    m_logger.SetEnabled(false);
    LogException("a", std::runtime_error("b"));
    EXPECT_THAT(m_lines, ElementsAre());
    Settings::Get().Set("log", "always");
    LogInfo("c");
    EXPECT_THAT(m_lines, ElementsAre("3 c"));
}

TEST_F(LogTest, SinksGetOneLineAtATimeAndMayLogOrFail) {
    int lines = 0;
    m_logger.SetSink([&](Severity, std::string_view line) {
        ++lines;
        if (line == "outer") LogInfo("inner");
        throw std::runtime_error("full disk");
    });
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([] {
            for (int k = 0; k < 500; ++k) LogInfo("outer");
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(lines, 4000);
}

TEST_F(LogTest, StandardErrorGetsOneLineAnEntry) {
    m_logger.SetSink(nullptr);
    testing::internal::CaptureStderr();
    LogWarning("two\nlines");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "WARNING two\\nlines\n");
}

TEST(Settings, TheCommandLineTakesItsThreeForms) {
    Settings settings;
    settings.ReadCommandLine({"--headless", "--seconds", "1.5", "--scene=a=b", "fps=30", "--user=--odd"});
    EXPECT_TRUE(settings.headless);
    EXPECT_EQ(settings.seconds, 1.5);
    EXPECT_EQ(settings.scene, "a=b");
    EXPECT_EQ(settings.fps, 30);
    EXPECT_EQ(settings.user, "--odd");
    settings.ReadCommandLine({"--headless", "false", "--help"});
    EXPECT_FALSE(settings.headless);
    EXPECT_TRUE(settings.help);
    EXPECT_THAT(Settings::Help(), HasSubstr("--fps"));

    const std::vector<std::string> mistakes[] = {{"--nothing", "1"}, {"--nothing"},  {"fps"},
                                                 {"--fps"},          {"--user"},     {"--fps", "many"},
                                                 {"headless=2"},     {"--seconds="}, {"--user", "--headless"},
                                                 {"--fps", "0"},     {"--width=-5"}, {"--seconds", "-3"},
                                                 {"--seconds=nan"}};
    for (const auto& arguments : mistakes) {
        EXPECT_THROW(settings.ReadCommandLine(arguments), InvalidArgumentError) << Join(arguments, " ");
    }
    EXPECT_EQ(settings.fps, 30);
    EXPECT_EQ(settings.user, "--odd");
}

TEST(Settings, AFileHasOneSettingALine) {
    const std::string path = testing::TempDir() + "engine-settings";
    std::ofstream(path) << "width = 640\r\n\nscene=Welcome\n";
    Settings settings;
    settings.ReadFile(path);
    EXPECT_EQ(settings.width, 640);
    EXPECT_EQ(settings.scene, "Welcome");
    std::remove(path.c_str());
    EXPECT_THROW(settings.ReadFile(path), FileError);
}

}  // namespace
}  // namespace engine
