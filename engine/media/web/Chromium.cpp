#include "engine/media/web/Chromium.h"

#include <unistd.h>

#include <algorithm>

#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/device/Device.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/device/Programs.h"
#include "engine/media/web/ChromiumPage.h"
#include "engine/media/web/Cookies.h"
#include "engine/media/web/PageAddress.h"
#include "engine/net/Url.h"

namespace engine {

JsonData Fields(std::initializer_list<std::pair<std::string_view, JsonData>> members) {
    JsonData object = JsonData::Object();
    for (const auto& [name, value] : members) object[name] = value;
    return object;
}

JsonData List(std::initializer_list<JsonData> elements) {
    JsonData list = JsonData::Array();
    for (const JsonData& element : elements) list.Add(element);
    return list;
}

namespace {

/// Returns a command that starts the browser with `command` and makes it trust an additional certificate
/// authority. The browser looks for such authorities in the home folder, so it gets a home folder of its own.
/// A shell script adds the authority there before it starts the browser, so that the client needn't wait.
std::vector<std::string> WithAuthority(const std::string& authority,
                                       const std::vector<std::string>& command) {
    if (!programs::Exists("certutil")) throw std::runtime_error("certutil is missing; install libnss3-tools");
    const std::string home = folders::Cache() + "/browser-home";
    // Remove the authority that an earlier run has added.
    files::Remove(home);
    files::CreateFolder(home + "/.pki/nssdb");
    constexpr const char* Script =
        R"(certutil -A -d "sql:$HOME/.pki/nssdb" -n extra -t C,, -i "$0"; exec "$@")";
    // The script gets the authority's file as $0 and the browser's command as $@.
    std::vector<std::string> scriptCommand = {"env", "HOME=" + home, "sh", "-c", Script, authority};
    scriptCommand.insert(scriptCommand.end(), command.begin(), command.end());
    return scriptCommand;
}

/// Returns whether the message has to be parsed, because it is an answer to Chromium::Call() or an event with
/// a handler. A page can cause any number of other messages, and parsing takes time.
bool HasHandler(std::string_view message) {
    // The browser's answers to Chromium::Send()
    constexpr std::string_view IgnoredAnswer = R"({"id":0,)";
    if (message.starts_with(IgnoredAnswer)) return false;

    constexpr std::string_view EventBegin = R"({"method":")";
    const bool isEvent = message.starts_with(EventBegin);
    if (!isEvent) return true;
    const std::string_view rest = message.substr(EventBegin.size());
    const std::string_view method = rest.substr(0, rest.find('"'));
    return method.starts_with("Target.") || ChromiumPage::HandlesEvent(method);
}

}  // namespace

Chromium::~Chromium() { End(); }

// --- The process

/// Returns the command that starts the browser: the program, then its arguments.
std::vector<std::string> Chromium::CommandLine() const {
    std::vector<std::string> command = {m_program, "--remote-debugging-pipe", "--disable-breakpad",
                                        "--user-data-dir=" + folders::Cache() + "/browser"};
    if (const std::string& locale = Device::Get().locale; !locale.empty())
        command.push_back("--accept-lang=" + ReplaceAll(locale, "_", "-"));
    // The browser's sandbox doesn't work for root.
    if (geteuid() == 0) command.push_back("--no-sandbox");
    if (const std::string& authority = Settings::Get().authority; !authority.empty())
        CatchAndLog("Can't make the browser trust the certificate authority of --authority",
                    [&] { command = WithAuthority(authority, command); });
    return command;
}

bool Chromium::Start() {
    if (m_pipe) return true;
    if (m_ended) return false;

    const bool hasStarted = CatchAndLog("Can't start the browser, so there are no web pages", [this] {
        const auto onMessage = [this](std::string_view message) { Receive(message); };
        m_pipe = std::make_unique<BrowserPipe>(CommandLine(), onMessage);
    });
    if (!hasStarted) return false;

    // Suspend new windows until OnAttached() has accepted or refused them.
    Call({}, "Target.setAutoAttach",
         Fields({{"autoAttach", true}, {"waitForDebuggerOnStart", true}, {"flatten", true}}));
    return true;
}

void Chromium::End() {
    m_ended = true;
    // This ends the browser process.
    m_pipe = nullptr;
    // Drop the callbacks of Call(), RunLater() and WhenStoreReady().
    m_calls.clear();
    m_delayedActions.clear();
    for (Store& store : m_stores) store = {};
}

