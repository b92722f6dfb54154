#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <vector>

#include "engine/base/Log.h"
#include "engine/base/Settings.h"

namespace engine::test {

/// Gives each test its own settings and a new temporary folder, `root`. The data folder is `root` + "/data".
/// Collects warnings and errors in `log`.
class OwnFolders : public testing::Test {
protected:
    OwnFolders() {
        std::string pattern = testing::TempDir() + "ostrel-XXXXXX";
        root = mkdtemp(pattern.data());
        Settings::Get().data = root + "/data";
        m_sink = Logger::Shared().SetSink([this](Severity severity, std::string_view line) {
            if (severity != Severity::Log) log.emplace_back(line);
        });
    }
    ~OwnFolders() override {
        Logger::Shared().SetSink(m_sink);
        Settings::Get() = m_settings;
        std::filesystem::remove_all(root);
    }

    std::string root;
    std::vector<std::string> log;

private:
    const Settings m_settings = Settings::Get();
    Logger::Sink m_sink;
};

}  // namespace engine::test
