#pragma once

#include <memory>

#include "engine/ui/CanvasPart.h"

namespace engine {
class Camera;
class SheetStack;
}  // namespace engine

namespace engine::ui {

class CanvasDrawing;

BOOST_DEFINE_ENUM_CLASS(CanvasMode, ScreenOverlay, ScreenCamera, World)

/// The surface that widgets are drawn on. It covers the screen, stands in front of one camera, or is an
/// object in the world; see CanvasMode.
///
/// On the screen and in front of a camera, the canvas sets the position and scale of its own object. One unit
/// is then one pixel, unless the object also has a CanvasScaler. In the world, the object stays where it was
/// put.
///
/// A canvas below another one in the hierarchy is nested: it's drawn as part of the outer canvas, at its
/// place among the other widgets, and uses the outer canvas's mode, scale and camera. Each canvas caches its
/// own meshes, so a change in one doesn't rebuild the other. Put a window with many widgets, or a part that
/// changes often, on a canvas of its own.
///
/// World canvases are never nested, wherever they are in the hierarchy. Nearer World canvases are drawn over
/// farther ones. Moving a World canvas costs next to nothing, so names can follow walking players.
class Canvas : public CanvasPart {
public:
    Canvas();
    ~Canvas() override;

    /// Returns the canvas on this object; null if there is none.
    static Canvas* FindOn(const SceneObject& object);
    /// Returns the nearest canvas on this object or above it; null if there is none.
    static Canvas* FindAbove(const SceneObject* object);
    /// Returns the outermost canvas that this one is nested in; the canvas itself if it isn't nested.
    Canvas& Root() const;

    CanvasMode Mode() const { return Root().mode; }
    void SetMode(CanvasMode value);
    /// Overlays with a higher order are drawn over those with a lower one. Other canvases are sorted by their
    /// distance from the camera, and nested ones by their place in the hierarchy.
    int SortingOrder() const { return sortingOrder; }
    void SetSortingOrder(int order);

    /// The camera that shows a ScreenCamera canvas, or through which pointers reach a World canvas. Null
    /// means the main camera.
    Ref<Camera> camera;
    /// Distance of a ScreenCamera canvas from its camera, in metres.
    float planeDistance = 10;

    /// Pixels per canvas unit. A CanvasScaler on the same object overwrites this in every frame.
    float ScaleFactor() const { return Root().scaleFactor; }
    void SetScaleFactor(float factor);
    /// Returns the camera that converts between screen positions and this canvas; null for an overlay.
    Camera* EventCamera() const;

    /// Returns all enabled canvases that aren't nested, sorted by SortingOrder(). The list is valid until a
    /// canvas is enabled, disabled, nested or gets another order.
    static const std::vector<Canvas*>& Roots();

    /// Fits the canvas to the screen or to its camera's view. Does nothing for World canvases and nested
    /// ones. Runs automatically before each layout.
    void FitScreen();
    CanvasDrawing& Drawing() const { return *m_drawing; }
    /// Returns the meshes to draw for this canvas, including those of the canvases nested in it.
    SheetStack& Sheets() const { return *m_sheets; }
    /// Returns all enabled canvases, including nested ones.
    static const std::vector<Canvas*>& AllEnabled();
    /// Makes Roots() collect and sort the canvases again. Call this when a canvas gets another sorting order,
    /// becomes nested, or is no longer nested.
    static void InvalidateRoots();
    /// Returns the canvas that this one must be nested in: the nearest one above it. Null if there is none,
    /// and for World canvases.
    Canvas* FindOuter() const;

    BOOST_DESCRIBE_CLASS(Canvas, (CanvasPart), (camera, planeDistance), (), (mode, sortingOrder, scaleFactor))

protected:
    void OnPrepare() override;
    void OnJoin() override;
    void OnLeave() override;

private:
    CanvasMode mode = CanvasMode::ScreenOverlay;
    int sortingOrder = 0;
    float scaleFactor = 1;
    std::unique_ptr<CanvasDrawing> m_drawing;
    std::unique_ptr<SheetStack> m_sheets;
};

BOOST_DEFINE_ENUM_CLASS(ScreenMatch, WidthOrHeight, Expand)

/// Scales the canvas on the same object, so that windows made for one resolution fit every screen.
class CanvasScaler : public Component {
public:
    Vector2 referenceResolution{2208, 1242};
    /// Expand: the whole `referenceResolution` fits on the screen. WidthOrHeight: see `weight`.
    ScreenMatch match = ScreenMatch::Expand;
    /// Only for WidthOrHeight: 0 fits the reference width to the screen, 1 the reference height. Values in
    /// between are a compromise.
    float weight = 0;

    /// Returns how many pixels one canvas unit must cover so that windows made for `referenceResolution` fit
    /// a screen of this size.
    float FactorFor(Vector2 screen) const;

    BOOST_DESCRIBE_CLASS(CanvasScaler, (Component), (referenceResolution, match, weight), (), ())
};

}  // namespace engine::ui
