#pragma once

#include <functional>
#include <memory>
#include <string>

#include "engine/render/Texture.h"

struct SDL_Window;

namespace engine {

class Application;

/// Colours are stored and mixed as the screen shows them; nothing converts them on the way.
enum class ColourSpace { Gamma, Linear };

}  // namespace engine

/// The drawing half of the engine as a whole.
namespace engine::render {

/// Makes renderers, cameras and lights known to scene data. Needs no graphics card.
void RegisterRenderTypes();

/// Opens a window, or a picture without one when the settings say headless, and draws at the end of each
/// frame. Throws a runtime_error that says what the graphics card lacks.
void Start(Application& application);
/// Before the application's end: frees the graphics card.
void Stop();
/// True between them. Everything that can be asked without a picture works all the same.
bool Running();

/// What the screen shows. Without a window, or while it is minimised, the screen is drawn only when somebody
/// looks: now, or always after DrawEveryFrame(true); cameras with a texture of their own draw every frame.
Asset<Texture> TakePicture();
/// The same as a PNG file. Throws a runtime_error.
void SavePicture(const std::string& path);
void DrawEveryFrame(bool every);
/// A page covers the whole screen in this frame, so that nobody sees what the cameras draw.
void CoverFrame();
/// Objects with equal mesh and material are one call to the graphics card, unless somebody wants to see that it
/// changes nothing but the time.
void JoinDraws(bool join);
/// Of the window, or as the settings say.
Vector2 ScreenSize();

constexpr ColourSpace ProjectColourSpace() { return ColourSpace::Gamma; }

/// None without a display.
SDL_Window* Window();

/// Draws over what the cameras left on the screen, each time it is drawn: the canvases. The screen is bound
/// for command buffers.
void SetOverlay(std::function<void()> draw);

/// Calls `function` with the graphics card at hand, after the frame's drawing. A handle that was released
/// until then means that nothing is called. From any thread.
void QueueEvent(std::function<void(int event, void* handle)> function, int event, std::weak_ptr<void> handle);

}  // namespace engine::render
