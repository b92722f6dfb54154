#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/world/protocol/Function.h"
#include "engine/base/Log.h"
#include "tests/client/world/FakeLibrary.h"

using Lines = std::vector<std::string>;

/// A test with the native libraries played by a fake: at its end no buffer and no host handle may be alive.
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

    /// A handler that notes "name status" and what `describe` says of the record.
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