/// Cleans up after the browser process has exited by itself, and notifies all pages.
void Chromium::OnExited() {
    m_pipe = nullptr;
    m_calls.clear();
    m_unansweredOpenings = 0;
    m_unclaimedWindows.clear();
    // Keep the stores' cookies, which a restarted process gets again.
    for (Store& store : m_stores) {
        store.contextId.clear();
        store.unansweredCalls = 0;
        store.waiting.clear();
    }
    m_pagesBySession.clear();
    {
        std::lock_guard lock(m_mutex);
        m_inbox.clear();
        m_screencasts.clear();
    }

    // Iterate over a copy, since event handlers may create or destroy pages.
    for (ChromiumPage* page : std::vector(m_allPages)) {
        const bool stillExists = std::find(m_allPages.begin(), m_allPages.end(), page) != m_allPages.end();
        if (stillExists) page->OnBrowserLost();
    }
}

// --- Calls

void Chromium::Call(const std::string& session, std::string_view method, JsonData parameters,
                    std::weak_ptr<void> owner, Answer answer) {
    if (!m_pipe) return;
    ++m_lastCall;
    JsonData message = Fields({{"id", m_lastCall}, {"method", method}});
    if (!parameters.IsNone()) message["params"] = std::move(parameters);
    if (!session.empty()) message["sessionId"] = session;
    if (answer) {
        // Now, `owner` is expired only if none was passed. Later, it may also be because it was destroyed.
        const bool hasOwner = !owner.expired();
        m_calls[m_lastCall] = {.owner = std::move(owner), .hasOwner = hasOwner, .answer = std::move(answer)};
    }
    m_pipe->Send(message.Write());
}

void Chromium::Send(std::string_view message) {
    if (m_pipe) m_pipe->Send(message);
}

void Chromium::RunLater(std::weak_ptr<void> owner, std::function<void()> action) {
    m_delayedActions.push_back([owner = std::move(owner), action = std::move(action)] {
        if (!owner.expired()) action();
    });
}

// --- Stores and their cookies

/// Does the same as Call() for the browser itself. Until the browser has answered, the store isn't ready, so
/// pages that use it wait before they load anything; see WhenStoreReady().
void Chromium::CallWhilePagesWait(Store& store, std::string_view method, JsonData parameters, Answer answer) {
    ++store.unansweredCalls;
    auto onAnswer = [&store, answer = std::move(answer)](const JsonData* result) {
        // Catch exceptions here, because the waiting pages must continue in any case.
        if (answer) CatchAndLog("Message from the browser", [&] { answer(result); });

        --store.unansweredCalls;
        if (store.unansweredCalls > 0) return;
        // The store is ready, so continue with what WhenStoreReady() has delayed.
        for (const auto& action : std::exchange(store.waiting, {})) action();
    };
    Call(/*session=*/{}, method, std::move(parameters), /*owner=*/{}, std::move(onAnswer));
}

/// Creates the store in the browser, which calls it a context, and sends all its cookies there.
void Chromium::CreateInBrowser(Store& store) {
    const auto onCreated = [this, &store](const JsonData* result) {
        if (!result) return;
        store.contextId = result->At("browserContextId").AsText();
        // Don't let pages write files to the user's computer.
        Call({}, "Browser.setDownloadBehavior",
             Fields({{"behavior", "deny"}, {"browserContextId", store.contextId}}));
        for (const JsonData& cookie : store.cookies) SendCookie(store, cookie);
    };
    CallWhilePagesWait(store, "Target.createBrowserContext", Fields({{"disposeOnDetach", true}}), onCreated);
}

void Chromium::SendCookie(Store& store, const JsonData& cookie) {
    CallWhilePagesWait(store, "Storage.setCookies",
                       Fields({{"browserContextId", store.contextId}, {"cookies", List({cookie})}}));
}

void Chromium::WhenStoreReady(WebStore which, std::weak_ptr<void> owner,
                              std::function<void(const std::string& contextId)> action) {
    Store& store = Get(which);
    // Create the store if the browser doesn't have it and isn't creating it already.
    const bool isMissing = store.contextId.empty() && store.unansweredCalls == 0;
    if (isMissing) CreateInBrowser(store);

    const bool isReady = store.unansweredCalls == 0;
    if (isReady) {
        action(store.contextId);
        return;
    }
    store.waiting.push_back([&store, owner = std::move(owner), action = std::move(action)] {
        if (!owner.expired()) action(store.contextId);
    });
}

