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

/// The installed Chromium, a process without a screen that is told what to do over a pipe.
///
/// It starts with the first page. Should it end, all pages fail, and the next Load starts it anew. What it
/// says is read on the pipe's thread and waits there for Step().
class Chromium : public Browser, public std::enable_shared_from_this<Chromium> {
public:
    explicit Chromium(std::string program = "chromium-headless-shell") : m_program(std::move(program)) {}
    ~Chromium() override;

    std::unique_ptr<BrowserPage> Open(WebPage& page, const PageSize& size) override;
    void SetCookie(WebStore store, const std::string& address, const std::string& cookie) override;
    void ClearCookies(WebStore store) override;
    void GetCookies(WebStore store, const std::string& address,
                    std::function<void(std::vector<WebCookie>)> take) override;
    void Step() override;
    /// For good: what pages ask for afterwards goes nowhere.
    void End();

    // --- For its pages

    /// Starts the process when there is none. False, with a log line, when it can't.
    bool Start();
    bool Running() const { return m_pipe != nullptr; }

    /// Asks for something. The answer's result comes in a later Step, none for a failure, and not at all once
    /// the owner is gone. An empty session is the browser itself.
    using Answer = std::function<void(const JsonData* result)>;
    void Call(const std::string& session, std::string_view method, JsonData parameters = {},
              std::weak_ptr<void> owner = {}, Answer answer = {});
    /// For what is sent in every frame: a whole message whose number is 0. No answer comes.
    void Send(std::string_view message);
    /// In the next step, unless the owner is gone.
    void Later(std::weak_ptr<void> owner, std::function<void()> action);
    /// Once the store is there and has all its cookies; gives the browser's name for it.
    void WhenSettled(WebStore store, std::weak_ptr<void> owner,
                     std::function<void(const std::string& context)> action);

    /// Every page is known from its beginning to its end: should the process end, all hear of it.
    void Add(ChromiumPage& page) { m_all.push_back(&page); }
    void Remove(ChromiumPage& page) { std::erase(m_all, &page); }
    /// Events of the session go to the page, and its pictures to the cast.
    void Join(const std::string& session, ChromiumPage& page, std::shared_ptr<Screencast> cast);
    void Leave(const std::string& session);
    /// Opens a window that no page has asked for. Gives its target and session; none when there is no window.
    void OpenWindow(JsonData parameters,
                    std::function<void(const std::string& target, const std::string& session)> take);
    void CloseWindow(const std::string& target);
    /// Closes a window that a page has just opened and that stands still. It asks nobody for anything.
    void Refuse(const std::string& target, const std::string& session);

private:
    struct Store {
        std::string context;
        /// Calls that have to be answered before a page may load.
        int unsettled = 0;
        std::vector<std::function<void()>> waiting;
        /// All that were set, for the next process.
        std::vector<JsonData> cookies;
    };
    struct Pending {
        std::weak_ptr<void> owner;
        bool owned = false;
        Answer answer;
    };

    std::vector<std::string> Command() const;
    Store& Get(WebStore store) { return m_stores[static_cast<size_t>(store)]; }
    void MakeContext(Store& store);
    void HandOver(Store& store, const JsonData& cookie);
    /// Like Call, and holds back what waits for the store.
    void Settle(Store& store, std::string_view method, JsonData parameters, Answer answer = {});

    /// On the pipe's thread.
    void Receive(std::string_view message);
    void Deliver(const JsonData& message);
    void OnAttached(const JsonData& parameters);
    void Lose();

    std::string m_program;
    std::unique_ptr<BrowserPipe> m_pipe;
    bool m_over = false;
    Store m_stores[2];
    int m_lastCall = 0;
    std::unordered_map<int, Pending> m_calls;
    std::vector<std::function<void()>> m_later;
    std::vector<ChromiumPage*> m_all;
    /// By session.
    std::map<std::string, ChromiumPage*> m_pages;
    /// How many windows of ours are being opened. Meanwhile nobody knows whose those without an opener are:
    /// their sessions, by target.
    int m_opening = 0;
    std::map<std::string, std::string> m_unclaimed;

    std::mutex m_mutex;
    std::vector<JsonData> m_inbox, m_delivering;
    std::map<std::string, std::shared_ptr<Screencast>, std::less<>> m_casts;
};

/// An object of these members.
JsonData Fields(std::initializer_list<std::pair<std::string_view, JsonData>> members);

}  // namespace engine
