#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/base/Event.h"
#include "engine/scene/SceneObject.h"
#include "engine/ui/events/Handlers.h"
#include "engine/ui/events/KeyEvent.h"

namespace engine {

class Application;

/// Cookie stores. Pages with the same store share their cookies.
BOOST_DEFINE_ENUM_CLASS(WebStore, Windows, Panels)

struct WebCookie {
    std::string name, value, domain, path;
    bool operator==(const WebCookie&) const = default;
};

/// Shows a web page on the RawImage of the same object, and passes pointer, wheel and key events on to the
/// page. Works in windows and on canvases in the world.
///
/// All pages run in one browser process, which starts with the first page. If no browser is installed, every
/// load fails. Addresses are web addresses, or "streaming-assets://" and the path of a shipped file. Events
/// are raised on the main thread, and never during a call to this class.
///
/// When the user presses a text field of the page, the page gets all key events until the user presses
/// something else. With `takesKeys`, it gets them whenever the user isn't typing elsewhere.
class WebPage : public Component,
                public ui::DownHandler,
                public ui::UpHandler,
                public ui::MoveHandler,
                public ui::ExitHandler,
                public ui::PotentialDragHandler,
                public ui::DragHandler,
                public ui::ScrollHandler,
                public ui::SelectHandler,
                public ui::UpdateSelectedHandler,
                public ui::DeselectHandler {
public:
    /// Scheme of the addresses by which a page sends messages to the client. Opening "vask://close" sends the
    /// message "close".
    static constexpr auto MessageScheme = "vask";

    /// Raised once the page can load addresses or has failed to open. From then on, Initialised() returns
    /// true.
    Event<> initialised;
    /// Raised with a message from the page, see MessageScheme.
    Event<std::string> message;
    /// Raised with the address that has been loaded.
    Event<std::string> finished;
    /// Raised with the address of a page that couldn't be loaded or has crashed.
    Event<std::string> failed;
    /// Raised when a window that this page had opened has been closed.
    Event<> secondaryClosed;

    WebStore store = WebStore::Windows;
    /// Address that is loaded as soon as the page is initialised, unless Load() has been called. If it's
    /// empty, the page waits for Load().
    std::string initialAddress;
    /// Size of the rendered page in pixels. If 0, the size follows the RawImage that shows the page: as many
    /// pixels as the image covers on the screen or, on a canvas in the world, one pixel per canvas unit.
    int width = 0, height = 0;
    /// Zoom factor, as in a browser's menu. With 2, everything is twice as large, and only half as much fits
    /// in each direction.
    float zoom = 1;
    /// Whether the page gets all key events while the user isn't typing elsewhere. For pages that cover
    /// everything else that reacts to keys.
    bool takesKeys = false;

    bool Initialised() const;
    void Load(const std::string& address);
    void Reload();
    void Stop();
    void GoBack();
    bool CanGoBack() const;
    std::string Address() const;

    /// Sets a cookie for all pages of the store, starting with their next load. `cookie` is "name=value",
    /// optionally followed by attributes as in a Set-Cookie header. Doesn't start the browser.
    static void SetCookie(WebStore store, const std::string& address, const std::string& cookie);
    static void ClearCookies(WebStore store);
    /// Calls `take` with the cookies that a request to `address` would send, or with an empty list if the
    /// browser isn't running.
    static void GetCookies(WebStore store, const std::string& address,
                           std::function<void(std::vector<WebCookie>)> take);

    BOOST_DESCRIBE_CLASS(WebPage, (Component),
                         (store, initialAddress, width, height, zoom, takesKeys, Reload, GoBack), (), ())

    WebPage();
    ~WebPage() override;

    void OnPointerDown(ui::PointerData& data) override;
    void OnPointerUp(ui::PointerData& data) override;
    void OnPointerMove(ui::PointerData& data) override;
    void OnPointerExit(ui::PointerData& data) override;
    void OnPotentialDrag(ui::PointerData& data) override { data.useDragThreshold = false; }
    void OnDrag(ui::PointerData& data) override;
    void OnScroll(ui::PointerData& data) override;
    void OnSelect(ui::EventData&) override {}
    void OnUpdateSelected(ui::EventData& data) override;
    void OnDeselect(ui::EventData& data) override;

    /// Returns true while a text field of the page has the focus.
    bool IsEditing() const;
    /// Sends a key to the page, even if the page isn't selected. For on-screen keyboards in the world:
    /// pressing their keys deselects the page.
    void ProcessKey(const ui::KeyEvent& key);

    /// Updates all pages. Call this once a frame.
    static void UpdateAll();

protected:
    void OnJoin() override;
    void OnLeave() override;

private:
    class Content;
    std::unique_ptr<Content> m_content;
};

namespace web {

/// Registers the component type WebPage. From then on, the browser and its pages are updated every frame.
void Start(Application& application);
/// Ends the browser.
void Stop();

}  // namespace web

}  // namespace engine