/// Sets a cookie for all pages of a store. `cookie`: text as in a Set-Cookie header.
void Chromium::SetCookie(WebStore which, const std::string& address, const std::string& cookie) {
    const std::optional<JsonData> parsed = ParseCookie(address, cookie);
    if (!parsed) {
        LogWarning("Can't parse a cookie for {0}", WithoutSecrets(address));
        return;
    }

    Store& store = Get(which);
    std::erase_if(store.cookies, [&](const JsonData& other) { return IsSameCookie(other, *parsed); });
    store.cookies.push_back(*parsed);
    // If the store isn't in the browser yet, CreateInBrowser() sends the cookie.
    if (!store.contextId.empty()) SendCookie(store, *parsed);
}

void Chromium::ClearCookies(WebStore which) {
    Store& store = Get(which);
    store.cookies.clear();
    if (!store.contextId.empty())
        CallWhilePagesWait(store, "Storage.clearCookies", Fields({{"browserContextId", store.contextId}}));
}

/// Calls `take` with the cookies that a request to `address` would send; with none if no browser is running.
void Chromium::GetCookies(WebStore which, const std::string& address,
                          std::function<void(std::vector<WebCookie>)> take) {
    if (!Running()) {
        CallHook(take, std::vector<WebCookie>());
        return;
    }

    const auto onCookies = [address, take](const JsonData* result) {
        CallHook(take, result ? CookiesFor(address, result->At("cookies")) : std::vector<WebCookie>());
    };
    WhenStoreReady(which, weak_from_this(), [this, onCookies](const std::string& contextId) {
        Call(/*session=*/{}, "Storage.getCookies", Fields({{"browserContextId", contextId}}), /*owner=*/{},
             onCookies);
    });
}

// --- Pages

std::unique_ptr<BrowserPage> Chromium::Open(WebPage& page, const PageSize& size) {
    return std::make_unique<ChromiumPage>(shared_from_this(), page, size);
}

void Chromium::RegisterWindow(const std::string& session, ChromiumPage& page,
                              std::shared_ptr<Screencast> screencast) {
    m_pagesBySession[session] = &page;
    // BrowserPipe's thread also uses `m_screencasts`.
    std::lock_guard lock(m_mutex);
    m_screencasts[session] = std::move(screencast);
}

void Chromium::UnregisterWindow(const std::string& session) {
    m_pagesBySession.erase(session);
    std::lock_guard lock(m_mutex);
    m_screencasts.erase(session);
}

void Chromium::OpenWindow(JsonData parameters,
                          std::function<void(const std::string& target, const std::string& session)> take) {
    ++m_unansweredOpenings;
    const auto onCreated = [this, take](const JsonData* result) {
        // OnAttached() has already stored the new window's session in `m_unclaimedWindows`.
        const std::string target = result ? result->At("targetId").AsText() : "";
        const auto newWindow = m_unclaimedWindows.extract(target);

        // Once all calls of OpenWindow() are answered, close the windows that are left. They were opened by
        // Ctrl+clicks on links, which scripts can trigger as often as they like.
        --m_unansweredOpenings;
        if (m_unansweredOpenings == 0) {
            for (const auto& [other, session] : std::exchange(m_unclaimedWindows, {})) CloseWindow(other);
        }
        take(target, newWindow ? newWindow.mapped() : "");
    };
    Call(/*session=*/{}, "Target.createTarget", std::move(parameters), /*owner=*/{}, onCreated);
}

void Chromium::CloseWindow(const std::string& target) {
    Call({}, "Target.closeTarget", Fields({{"targetId", target}}));
}

void Chromium::RefuseWindow(const std::string& target, const std::string& session) {
    // Resume the window before closing it. Otherwise, the page that has opened the window stays suspended,
    // too. "Fetch.enable" holds back the window's requests meanwhile.
    Call(session, "Fetch.enable");
    Call(session, "Runtime.runIfWaitingForDebugger");
    CloseWindow(target);
}

// --- Messages from the browser

/// Called on BrowserPipe's thread for each message. Decodes pictures of pages at once, and keeps answers and
/// events that have a handler for Update().
void Chromium::Receive(std::string_view message) {
    if (const auto picture = PictureMessage::Read(message)) {
        AddPicture(*picture);
        return;
    }
    if (!HasHandler(message)) return;
    CatchAndLog("Message from the browser", [&] {
        JsonData parsed = JsonData::Parse(message);
        std::lock_guard lock(m_mutex);
        m_inbox.push_back(std::move(parsed));
    });
}

