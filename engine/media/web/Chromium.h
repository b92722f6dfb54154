#pragma once

#include <map>
#include <optional>
#include <unordered_map>

#include "engine/base/JsonData.h"
#include "engine/media/web/Browser.h"
#include "engine/media/web/BrowserPipe.h"
#include "engine/media/web/Screencast.h"

namespace engine {

class ChromiumPage;

/// Runs the installed Chromium without a screen, and controls it over a pipe.
///
/// The process starts with the first page. If it exits, all pages fail, and the next Load() starts it again.
/// The pipe's thread reads messages from the browser and keeps them until Update() handles them.
class Chromium : public Browser, public std::enable_shared_from_this<Chromium> {
public:
    explicit Chromium(std::string program = "chromium-headless-shell") : m_program(std::move(program)) {}
    ~Chromium() override;

    std::unique_ptr<BrowserPage> Open(WebPage& page, const PageSize& size) override;
    void SetCookie(WebStore store, const std::string& address, const std::string& cookie) override;
    void ClearCookies(WebStore store) override;
    void GetCookies(WebStore store, const std::string& address,
                    std::function<void(std::vector<WebCookie>)> take) override;
    void Update() override;
    /// Ends the browser for good. Pages can't load anything afterwards. Callbacks that are still waiting are
    /// never called.
    void End();

    // --- Used by ChromiumPage

    /// Starts the browser process if it isn't running. If that fails, logs the error and returns false. Also
    /// returns false after End().
    bool Start();
    bool Running() const { return m_pipe != nullptr; }

    /// Callback for the answer to a Call(). `result` is null if the call has failed.
    using Answer = std::function<void(const JsonData* result)>;
    /// Calls a method of the browser's remote-debugging interface, such as "Page.reload". `session` selects a
    /// window; if it's empty, the call is for the browser itself. `answer` is called in a later Update(),
    /// unless `owner` has been destroyed by then.
    void Call(const std::string& session, std::string_view method, JsonData parameters = {},
              std::weak_ptr<void> owner = {}, Answer answer = {});
    /// Sends a message that is complete JSON text. For messages that are sent in every frame, this is faster
    /// than Call(). Its "id" must be 0; the browser's answer is ignored.
    void Send(std::string_view message);
    /// Calls `action` in the next Update(), unless `owner` has been destroyed by then.
    void RunLater(std::weak_ptr<void> owner, std::function<void()> action);
    /// Calls `action` when the browser has created this cookie store and received all its cookies; at once if
    /// that has already happened. Doesn't call it if `owner` is destroyed before that. `contextId`: the
    /// store's ID in the browser; empty if the browser couldn't create the store.
    void WhenStoreReady(WebStore store, std::weak_ptr<void> owner,
                        std::function<void(const std::string& contextId)> action);

    /// Adds a page, so that it is notified if the browser process exits. Every page calls this in its
    /// constructor.
    void Add(ChromiumPage& page) { m_allPages.push_back(&page); }
    void Remove(ChromiumPage& page) { std::erase(m_allPages, &page); }
    /// Until UnregisterWindow() is called, passes the events of the window `session` to `page`, and the
    /// pictures of this window to `screencast`.
    void RegisterWindow(const std::string& session, ChromiumPage& page,
                        std::shared_ptr<Screencast> screencast);
    void UnregisterWindow(const std::string& session);
    /// Opens a new window for the client, not for a page's script. Calls `take` with the window's two IDs:
    /// `target`, for CloseWindow(), and `session`, for Call(). If no window could be opened, `session` is
    /// empty.
    void OpenWindow(JsonData parameters,
                    std::function<void(const std::string& target, const std::string& session)> take);
    void CloseWindow(const std::string& target);
    /// Closes a window that a page has just opened. The window must still be suspended; it doesn't load
    /// anything before it closes.
    void RefuseWindow(const std::string& target, const std::string& session);

private:
    struct Store {
        /// The store's ID in the browser; empty until the browser has created it.
        std::string contextId;
        /// Number of calls that the browser has to answer before pages with this store may load.
        int unansweredCalls = 0;
        /// What WhenStoreReady() has to call when `unansweredCalls` is 0 again.
        std::vector<std::function<void()>> waiting;
        /// All cookies that were set by SetCookie(). A restarted process gets them again.
        std::vector<JsonData> cookies;
    };
    /// A Call() that the browser hasn't answered yet.
    struct Pending {
        std::weak_ptr<void> owner;
        /// Whether an owner was passed to Call(). Without one, `answer` is always called.
        bool hasOwner = false;
        Answer answer;
    };

    std::vector<std::string> CommandLine() const;
    Store& Get(WebStore store) { return m_stores[static_cast<size_t>(store)]; }
    void CreateInBrowser(Store& store);
    void SendCookie(Store& store, const JsonData& cookie);
    void CallWhilePagesWait(Store& store, std::string_view method, JsonData parameters, Answer answer = {});

    void Receive(std::string_view message);
    void AddPicture(const PictureMessage& picture);
    void HandleMessage(const JsonData& message);
    void HandleAnswer(int id, const JsonData* result);
    void OnAttached(const JsonData& parameters);
    void OnExited();

    std::string m_program;
    std::unique_ptr<BrowserPipe> m_pipe;
    /// Whether End() has been called.
    bool m_ended = false;
    Store m_stores[2];
    /// `m_lastCall`: ID of the last Call(). `m_calls`: all calls that have to be answered, by their IDs.
    int m_lastCall = 0;
    std::unordered_map<int, Pending> m_calls;
    /// Actions of RunLater() for the next Update().
    std::vector<std::function<void()>> m_delayedActions;
    std::vector<ChromiumPage*> m_allPages;
    /// Maps each window's session ID to the ChromiumPage that owns the window.
    std::map<std::string, ChromiumPage*> m_pagesBySession;
    /// `m_unansweredOpenings`: number of calls of OpenWindow() that the browser hasn't answered yet.
    /// `m_unclaimedWindows`: new windows that may belong to these calls; maps each window's target ID to its
    /// session ID.
    int m_unansweredOpenings = 0;
    std::map<std::string, std::string> m_unclaimedWindows;

    /// Protects `m_inbox` and `m_screencasts`.
    std::mutex m_mutex;
    /// `m_inbox`: messages for the next Update(). `m_delivering`: messages that Update() is handling.
    std::vector<JsonData> m_inbox, m_delivering;
    /// Where to put the pictures of each window, by its session ID.
    std::map<std::string, std::shared_ptr<Screencast>, std::less<>> m_screencasts;
};

/// Returns a JSON object with these members.
JsonData Fields(std::initializer_list<std::pair<std::string_view, JsonData>> members);
/// Returns a JSON array with these elements.
JsonData List(std::initializer_list<JsonData> elements);

}  // namespace engine
