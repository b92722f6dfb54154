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

/// Hides the graphics of an object and of its children. The destructor shows them again.
class HiddenGraphics {
public:
    explicit HiddenGraphics(const SceneObject& object) {
        for (CanvasRenderer* graphic : object.GetComponentsBelow<CanvasRenderer>()) {
            const bool isInvisible = graphic->Mesh().Empty() || graphic->Tint().a <= 0;
            if (isInvisible) continue;
            m_graphics.emplace_back(graphic, graphic->Tint());
            graphic->SetTint(Colour::Clear());
        }
        RebuildCanvases();
    }
    ~HiddenGraphics() {
        for (const auto& [graphic, tint] : m_graphics) graphic->SetTint(tint);
        RebuildCanvases();
    }
    HiddenGraphics(const HiddenGraphics&) = delete;
    HiddenGraphics& operator=(const HiddenGraphics&) = delete;

    bool Empty() const { return m_graphics.empty(); }

private:
    /// Applies the changed tints to the meshes that are drawn.
    static void RebuildCanvases() {
        for (Canvas* canvas : Canvas::AllEnabled()) canvas->Drawing().Update();
        // Overlays need no upload here: DrawOverlays() does that itself.
        for (Canvas* canvas : Canvas::Roots()) {
            if (canvas->Mode() != CanvasMode::ScreenOverlay) CanvasDisplay::UploadMeshes(*canvas);
        }
    }

    std::vector<std::pair<CanvasRenderer*, Colour>> m_graphics;
};

/// Background colour that no theme uses, so that every graphic differs from it.
constexpr Colour PictureBackground{1, 0, 1, 1};

/// Draws only the canvases in the world, as the main camera sees them.
void DrawWorldCanvases(const Asset<RenderTexture>& picture) {
    Camera* eye = Camera::Main();
    if (!eye) return;

    // Change the camera's settings for this picture only.
    const Asset<RenderTexture> target = std::exchange(eye->target, picture);
    const CameraClear clear = std::exchange(eye->clear, CameraClear::Colour);
    const Colour background = std::exchange(eye->background, PictureBackground);

    DrawWorld::Get().showsRenderers = false;  // leaves out everything that isn't a canvas
    eye->Render();
    DrawWorld::Get().showsRenderers = true;

    eye->background = background;
    eye->clear = clear;
    eye->target = target;
}

/// Draws only the overlay canvases, without the world behind them.
void DrawScreenCanvases(const Asset<RenderTexture>& picture) {
    static CommandBuffer& commands = *new CommandBuffer("Ground");
    commands.Reset();
    commands.SetTarget(picture);
    commands.Clear(/*depth=*/false, /*colour=*/true, PictureBackground);
    commands.Execute();
    CanvasDisplay::DrawOverlays(picture);
}

/// Draws either the overlay canvases or the canvases in the world, at a quarter of the screen's width and
/// height. That's enough to compare two such pictures, and much faster.
Asset<Texture> DrawCanvases(bool overlays) {
    // Overlays fill the whole screen, but the user may see less of the world; see VisibleArea().
    const Rectangle view = VisibleArea();
    const Vector2 size = (overlays ? ScreenSize() : Vector2{view.width, view.height}) / 4;

    const auto picture = RenderTexture::GetTemporary({.width = std::max(static_cast<int>(size.x), 1),
                                                      .height = std::max(static_cast<int>(size.y), 1),
                                                      .depthBits = 32});
    if (overlays)
        DrawScreenCanvases(picture);
    else
        DrawWorldCanvases(picture);

    Asset<Texture> pixels = RenderTexture::Read(picture);
    RenderTexture::ReleaseTemporary(picture);
    return pixels;
}

/// Returns whether a user would see a difference between two pictures. Ignores tiny differences in colour.
bool Differ(const Texture& a, const Texture& b) {
    constexpr int LargestInvisibleDifference = 12;
    const auto differs = [](std::byte x, std::byte y) {
        return std::abs(std::to_integer<int>(x) - std::to_integer<int>(y)) > LargestInvisibleDifference;
    };

    // A pixel has four bytes: three for its colour, and alpha.
    const std::span<const std::byte> first = a.Bytes(), second = b.Bytes();
    for (size_t pixel = 0; pixel < first.size(); pixel += 4) {
        // Most pixels are equal: skip them quickly.
        if (std::memcmp(&first[pixel], &second[pixel], 4) == 0) continue;
        for (size_t channel = pixel; channel < pixel + 3; ++channel) {
            if (differs(first[channel], second[channel])) return true;
        }
    }
    return false;
}

}  // namespace

Rectangle VisibleArea() {
    const Vector2 size = ScreenSize();
    const Camera* camera = Camera::Main();
    const bool isStereo = camera && camera->GetComponent<StereoView>();
    // A StereoView draws an image for each eye, half as wide as the screen. Each image contains only the
    // middle half of the camera's view.
    const Rectangle middleHalf{size.x / 4, 0, size.x / 2, size.y};
    if (isStereo) return middleHalf;
    return {0, 0, size.x, size.y};
}

bool IsOnOverlay(const SceneObject& object) {
    const Canvas* canvas = Canvas::FindAbove(&object);
    return canvas && canvas->Mode() == CanvasMode::ScreenOverlay;
}

bool IsVisible(const SceneObject& object) {
    // Without rendering, there are no pictures to compare.
    if (!render::Running()) return true;

    // Compare a picture with the object and one without it.
    const bool isOnOverlay = IsOnOverlay(object);
    const Asset<Texture> pictureWithObject = DrawCanvases(isOnOverlay);

    // This hides the object's graphics until the end of this function.
    const HiddenGraphics hidden(object);
    const bool hasVisibleGraphics = !hidden.Empty();
    if (!hasVisibleGraphics) return false;
    const Asset<Texture> pictureWithoutObject = DrawCanvases(isOnOverlay);
    return Differ(*pictureWithObject, *pictureWithoutObject);
}

bool HasNoGraphics(const SceneObject& object) {
    return std::ranges::all_of(object.GetComponentsBelow<Graphic>(),
                               [](const Graphic* graphic) { return graphic->Colour().a <= 0; });
}

Maybe<SceneObject> WhatHides(const SceneObject& object) {
    // `other` hides `object` if `object` becomes visible while `other` isn't drawn.
    const auto hides = [&](const SceneObject& other) {
        const HiddenGraphics hidden(other);  // only until the end of this lambda
        return !hidden.Empty() && IsVisible(object);
    };

    // On the object's own canvas, only objects that are drawn later can hide it: its later siblings, and
    // those of its parents.
    for (const SceneObject* part = &object; part->Parent(); part = part->Parent()) {
        const SceneObject& parent = *part->Parent();
        for (size_t i = part->SiblingIndex() + 1; i < parent.ChildCount(); ++i) {
            SceneObject& sibling = parent.Child(i);
            if (sibling.ActiveInHierarchy() && hides(sibling)) return &sibling;
        }
    }

    // Other canvases
    for (const Canvas* canvas : Canvas::Roots()) {
        if (!object.IsWithin(canvas->Owner()) && hides(canvas->Owner())) return &canvas->Owner();
    }
    return nullptr;
}

}  // namespace engine::ui::eyes
