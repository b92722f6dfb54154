#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/media/web/WebPage.h"
#include "engine/render/Texture.h"

namespace engine {

/// How large a page is: its picture, and how many of the picture's pixels make one of the page's own.
struct PageSize {
    int width = 0, height = 0;
    float scale = 1;
    bool operator==(const PageSize&) const = default;
};

/// What a pointer does on a page. The place counts the picture's pixels from the upper left.
struct PagePointer {
    enum class Kind { Move, Down, Up, Wheel };

    Kind kind = Kind::Move;
    /// A finger, or what stands for one: it scrolls by dragging.
    bool touches = false;
    /// 0 left, 1 right, 2 middle; -1 while none is held.
    int button = -1;
    int clicks = 0;
    Vector2 place;
    /// Steps of the wheel, y positive away from the user.
    Vector2 wheel;
    bool operator==(const PagePointer&) const = default;
};

/// One page in the browser, as WebPage works with it. Its end closes the page.
///
/// It takes everything at any time: what can't be done yet waits.
class BrowserPage {
public:
    virtual ~BrowserPage() = default;

    /// What the user sees of it is made from here on.
    virtual bool Ready() const = 0;
    virtual void Load(const std::string& address) = 0;
    virtual void Reload() = 0;
    virtual void Stop() = 0;
    virtual void GoBack() = 0;
    virtual bool CanGoBack() const = 0;
    virtual std::string Address() const = 0;

    virtual void Resize(const PageSize& size) = 0;
    /// A page that nobody sees sends no pictures.
    virtual void Show(bool shown) = 0;
    /// Brings the texture up to date, or puts another one in its place; false when nothing has changed.
    virtual bool TakePicture(Asset<Texture>& picture) = 0;

    virtual void Point(const PagePointer& pointer) = 0;
    /// A key that types nothing, or one held with the shortcut key.
    virtual void Press(const ui::KeyEvent& key) = 0;
    virtual void Type(const std::string& text) = 0;
    /// The user is in a text field of the page.
    virtual bool Editing() const = 0;
};

/// What all pages live in. Tests put one of their own in its place.
class Browser {
public:
    virtual ~Browser() = default;

    /// The page raises the component's events, inside Step() only.
    virtual std::unique_ptr<BrowserPage> Open(WebPage& page, const PageSize& size) = 0;
    virtual void SetCookie(WebStore store, const std::string& address, const std::string& cookie) = 0;
    virtual void ClearCookies(WebStore store) = 0;
    virtual void GetCookies(WebStore store, const std::string& address,
                            std::function<void(std::vector<WebCookie>)> take) = 0;
    /// Once a frame.
    virtual void Step() {}

    /// None before the engine's start.
    static Browser* Current();
    /// The caller keeps it alive; none takes it away again.
    static void SetCurrent(Browser* browser);
};

}  // namespace engine
