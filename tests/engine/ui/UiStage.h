#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/Settings.h"
#include "engine/render/Texture.h"
#include "engine/scene/Application.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Ui.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/InputSource.h"
#include "engine/ui/events/RayCaster.h"
#include "engine/ui/widgets/Label.h"

/// An application with a screen of 400 x 300 pixels and an overlay canvas. Tests control its mouse and
/// keyboard.
class UiStage : public testing::Test {
protected:
    UiStage() {
        using namespace engine;
        Settings::Get() = {};
        Settings::Get().headless = true;
        Settings::Get().width = 400;
        Settings::Get().height = 300;
        const std::string folder = TEST_DATA;
        Settings::Get().content = folder.substr(0, folder.rfind("/tests/")) + "/content";
        app.emplace();
        app->clock.SetManual();
        ui::Start(*app);
        app->AddStep(FrameMoment::Devices, [this] { input.BeginFrame(); });
        ui::InputSource::SetCurrent(&input);
        canvas = SceneObject::Create("Canvas", nullptr, true);
        canvas->AddComponent<ui::Canvas>();
        canvas->AddComponent<ui::GraphicRayCaster>();
        SceneObject* events = SceneObject::Create("Events");
        events->AddComponent<ui::EventSystem>();
        events->AddComponent<ui::StandardInputModule>();
    }
    ~UiStage() override { engine::ui::InputSource::SetCurrent(nullptr); }

    /// The next two functions create a rectangle: Box() below `parent`, and Add() on the canvas. `place` has
    /// the position of the rectangle's lower left corner, relative to the parent's.
    static engine::SceneObject* Box(const std::string& name, engine::SceneObject* parent,
                                    const engine::Rectangle& place) {
        engine::SceneObject* object = engine::SceneObject::Create(name, parent, true);
        engine::RectangleTransform& rectangle = *engine::RectangleTransform::Of(*object);
        rectangle.SetAnchors({0, 0}, {0, 0});
        rectangle.SetPivot({0, 0});
        rectangle.SetSizeDelta({place.width, place.height});
        rectangle.SetAnchoredPosition({place.x, place.y});
        return object;
    }
    template <typename T>
    T* Add(const std::string& name, const engine::Rectangle& place) {
        return Box(name, canvas, place)->AddComponent<T>();
    }

    /// Gives the label a font whose characters are all 10 wide and whose lines are 20 high.
    static void SetFontOf10x20(engine::ui::Label& label) {
        label.SetFamily(&engine::ui::FontFamily::BoxGlyphs());
        label.SetFontSize(20);
    }

    void Click(engine::Vector2 position) {
        input.MoveMouse(position);
        app->RunFrame();
        input.PressButton();
        app->RunFrame();
        input.ReleaseButton();
        app->RunFrame();
    }
    void Drag(engine::Vector2 from, engine::Vector2 to) {
        input.MoveMouse(from);
        app->RunFrame();
        input.PressButton();
        app->RunFrame();
        input.MoveMouse(to);
        app->RunFrame();
        input.ReleaseButton();
        app->RunFrame();
    }

    std::optional<engine::Application> app;
    engine::ui::ScriptedInput input;
    engine::SceneObject* canvas = nullptr;
};
