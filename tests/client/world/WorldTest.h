#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/world/protocol/Function.h"
#include "engine/base/Log.h"
#include "tests/client/world/FakeLibrary.h"

using Lines = std::vector<std::string>;

/// Fixture with a fake of the native libraries. At the end, the client must have released all buffers, and
/// all handles that stand for its callbacks.
class WorldTest : public testing::Test {
protected:
    WorldTest() {
        m_sink = engine::Logger::Shared().SetSink([this](engine::Severity severity, std::string_view line) {
            (severity == engine::Severity::Log ? trace : errors).emplace_back(line);
        });
    }
    ~WorldTest() override { engine::Logger::Shared().SetSink(m_sink); }

    void TearDown() override {
        EXPECT_EQ(library.LiveBuffers(), 0u);
        EXPECT_EQ(Telvo::Zuzi::QEL::Frame::Common::HostHandles::Count(), 0u);
    }

    /// Returns a handler that adds "NAME STATUS" to `heard`, followed by what `describe` returns for the
    /// record.
    template <typename Record>
    auto Note(std::string name, std::string (*describe)(const Record&)) {
        return [=, this](int32_t status, const std::shared_ptr<Record>& record) {
            heard.push_back(name + " " + engine::ToText(status) + " " +
                            (record ? describe(*record) : "none"));
        };
    }
    auto Note(std::string name) {
        return [=, this](int32_t status) { heard.push_back(name + " " + engine::ToText(status)); };
    }
    Lines TakeHeard() { return std::exchange(heard, {}); }
    Lines TakeErrors() { return std::exchange(errors, {}); }

    FakeLibrary library;
    Lines heard, errors, trace;

private:
    engine::Logger::Sink m_sink;
};
