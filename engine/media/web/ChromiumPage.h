#pragma once

#include <chrono>

#include "engine/media/web/Chromium.h"

namespace engine {

/// One WebPage's place in the browser: a window, and above it those that its pages open.
///
/// The uppermost one is seen and used. A page gets a further one only when the user has pressed something,
/// and only while it's seen itself.
class ChromiumPage : public BrowserPage {
public:
    ChromiumPage(std::shared_ptr<Chromium> browser, WebPage& page, const PageSize& size);
    ~ChromiumPage() override;

    bool Ready() const override { return m_failed || (!m_windows.empty() && m_windows.front().ready); }
    void Load(const std::string& address) override;
    /// Also the way back from a page that another one has opened.
    void Reload() override;
    void Stop() override;
    void GoBack() override;
    bool CanGoBack() const override;
    std::string Address() const override;
    void Resize(const PageSize& size) override;
    void Show(bool shown) override;
    bool TakePicture(Asset<Texture>& picture) override;
    void Point(const PagePointer& pointer) override;
    void Press(const ui::KeyEvent& key) override;
    void Type(const std::string& text) override;
    bool Editing() const override { return !m_windows.empty() && m_windows.back().editing; }

    // --- From the browser

    /// Whether an event is worth being read at all. From any thread.
    static bool Hears(std::string_view method);
    void OnEvent(const std::string& session, const std::string& method, const JsonData& parameters);
    /// A page has opened a window, which stands still. False when the page isn't one of these.
    bool OnOpened(const std::string& opener, const std::string& target, const std::string& session);
    void OnClosed(const std::string& session);
    void OnBrowserLost();

private:
    struct Window {
        std::string target, session;
        /// As the browser has it.
        std::string address;
        /// Earlier pages that one can go back to, by the browser's number.
        std::vector<int> back;
        bool ready = false, failed = false, editing = false, casting = false;
        /// The user has pressed something for which it opens a window of its own.
        bool opening = false;
        /// It has more to show than the empty page that it began with.
        bool filled = false;
    };

    void OpenWindow();
    void CloseWindow(const Window& window);
    void SetUp(const std::string& target, const std::string& session);
    void ApplySize(const Window& window);
    /// Pictures come from the uppermost window alone.
    void Cast();
    void CatchUp();
    /// To what is wished for, when there is a window for it.
    void Navigate();
    void Fail(const std::string& address);
    void FailLater(const std::string& address);
    /// Asks the uppermost window.
    void Call(std::string_view method, JsonData parameters = {}, Chromium::Answer answer = {});
    void PressAndRelease(JsonData event);
    Window* Find(const std::string& session);

    void OnNavigated(Window& window, const JsonData& parameters);
    void OnMovedWithin(Window& window, const JsonData& parameters);
    void OnLoaded(Window& window, const JsonData& parameters);
    void OnRequested(Window& window, const JsonData& parameters);
    void OnOpening(Window& window, const JsonData& parameters);
    void OnDialog(Window& window, const JsonData& parameters);
    void OnCrashed(Window& window, const JsonData& parameters);
    void OnPaused(Window& window, const JsonData& parameters);
    void OnTold(Window& window, const JsonData& parameters);
    void Answer(const Window& window, const std::string& request, const std::string& address);
    void ReadHistory(const std::string& session);

    struct Event {
        std::string_view method;
        void (ChromiumPage::*handle)(Window&, const JsonData&);
    };
    static const Event Events[];

    std::shared_ptr<Chromium> m_browser;
    WebPage& m_page;
    PageSize m_size;
    std::shared_ptr<Screencast> m_cast = std::make_shared<Screencast>();
    /// Callbacks end with it.
    std::shared_ptr<char> m_life = std::make_shared<char>();
    std::vector<Window> m_windows;
    /// What is to be loaded as soon as there is a window; what failed for want of one.
    std::string m_wish;
    bool m_shown = true, m_opening = false, m_failed = false;
    /// Tells the browser that a picture has been taken.
    std::string m_thanks;
    int m_thanksCast = -1;
    /// How many pictures have come without a pause between them, and when the next one would be too late for
    /// that.
    int m_inARow = 0;
    std::chrono::steady_clock::time_point m_movedUntil;
    bool m_catchesUp = false;
};

}  // namespace engine
