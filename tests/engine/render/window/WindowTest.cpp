#include <SDL2/SDL.h>
#include <gtest/gtest.h>
#include <malloc.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "engine/base/Settings.h"
#include "engine/input/Input.h"
#include "engine/render/Camera.h"
#include "engine/render/Drawing.h"
#include "engine/render/Renderer.h"
#include "engine/scene/Application.h"

// Tests the window as a user sees it. This is a program of its own, because a process has one window at most.

using namespace engine;

namespace {

/// Starts an X server whose screen exists only in memory.
class Display {
public:
    Display() {
        int answer[2];
        EXPECT_EQ(pipe(answer), 0);
        const std::string server = "exec Xvfb -terminate -screen 0 640x360x24 -displayfd " +
                                   std::to_string(answer[1]) + " 2>/dev/null";
        const char* const line[] = {"sh", "-c", server.c_str(), nullptr};
        EXPECT_EQ(posix_spawnp(&m_server, line[0], nullptr, nullptr, const_cast<char**>(line), environ), 0);
        close(answer[1]);
        std::string name = ":";
        for (char digit = 0; read(answer[0], &digit, 1) == 1 && digit != '\n';) name += digit;
        close(answer[0]);
        EXPECT_NE(name, ":") << "Xvfb doesn't start";
        setenv("DISPLAY", name.c_str(), 1);
    }
    ~Display() { End(); }
    /// Kills the server.
    void End() {
        if (m_server > 0) kill(m_server, SIGKILL);
        if (m_server > 0) waitpid(m_server, nullptr, 0);
        m_server = 0;
    }

private:
    pid_t m_server = 0;
};

/// Returns the colour of a pixel on the screen as six hexadecimal digits, red first. The position is counted
/// from the window's upper left corner.
std::string ReadScreenColour(int x, int y) {
    int left = 0, top = 0;
    SDL_GetWindowPosition(render::Window(), &left, &top);
    xcb_connection_t* const display = xcb_connect(nullptr, nullptr);
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(display)).data->root;
    const auto asked = xcb_get_image(display, XCB_IMAGE_FORMAT_Z_PIXMAP, root, static_cast<int16_t>(left + x),
                                     static_cast<int16_t>(top + y), 1, 1, ~0u);
    xcb_get_image_reply_t* const image = xcb_get_image_reply(display, asked, nullptr);
    char text[8] = "";
    if (image) {
        const uint8_t* const pixel = xcb_get_image_data(image);
        std::snprintf(text, sizeof text, "%02x%02x%02x", pixel[2], pixel[1], pixel[0]);
    }
    std::free(image);
    xcb_disconnect(display);
    return text;
}

/// Acts as a program that requests the clipboard's text, but ends before it arrives.
void RequestClipboardAndLeave() {
    xcb_connection_t* const display = xcb_connect(nullptr, nullptr);
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(display)).data->root;
    const xcb_window_t window = xcb_generate_id(display);
    xcb_create_window(display, 0, window, root, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY, 0, 0, nullptr);
    const std::string name = "CLIPBOARD";
    xcb_intern_atom_reply_t* const copied = xcb_intern_atom_reply(
        display, xcb_intern_atom(display, 0, static_cast<uint16_t>(name.size()), name.data()), nullptr);
    xcb_convert_selection(display, window, copied->atom, XCB_ATOM_STRING, XCB_ATOM_STRING, XCB_CURRENT_TIME);
    xcb_destroy_window(display, window);
    std::free(xcb_get_input_focus_reply(display, xcb_get_input_focus(display), nullptr));
    std::free(copied);
    xcb_disconnect(display);
}

/// Returns a texture of 16 x 16 pixels.
Asset<Texture> Plain(Colour colour) {
    auto texture = Asset<Texture>::Make(16, 16);
    texture->SetPixels(0, 0, 16, 16, std::vector<Colour>(256, colour));
    return texture;
}

