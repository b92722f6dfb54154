#pragma once

#include <chrono>

#include "engine/media/web/Chromium.h"

namespace engine {

/// The windows of a WebPage in the browser: the window with the page itself and, on top of it, the windows
/// that pages have opened.
///
/// The user sees and uses only the topmost window. Only the page in this window can open another one, and
/// only after the user has pressed something.
class ChromiumPage : public BrowserPage {
public:
    ChromiumPage(std::shared_ptr<Chromium> browser, WebPage& page, const PageSize& size);
    ~ChromiumPage() override;

    bool Ready() const override { return m_windowFailed || (!m_windows.empty() && m_windows.front().ready); }
    void Load(const std::string& address) override;
    /// Closes all windows that pages have opened, and reloads the WebPage's own window.
    void Reload() override;
    void Stop() override;
    void GoBack() override;
    bool CanGoBack() const override;
    std::string Address() const override;
    void Resize(const PageSize& size) override;
    void Show(bool shown) override;
    bool UpdateTexture(Asset<Texture>& picture) override;
    void SendPointer(const PagePointer& pointer) override;
    void SendKey(const ui::KeyEvent& key) override;
    void SendText(const std::string& text) override;
    bool IsEditing() const override { return !m_windows.empty() && m_windows.back().hasTextFocus; }

    // --- Called by Chromium

    /// Returns true if this class handles the event `method`, so that its message has to be parsed. Can be
    /// called from any thread.
    static bool HandlesEvent(std::string_view method);
    void OnEvent(const std::string& session, const std::string& method, const JsonData& parameters);
    /// Accepts or refuses a suspended window that the page in the window `opener` has opened. Returns false
    /// if `opener` isn't one of this object's windows.
    bool OnOpened(const std::string& opener, const std::string& target, const std::string& session);
    void OnClosed(const std::string& session);
    void OnBrowserLost();

private:
    struct Window {
        std::string target, session;
        /// The page's address as the browser knows it (see pages::ToBrowserAddress()).
        std::string address;
        /// IDs of the browser's history entries to which GoBack() can go.
        std::vector<int> earlierEntries;
        /// `ready`: the window can load addresses. `failed`: its address couldn't be loaded, or its page has
        /// crashed. `hasTextFocus`: a text field has the focus. `sendsPictures`: the browser sends pictures
        /// of the window.
        bool ready = false, failed = false, hasTextFocus = false, sendsPictures = false;
        /// Whether the page may open another window now, because the user has pressed something.
        bool mayOpenWindow = false;
        /// False while the window still shows the empty page with which it was opened.
        bool hasPage = false;
    };

    void OpenWindow();
    void RequestWindow(const std::string& contextId);
    void OnOwnWindowOpened(const std::string& target, const std::string& session);
    void CloseWindow(const Window& window);
    void SetUpWindow(const std::string& target, const std::string& session);
    void ApplySize(const Window& window);
    void UpdateScreencasts();
    void Acknowledge(const Screencast::Arrived& arrived);
    void FetchLastPicture();
    void Navigate();
    void Fail(const std::string& address);
    void FailInNextFrame(const std::string& address);
    void Call(std::string_view method, JsonData parameters = {}, Chromium::Answer answer = {});
    void SendTouch(const PagePointer& pointer);
    void SendMouse(const PagePointer& pointer);
    void SendShortcut(const ui::KeyEvent& key);
    void CopySelection(bool deletesText);
    void SendCharacter(const std::string& text);
    void PressAndRelease(JsonData event);
    Window* Find(const std::string& session);

    static bool IsFromMainFrame(const Window& window, const JsonData& parameters);

    void OnNavigated(Window& window, const JsonData& parameters);
    void OnMovedWithin(Window& window, const JsonData& parameters);
    void OnLoaded(Window& window, const JsonData& parameters);
    void OnNavigationRequested(Window& window, const JsonData& parameters);
    void OnOpening(Window& window, const JsonData& parameters);
    void OnDialog(Window& window, const JsonData& parameters);
    void OnCrashed(Window& window, const JsonData& parameters);
    void OnRequestPaused(Window& window, const JsonData& parameters);
    void OnTextFocusChanged(Window& window, const JsonData& parameters);
    void SendShippedFile(const Window& window, const std::string& request, const std::string& address);
    void ReadHistory(const std::string& session);

    struct Event {
        std::string_view method;
        void (ChromiumPage::*handle)(Window&, const JsonData&);
    };
    static const Event Events[];

    std::shared_ptr<Chromium> m_browser;
    WebPage& m_page;
    PageSize m_size;
    std::shared_ptr<Screencast> m_screencast = std::make_shared<Screencast>();
    /// Passed to Chromium as the `owner` of this object's callbacks. It is destroyed together with this
    /// object, which cancels the callbacks.
    std::shared_ptr<char> m_callbackOwner = std::make_shared<char>();
    /// The first one is the WebPage's own window, the last one is the topmost.
    std::vector<Window> m_windows;
    /// Address to load as soon as there is a window. Kept if no window can be opened, so that Reload() can
    /// try again.
    std::string m_pendingAddress;
    /// `m_isOpeningWindow`: the browser is opening the WebPage's own window. `m_windowFailed`: it couldn't
    /// open that window, or has exited.
    bool m_shown = true, m_isOpeningWindow = false, m_windowFailed = false;
    static constexpr int NoScreencast = -1;
    /// `m_acknowledgement`: the message that acknowledges a picture. It contains the IDs of the screencast
    /// and of its window, so it is the same for all pictures of a screencast. `m_acknowledgedScreencast`: ID
    /// of that screencast; NoScreencast if the message has to be written anew.
    std::string m_acknowledgement;
    int m_acknowledgedScreencast = NoScreencast;
    /// `m_picturesWithoutPause`: number of pictures that have arrived without a pause between them.
    /// `m_nextPause`: time at which the next pause begins if no other picture arrives.
    int m_picturesWithoutPause = 0;
    std::chrono::steady_clock::time_point m_nextPause;
    /// True from a restart of the screencast by FetchLastPicture() until the next picture arrives.
    bool m_awaitsLastPicture = false;
};

}  // namespace engine
