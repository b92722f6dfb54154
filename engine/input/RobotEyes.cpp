#include "engine/input/RobotEyes.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>
#include <utility>
#include <vector>

#include "engine/render/Camera.h"
#include "engine/render/CommandBuffer.h"
#include "engine/render/Drawing.h"
#include "engine/render/StereoView.h"
#include "engine/render/frame/DrawWorld.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDisplay.h"
#include "engine/ui/Graphic.h"
#include "engine/ui/ScreenSpace.h"

namespace engine::ui::eyes {

namespace {

/// Takes the graphics of an object and of all below it out of the picture for as long as it lives.
class Away {
public:
    explicit Away(const SceneObject& object) {
        for (CanvasRenderer* graphic : object.GetComponentsBelow<CanvasRenderer>()) {
            if (graphic->Mesh().Empty() || graphic->Tint().a <= 0) continue;
            m_graphics.emplace_back(graphic, graphic->Tint());
            graphic->SetTint(Colour::Clear());
        }
        Refresh();
    }
    ~Away() {
        for (const auto& [graphic, tint] : m_graphics) graphic->SetTint(tint);
        Refresh();
    }
    Away(const Away&) = delete;
    Away& operator=(const Away&) = delete;

    bool Nothing() const { return m_graphics.empty(); }

private:
    static void Refresh() {
        for (Canvas* canvas : Canvas::Enabled()) canvas->Drawing().Update();
        for (Canvas* canvas : Canvas::All()) {
            if (canvas->Mode() != CanvasMode::ScreenOverlay) CanvasDisplay::Refresh(*canvas);
        }
    }

    std::vector<std::pair<CanvasRenderer*, Colour>> m_graphics;
};

// A colour that no theme has.
constexpr Colour Ground{1, 0, 1, 1};

/// The canvases in the world, as the main camera sees them.
void DrawWorldCanvases(const Asset<RenderTexture>& picture) {
    Camera* eye = Camera::Main();
    if (!eye) return;
    const Asset<RenderTexture> target = std::exchange(eye->target, picture);
    const CameraClear clear = std::exchange(eye->clear, CameraClear::Colour);
    const Colour background = std::exchange(eye->background, Ground);
    DrawWorld::Get().showsRenderers = false;
    eye->Render();
    DrawWorld::Get().showsRenderers = true;
    eye->background = background;
    eye->clear = clear;
    eye->target = target;
}

/// Those that lie over the world.
void DrawScreenCanvases(const Asset<RenderTexture>& picture) {
    static CommandBuffer& commands = *new CommandBuffer("Ground");
    commands.Reset();
    commands.SetTarget(picture);
    commands.Clear(false, true, Ground);
    commands.Execute();
    CanvasDisplay::DrawOverlays(picture);
}

/// A small picture without anything else will do, and takes a fraction of the time.
Asset<Texture> Look(bool atScreen) {
    const Rectangle view = View();
    const Vector2 size = (atScreen ? ScreenSize() : Vector2{view.width, view.height}) / 4;
    const auto picture = RenderTexture::GetTemporary({.width = std::max(static_cast<int>(size.x), 1),
                                                      .height = std::max(static_cast<int>(size.y), 1),
                                                      .depthBits = 32});
    if (atScreen)
        DrawScreenCanvases(picture);
    else
        DrawWorldCanvases(picture);
    Asset<Texture> seen = RenderTexture::Read(picture);
    RenderTexture::ReleaseTemporary(picture);
    return seen;
}

/// A shimmer of a few shades is nothing that one sees.
bool Differ(const Texture& a, const Texture& b) {
    constexpr int Shades = 12;
    const auto differs = [](std::byte x, std::byte y) {
        return std::abs(std::to_integer<int>(x) - std::to_integer<int>(y)) > Shades;
    };
    const std::span<const std::byte> first = a.Bytes(), second = b.Bytes();
    for (size_t i = 0; i < first.size(); i += 4) {
        // Most is alike.
        if (std::memcmp(&first[i], &second[i], 4) == 0) continue;
        for (size_t part = i; part < i + 3; ++part) {
            if (differs(first[part], second[part])) return true;
        }
    }
    return false;
}

}  // namespace

Rectangle View() {
    const Vector2 size = ScreenSize();
    const Camera* camera = Camera::Main();
    const auto eyes = camera ? camera->GetComponent<StereoView>() : nullptr;
    return eyes ? Rectangle{size.x / 4, 0, size.x / 2, size.y} : Rectangle{0, 0, size.x, size.y};
}

bool LiesOnScreen(const SceneObject& object) {
    const Canvas* canvas = Canvas::Above(&object);
    return canvas && canvas->Mode() == CanvasMode::ScreenOverlay;
}

bool See(const SceneObject& object) {
    if (!render::Running()) return true;
    const bool onScreen = LiesOnScreen(object);
    const Asset<Texture> with = Look(onScreen);
    const Away away(object);
    return !away.Nothing() && Differ(*with, *Look(onScreen));
}

bool IsBare(const SceneObject& object) {
    return std::ranges::all_of(object.GetComponentsBelow<Graphic>(),
                               [](const Graphic* graphic) { return graphic->Colour().a <= 0; });
}

Maybe<SceneObject> WhatHides(const SceneObject& object) {
    const auto hides = [&](const SceneObject& other) {
        const Away away(other);
        return !away.Nothing() && See(object);
    };
    // What lies over it on its own canvas comes after it, or after what it is in.
    for (const SceneObject* part = &object; part->Parent(); part = part->Parent()) {
        const SceneObject& parent = *part->Parent();
        for (size_t i = part->SiblingIndex() + 1; i < parent.ChildCount(); ++i) {
            if (parent.Child(i).ActiveInHierarchy() && hides(parent.Child(i))) return &parent.Child(i);
        }
    }
    for (const Canvas* canvas : Canvas::All()) {
        if (!object.IsWithin(canvas->Owner()) && hides(canvas->Owner())) return &canvas->Owner();
    }
    return nullptr;
}

}  // namespace engine::ui::eyes
