#pragma once

#include <memory>

#include "engine/ui/CanvasPart.h"

namespace engine {
class Camera;
}

namespace engine::ui {

class CanvasDrawing;

BOOST_DEFINE_ENUM_CLASS(CanvasMode, ScreenOverlay, ScreenCamera, World)

/// The surface that widgets are drawn on: over the screen, in front of one camera, or as a thing in the
/// world.
///
/// On the screen the canvas places and scales its own object; a unit is a pixel unless a CanvasScaler stands
/// beside it. In the world the object stands where it was put. A canvas below another one is part of it.
class Canvas : public CanvasPart {
public:
    Canvas();
    ~Canvas() override;

    CanvasMode Mode() const { return mode; }
    void SetMode(CanvasMode value);
    /// Higher ones draw over lower ones.
    int SortingOrder() const { return sortingOrder; }
    void SetSortingOrder(int order) { sortingOrder = order; }

    /// Whose picture a ScreenCamera canvas belongs to, and whose pointers reach a World canvas. None is the
    /// main one.
    Ref<Camera> camera;
    /// Of a ScreenCamera canvas from its camera.
    float planeDistance = 10;

    /// Pixels to a unit. Written by a CanvasScaler where there is one.
    float ScaleFactor() const { return scaleFactor; }
    void SetScaleFactor(float factor);
    /// The camera that screen positions on this canvas go through; none for an overlay.
    Camera* EventCamera() const;

    /// Enabled canvases that aren't part of another one, in drawing order. Good until the next call.
    static const std::vector<Canvas*>& All();

    /// Fits the object to the screen, for the modes that do so. Runs by itself before each layout.
    void FitScreen();
    CanvasDrawing& Drawing() const { return *m_drawing; }

    void OnCreated() override { FitScreen(); }
    void OnEnabled() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(Canvas, (CanvasPart), (camera, planeDistance), (), (mode, sortingOrder, scaleFactor))

private:
    CanvasMode mode = CanvasMode::ScreenOverlay;
    int sortingOrder = 0;
    float scaleFactor = 1;
    std::unique_ptr<CanvasDrawing> m_drawing;
};

BOOST_DEFINE_ENUM_CLASS(ScreenMatch, WidthOrHeight, Expand)

/// Scales a canvas so that what was made for one resolution fits every screen.
class CanvasScaler : public Component {
public:
    Vector2 referenceResolution{2208, 1242};
    /// Expand shows at least the whole reference rectangle.
    ScreenMatch match = ScreenMatch::Expand;
    /// For WidthOrHeight: 0 keeps the reference width, 1 its height.
    float weight = 0;

    float FactorFor(Vector2 screen) const;

    BOOST_DESCRIBE_CLASS(CanvasScaler, (Component), (referenceResolution, match, weight), (), ())
};

}  // namespace engine::ui
