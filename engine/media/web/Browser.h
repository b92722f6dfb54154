#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/media/web/WebPage.h"
#include "engine/render/Texture.h"

namespace engine {

/// Size of a rendered web page in pixels. `scale`: number of these pixels per CSS pixel.
struct PageSize {
    int width = 0, height = 0;
    float scale = 1;
    bool operator==(const PageSize&) const = default;
};

/// A pointer event for a web page. `place` is the distance from the page's upper left corner, in the pixels
/// of PageSize.
struct PagePointer {
    enum class Kind { Move, Down, Up, Wheel };
    /// Value of `button` while none is pressed.
    static constexpr int NoButton = -1;

    Kind kind = Kind::Move;
    /// Whether the pointer acts as a finger, which scrolls by dragging.
    bool touches = false;
    /// 0 left, 1 right, 2 middle.
    int button = NoButton;
    int clicks = 0;
    Vector2 place;
    /// Steps of the mouse wheel; y is positive if it turns away from the user.
    Vector2 wheel;
    bool operator==(const PagePointer&) const = default;
};

/// A page in the browser, which belongs to a WebPage component. The destructor closes the page.
///
/// All functions can be called while the browser is still starting. Load(), Resize() and Show() take effect
/// when it is ready. Pointer events, keys and text are lost until then.
class BrowserPage {
public:
    virtual ~BrowserPage() = default;

    /// Returns true once the page can load addresses or has failed to open.
    virtual bool Ready() const = 0;
    virtual void Load(const std::string& address) = 0;
    virtual void Reload() = 0;
    virtual void Stop() = 0;
    virtual void GoBack() = 0;
    virtual bool CanGoBack() const = 0;
    virtual std::string Address() const = 0;

    virtual void Resize(const PageSize& size) = 0;
    /// Shows or hides the page. While it's hidden, the browser sends no new pictures of it.
    virtual void Show(bool shown) = 0;
    /// Puts the latest picture of the page into `picture`, or into a new texture if the size has changed.
    /// Returns false if the browser has sent no new picture.
    virtual bool UpdateTexture(Asset<Texture>& picture) = 0;

    virtual void SendPointer(const PagePointer& pointer) = 0;
    /// Sends a key press that doesn't type text: a key such as Backspace or an arrow key, or a shortcut such
    /// as Ctrl+C.
    virtual void SendKey(const ui::KeyEvent& key) = 0;
    virtual void SendText(const std::string& text) = 0;
    /// Returns true while a text field of the page has the focus.
    virtual bool IsEditing() const = 0;
};

/// The browser in which all pages run. Tests replace it with a browser of their own.
class Browser {
public:
    virtual ~Browser() = default;

    /// Opens a page for a WebPage component. Raises the component's events only during Update().
    virtual std::unique_ptr<BrowserPage> Open(WebPage& page, const PageSize& size) = 0;
    virtual void SetCookie(WebStore store, const std::string& address, const std::string& cookie) = 0;
    virtual void ClearCookies(WebStore store) = 0;
    virtual void GetCookies(WebStore store, const std::string& address,
                            std::function<void(std::vector<WebCookie>)> take) = 0;
    /// Handles everything that has arrived from the browser. Call this once a frame.
    virtual void Update() {}

    /// Returns the browser; null before web::Start().
    static Browser* Current();
    /// Replaces the browser; null removes it. The caller keeps the ownership.
    static void SetCurrent(Browser* browser);
};

}  // namespace engine
