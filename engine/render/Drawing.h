#pragma once

#include <functional>
#include <memory>
#include <string>

#include "engine/render/Texture.h"

struct SDL_Window;

namespace engine {

class Application;

/// How colours are stored and blended. This engine always uses Gamma: colours have the values that the screen
/// shows, and aren't converted to linear light.
enum class ColourSpace { Gamma, Linear };

}  // namespace engine

/// Functions that start and stop drawing, or that concern the whole screen.
namespace engine::render {

/// Registers renderers, cameras and lights, so that scene files can contain them. Needs no graphics card.
void RegisterRenderTypes();

/// Opens a window, unless the settings say headless. From now on, everything is drawn at the end of each
/// frame. Throws a runtime_error if the graphics card lacks something that the engine needs.
void Start(Application& application);
/// Stops drawing and frees the screen's texture. Call this before the application ends.
void Stop();
/// Returns true between Start() and Stop(). At other times nothing is drawn, but cameras, meshes and textures
/// can be used all the same.
bool Running();

/// Returns a screenshot. If no window is visible, this call first draws the screen; see DrawEveryFrame().
Asset<Texture> TakeScreenshot();
/// Saves a screenshot as a PNG file. Throws a runtime_error if that fails.
void SaveScreenshot(const std::string& path);
/// Sets whether the screen is drawn in every frame even if no window is visible. By default, while no window
/// is visible, it's drawn only for TakeScreenshot(). Cameras with a target texture draw in every frame
/// anyway.
void DrawEveryFrame(bool every);
/// Call this in every frame in which a UI page covers the whole screen. The cameras behind the page then draw
/// less often.
void MarkScreenCovered();
/// Turns instancing on or off: drawing objects with equal mesh and material in a single call. It's on by
/// default. Tests turn it off to check that it changes only the speed.
void SetInstancing(bool on);
/// Returns the window's size in pixels, or the size from the settings if there is no window.
Vector2 ScreenSize();

constexpr ColourSpace ProjectColourSpace() { return ColourSpace::Gamma; }

/// Returns null if there is no window.
SDL_Window* Window();

/// Sets the function that draws the UI. It's called after the cameras have drawn, whenever the screen is
/// drawn. Command buffers that it executes draw to the screen unless they set another target.
void SetOverlay(std::function<void()> draw);

/// Calls `function` on the main thread once the current frame has been drawn. The function may use OpenGL. It
/// isn't called if `handle` has expired by then. QueueEvent() can be called from any thread.
void QueueEvent(std::function<void(int event, void* handle)> function, int event, std::weak_ptr<void> handle);

}  // namespace engine::render
