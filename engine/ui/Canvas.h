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

/// The surface that widgets are drawn on: over the screen, in front of one camera, or as a thing in the
/// world.
///
/// On the screen the canvas places and scales its own object; a unit is a pixel unless a CanvasScaler stands
/// beside it. In the world the object stands where it was put.
///
/// A canvas keeps a list of what it draws, and moves as a whole. One below another is part of it: it is drawn
/// at its place in the order, and has the other one's mode, scale and camera. What changes on either leaves
/// the other alone, so a window with many widgets, or a part that changes often, is worth a canvas.
///
/// One in the world always stands for itself, wherever it hangs: nearer ones lie over farther ones, and a
/// name above somebody's head costs next to nothing while it walks.
class Canvas : public CanvasPart {
public:
    Canvas();
    ~Canvas() override;

    /// The one on this object itself, and the nearest on it or above it; none when there is none.
    static Canvas* On(const SceneObject& object);
    static Canvas* Above(const SceneObject* object);
    /// The canvas that this one is part of in the end; itself when it stands alone.
    Canvas& Surface() const;

    CanvasMode Mode() const { return Surface().mode; }
    void SetMode(CanvasMode value);
    /// Among those that stand alone: higher ones draw over lower ones. A part of another canvas has its place
    /// by the order of siblings.
    int SortingOrder() const { return sortingOrder; }
    void SetSortingOrder(int order);

    /// Whose picture a ScreenCamera canvas belongs to, and whose pointers reach a World canvas. None is the
    /// main one.
    Ref<Camera> camera;
    /// Of a ScreenCamera canvas from its camera.
    float planeDistance = 10;

    /// Pixels to a unit. Written by a CanvasScaler where there is one.
    float ScaleFactor() const { return Surface().scaleFactor; }
    void SetScaleFactor(float factor);
    /// The camera that screen positions on this canvas go through; none for an overlay.
    Camera* EventCamera() const;

    /// Enabled canvases that aren't part of another one, in drawing order. Good until one comes, goes or gets
    /// another order.
    static const std::vector<Canvas*>& All();

    /// Fits the object to the screen, for the modes that do so. Runs by itself before each layout.
    void FitScreen();
    CanvasDrawing& Drawing() const { return *m_drawing; }
    /// What cameras or the screen show of it, and of all that are part of it.
    SheetStack& Sheets() const { return *m_sheets; }
    /// All enabled ones, parts of others too.
    static const std::vector<Canvas*>& Enabled();
    /// Whether it is drawn by another one, or its order, has changed.
    static void NoteOrder();
    /// The canvas above that this one would be part of.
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
