#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "engine/scene/Application.h"

namespace engine::test {

using Lines = std::vector<std::string>;

/// Returns the lines that all Recorders have written, in order.
inline Lines& Record() {
    static Lines lines;
    return lines;
}
inline Lines TakeRecord() { return std::exchange(Record(), {}); }

/// Writes a line such as "lamp created" for each of its callbacks. Then calls the test's own function, if
/// there is one.
class Recorder : public Component {
public:
    /// The name that the next Recorder begins with, so that its first lines have it, too.
    static inline std::string nextName;
    std::string name = std::exchange(nextName, {});
    std::function<void(Recorder&)> onCreated, onStarted, onFrame, onDisabled, onDestroyed;

    void Note(const char* what) { Record().push_back(name + " " + what); }
    void OnCreated() override {
        Note("created");
        if (onCreated) onCreated(*this);
    }
    void OnEnabled() override { Note("enabled"); }
    void OnStarted() override {
        Note("started");
        if (onStarted) onStarted(*this);
    }
    void OnFrame() override {
        if (onFrame) onFrame(*this);
    }
    void OnDisabled() override {
        Note("disabled");
        if (onDisabled) onDisabled(*this);
    }
    void OnDestroyed() override {
        Note("destroyed");
        if (onDestroyed) onDestroyed(*this);
    }

    BOOST_DESCRIBE_CLASS(Recorder, (Component), (name), (), ())
};

/// An application with a manual clock. Collects warnings and errors in `log`.
class SceneTest : public testing::Test {
protected:
    SceneTest() {
        app.clock.SetManual();
        TakeRecord();
        m_sink = Logger::Shared().SetSink([this](Severity severity, std::string_view line) {
            if (severity != Severity::Log) log.emplace_back(line);
        });
    }
    ~SceneTest() override { Logger::Shared().SetSink(m_sink); }

    static Recorder* AddRecorder(SceneObject& object, std::string name) {
        Recorder::nextName = std::move(name);
        return object.AddComponent<Recorder>();
    }
    /// Creates an object with a Recorder. Both get this name.
    static Recorder* CreateRecorder(const std::string& name) {
        return AddRecorder(*SceneObject::Create(name), name);
    }
    static SceneObject* CreateInactive(std::string name) {
        SceneObject* object = SceneObject::Create(std::move(name));
        object->SetActive(false);
        return object;
    }

    Application app;
    Lines log;

private:
    Logger::Sink m_sink;
};

}  // namespace engine::test