/// Passes a picture on to the Screencast of its window. Runs on BrowserPipe's thread.
void Chromium::AddPicture(const PictureMessage& picture) {
    std::shared_ptr<Screencast> screencast;
    {
        std::lock_guard lock(m_mutex);
        const auto found = m_screencasts.find(picture.session);
        if (found != m_screencasts.end()) screencast = found->second;
    }
    // Decode the picture without the lock, since this takes time.
    if (screencast) screencast->Add(picture);
}

/// Handles everything that has arrived from the browser since the last frame.
void Chromium::Update() {
    // Keep the browser alive during this function, since destroying a page may release it.
    const auto self = shared_from_this();
    for (const auto& action : std::exchange(m_delayedActions, {})) CatchAndLog("Web page", action);
    if (!m_pipe) return;

    // Check this before taking the messages, so that the last ones are handled before OnExited() is called.
    const bool hasExited = m_pipe->Ended();
    {
        std::lock_guard lock(m_mutex);
        m_delivering.swap(m_inbox);
    }
    for (const JsonData& message : m_delivering)
        CatchAndLog("Message from the browser", [&] { HandleMessage(message); });
    m_delivering.clear();

    // A handler may have called End() meanwhile.
    if (hasExited && m_pipe) OnExited();
}

/// Passes an answer on to its caller, and an event on to the page whose window it's from.
void Chromium::HandleMessage(const JsonData& message) {
    // Only answers have an ID. All other messages are events.
    if (const JsonData* id = message.GetValue("id")) {
        HandleAnswer(id->AsInt(), message.GetValue("result"));
        return;
    }

    const std::string& method = message.At("method").AsText();
    const JsonData& parameters = message.At("params");
    if (method == "Target.attachedToTarget") {
        OnAttached(parameters);
        return;
    }

    // When a window has been closed, the browser itself reports this. So its session is in the parameters.
    const bool isClosed = method == "Target.detachedFromTarget";
    const JsonData& source = isClosed ? parameters : message;
    const auto found = m_pagesBySession.find(source.GetValue("sessionId", ""));
    if (found == m_pagesBySession.end()) return;

    // Copy both, since the page may remove this entry.
    const auto [session, page] = *found;
    if (isClosed)
        page->OnClosed(session);
    else
        page->OnEvent(session, method, parameters);
}

/// Passes the answer to the Call() with this ID on to its caller. `result` is null if the call has failed.
void Chromium::HandleAnswer(int id, const JsonData* result) {
    const auto call = m_calls.extract(id);
    // Calls without a callback aren't in `m_calls`.
    if (!call) return;
    const Pending& pending = call.mapped();
    const bool isOwnerDestroyed = pending.hasOwner && pending.owner.expired();
    if (!isOwnerDestroyed) pending.answer(result);
}

/// Decides what happens to a new window or worker, which the browser has suspended.
void Chromium::OnAttached(const JsonData& parameters) {
    const std::string& session = parameters.At("sessionId").AsText();
    const JsonData& target = parameters.At("targetInfo");
    const std::string& id = target.At("targetId").AsText();
    const std::string opener = target.GetValue("openerId", "");

    const bool isWindow = target.GetValue("type", "") == "page";
    if (!isWindow) {
        // Let the worker run, but don't receive its events.
        Call(session, "Runtime.runIfWaitingForDebugger");
        Call({}, "Target.detachFromTarget", Fields({{"sessionId", session}}));
    } else if (!opener.empty()) {
        // A page has opened the window. The ChromiumPage to which that page belongs decides.
        for (const auto& [other, page] : m_pagesBySession) {
            const bool isDecided = page->OnOpened(opener, id, session);
            // OnOpened() may have changed the map, so don't continue the loop.
            if (isDecided) return;
        }
        RefuseWindow(id, session);
    } else if (m_unansweredOpenings > 0) {
        // This may be the window of a call of OpenWindow(), which finds that out when the call is answered.
        m_unclaimedWindows[id] = session;
    } else {
        // The window was opened by a Ctrl+click on a link. Close it, since scripts can trigger such clicks as
        // often as they like. No page is suspended with it, so RefuseWindow() isn't needed.
        CloseWindow(id);
    }
}

}  // namespace engine
