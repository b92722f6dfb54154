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

/// Pages that share their cookies.
BOOST_DEFINE_ENUM_CLASS(WebStore, Windows, Panels)

struct WebCookie {
    std::string name, value, domain, path;
    bool operator==(const WebCookie&) const = default;
};

/// Shows a web page on the raw image beside it, and hands pointer, wheel and keys on to the page. It works in
/// a window as on a canvas in the world.
///
/// All pages live in one browser, a process of its own that starts with the first of them. Where none is
/// installed, every load fails. Addresses are web addresses, or "streaming-assets://" and a shipped file's
/// path. All events come on the main thread, and none inside a call.
///
/// It takes the keys once the user has pressed a text field in the page, until a press elsewhere; with
/// `takesKeys`, whenever nobody else is being written to.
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
    /// What the scheme of an address has to be for the page to speak to the client: "vask://close" is the
    /// message "close".
    static constexpr auto MessageScheme = "vask";

    /// The page can be given work. Whoever asks later sees it by Initialised().
    Event<> initialised;
    /// A message's path.
    Event<std::string> message;
    /// The address that has been loaded.
    Event<std::string> finished;
    /// The address that couldn't be loaded, or whose page has crashed.
    Event<std::string> failed;
    /// A page that this one had opened in a window of its own was closed.
    Event<> secondaryClosed;

    WebStore store = WebStore::Windows;
    /// Loaded as soon as the page can be given work; none waits for Load.
    std::string initialAddress;
    /// Of its picture, in pixels. 0 takes as many as the image covers; in the world, one for each unit.
    int width = 0, height = 0;
    /// How large the page draws everything, as in a browser's menu. With 2 it has half as much room.
    float zoom = 1;
    /// For a page that covers what would hear them otherwise.
    bool takesKeys = false;

    bool Initialised() const;
    void Load(const std::string& address);
    void Reload();
    void Stop();
    void GoBack();
    bool CanGoBack() const;
    /// Where the page is now.
    std::string Address() const;

    /// "name=value", with attributes behind if need be, for all pages of the store; counts from the next load
    /// on. No browser starts for it.
    static void SetCookie(WebStore store, const std::string& address, const std::string& cookie);
    static void ClearCookies(WebStore store);
    /// Those that the address would get. None without a browser.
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

    /// A text field of the page has its caret.
    bool Editing() const;
    /// Also from a keyboard in the world, which takes the selection away when it's pressed.
    void ProcessKey(const ui::KeyEvent& key);

    /// Once a frame.
    static void StepAll();

protected:
    void OnJoin() override;
    void OnLeave() override;

private:
    class Content;
    std::unique_ptr<Content> m_content;
};

namespace web {

/// Registers the component type, and steps the browser and its pages.
void Start(Application& application);
/// Ends the browser.
void Stop();

}  // namespace web

}  // namespace engine
