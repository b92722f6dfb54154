#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/world/protocol/Function.h"
#include "client/world/protocol/WorldEvent.h"
#include "engine/base/Log.h"
#include "tests/client/world/FakeLibrary.h"

using Lines = std::vector<std::string>;

/// Fixture with a fake of the native libraries. At the end, the client must have released all buffers, and
/// all handles that stand for its callbacks.
class WorldTest : public testing::Test {
protected:
    /// Statuses of the server's responses. Any number except `Success` is a failure.
    enum Status : int32_t { Success = 0, Failure = 3 };
    /// Two bytes that can't be parsed as a message.
    static constexpr const char* DamagedMessage = "\x0a\x7f";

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

    /// Returns a handler for the response to a request. It adds a line to `heard`, such as "call succeeded",
    /// "call failed" for the status `Failure`, or "call failed with 1074".
    auto NoteResponse(std::string name) {
        return [=, this](int32_t status) {
            heard.push_back(name + (status == Success   ? " succeeded"
                                    : status == Failure ? " failed"
                                                        : " failed with " + engine::ToText(status)));
        };
    }
    /// The same for a response with a record, which `describe` turns into text: "call succeeded: room 'A'".
    template <typename Record>
    auto NoteResponse(std::string name, std::string (*describe)(const Record&)) {
        return [=, this](int32_t status, const std::shared_ptr<Record>& record) {
            NoteResponse(name)(status);
            heard.back() += ": " + (record ? describe(*record) : "no data");
        };
    }
    /// Sends a world event. Returns the data that the listeners of `events` get, or std::nullopt if they
    /// don't get the event.
    std::optional<engine::Payload> SendAndReceive(
        Telvo::Zuzi::QEL::World::Protocol::Defines::WorldEventList& events,
        Telvo::Zuzi::QEL::World::Protocol::Defines::WorldEventType sentType,
        const FakeLibrary::Bytes& bytes = {}) {
        constexpr int32_t ErrorCode = 30001, Detail = 20057;
        std::optional<engine::Payload> received;
        const auto listener =
            events.Subscribe([&](auto type, auto errorCode, int32_t detail, const engine::Payload& data) {
                EXPECT_FALSE(received) << "the event came twice";
                EXPECT_EQ(type, sentType);
                EXPECT_EQ(static_cast<int32_t>(errorCode), ErrorCode);
                EXPECT_EQ(detail, Detail);
                received = data;
            });
        library.SendWorldEvent(sentType, bytes, ErrorCode, Detail);
        return received;
    }
    Lines TakeHeard() { return std::exchange(heard, {}); }
    Lines TakeErrors() { return std::exchange(errors, {}); }

    FakeLibrary library;
    /// Lines that the handlers above and those in the test add.
    Lines heard;
    /// The lines of the log: warnings and errors, and all others.
    Lines errors, trace;

private:
    engine::Logger::Sink m_sink;
};