/// Fills the lower half of the view with many objects, one behind the other. Returns their textures.
std::vector<Asset<Texture>> FillLowerHalf(Colour colour) {
    const auto mesh = Asset<Mesh>::Make("Lower half");
    mesh->SetVertices(std::vector<Vector3>{{-2, -2, 0}, {-2, 0, 0}, {2, 0, 0}, {2, -2, 0}});
    mesh->SetUv(std::vector<Vector2>{{0, 0}, {0, 1}, {1, 1}, {1, 0}});
    mesh->SetTriangles(std::vector<uint32_t>{0, 1, 2, 0, 2, 3});
    std::vector<Asset<Texture>> textures;
    for (int i = 0; i < 1000; ++i) {
        textures.push_back(Plain(colour));
        const auto material = Asset<Material>::Make(Shader::Find("Unlit"));
        material->SetMainTexture(textures.back());
        SceneObject* const thing = SceneObject::Create("Thing");
        thing->Transform().SetPosition({0, 0, 1 + static_cast<float>(i) * 0.001f});
        const auto renderer = thing->AddComponent<MeshRenderer>();
        renderer->SetMesh(mesh);
        renderer->SetSharedMaterials({material});
    }
    return textures;
}

/// Lets two threads draw, and overwrites memory when it's freed. So a thread that still reads it draws
/// something wrong.
void MakeThreadErrorsVisible() {
    setenv("LP_NUM_THREADS", "2", 1);
    mallopt(M_PERTURB, 0x5a);
}

}  // namespace

TEST(Window, ShowsThePictureAndEndsTheClientWithItsDisplay) {
    Display display;
    MakeThreadErrorsVisible();
    Settings::Get().headless = false;
    Settings::Get().width = 320;
    Settings::Get().height = 180;
    Application app;
    input::Start(app);
    render::Start(app);

    // A red background, green objects in the lower half, and a blue square in the upper right corner, which
    // is part of the UI
    const std::string red = "ff0000", green = "00ff00", blue = "0000ff";
    const auto camera = SceneObject::Create("Camera")->AddComponent<Camera>();
    camera->clear = CameraClear::Colour;
    camera->background = {1, 0, 0, 1};
    const std::vector<Asset<Texture>> textures = FillLowerHalf({0, 1, 0, 1});
    const Asset<Texture> front = Plain({0, 0, 0, 0});
    front->filter = TextureFilter::Point;
    front->SetPixels(12, 12, 4, 4, std::vector<Colour>(16, {0, 0, 1, 1}));
    render::SetOverlay([&front] { DrawTexture(front, nullptr); });

    // Change textures for six seconds, while the drawing threads may still read them.
    for (size_t frame = 0; app.clock.RealTime() < 6; ++frame) {
        for (size_t i = frame % 100; i < textures.size(); i += 100) textures[i]->SetPixel(0, 0, {0, 1, 0, 1});
        app.RunFrame();
    }
    EXPECT_TRUE(app.RunUntil([&] { return ReadScreenColour(20, 20) == red; }, /*frames=*/1000));
    EXPECT_EQ(ReadScreenColour(160, 150), green);
    EXPECT_EQ(ReadScreenColour(310, 10), blue);

    // In a smaller window, the square is still in the corner.
    SDL_SetWindowSize(render::Window(), 200, 120);
    EXPECT_TRUE(app.RunUntil([&] { return ReadScreenColour(190, 10) == blue; }, /*frames=*/1000));

    // The client goes on when another program requests the clipboard's text, but ends before it arrives.
    SDL_SetClipboardText("tea");
    RequestClipboardAndLeave();
    for (int i = 0; i < 10; ++i) app.RunFrame();
    EXPECT_TRUE(app.IsRunning());

    // The client ends with its display.
    display.End();
    for (int i = 0; i < 10 && app.IsRunning(); ++i) app.RunFrame();
    EXPECT_FALSE(app.IsRunning());

    render::SetOverlay(nullptr);
    render::Stop();
}
