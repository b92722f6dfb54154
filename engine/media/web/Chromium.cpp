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

namespace {

/// Returns a command that starts the browser with `command` and makes it trust an additional certificate
/// authority. The browser looks for such authorities in the home folder, so it gets a home folder of its own.
/// A shell script adds the authority there before it starts the browser, so that the client needn't wait.
std::vector<std::string> WithAuthority(const std::string& authority,
                                       const std::vector<std::string>& command) {
    if (!programs::Exists("certutil")) throw std::runtime_error("certutil is missing; install libnss3-tools");
    const std::string home = folders::Cache() + "/browser-home";
    files::Remove(home);
    files::CreateFolder(home + "/.pki/nssdb");
    constexpr const char* Script =
        R"(certutil -A -d "sql:$HOME/.pki/nssdb" -n extra -t C,, -i "$0"; exec "$@")";
    // The script gets the authority's file as $0 and the browser's command as $@.
    std::vector<std::string> extended = {"env", "HOME=" + home, "sh", "-c", Script, authority};
    extended.insert(extended.end(), command.begin(), command.end());
    return extended;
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
    m_pipe = nullptr;
    m_calls.clear();
    m_later.clear();
    for (Store& store : m_stores) store = {};
}

/// Cleans up after the browser process has exited by itself, and notifies all pages.
void Chromium::OnExited() {
    m_pipe = nullptr;
    m_calls.clear();
    m_opening = 0;
    m_unclaimed.clear();
    // Keep the stores' cookies, which a restarted process gets again.
    for (Store& store : m_stores) {
        store.context.clear();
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
        // An owner that was never passed must be told from one that is destroyed before the answer comes.
        const bool hasOwner = !owner.expired();
        m_calls[m_lastCall] = {.owner = std::move(owner), .hasOwner = hasOwner, .answer = std::move(answer)};
    }
    m_pipe->Send(message.Write());
}

void Chromium::Send(std::string_view message) {
    if (m_pipe) m_pipe->Send(message);
}

void Chromium::RunLater(std::weak_ptr<void> owner, std::function<void()> action) {
    m_later.push_back([owner = std::move(owner), action = std::move(action)] {
        if (!owner.expired()) action();
    });
}

// --- Stores and their cookies

void Chromium::CallForStore(Store& store, std::string_view method, JsonData parameters, Answer answer) {
    ++store.unansweredCalls;
    auto onAnswer = [&store, answer = std::move(answer)](const JsonData* result) {
        // Catch exceptions here, because the waiting pages must continue in any case.
        if (answer) CatchAndLog("Message from the browser", [&] { answer(result); });

        --store.unansweredCalls;
        if (store.unansweredCalls > 0) return;
        for (const auto& action : std::exchange(store.waiting, {})) action();
    };
    Call({}, method, std::move(parameters), {}, std::move(onAnswer));
}

/// Creates the store in the browser, and sends all its cookies there.
void Chromium::MakeContext(Store& store) {
    const auto onCreated = [this, &store](const JsonData* result) {
        if (!result) return;
        store.context = result->At("browserContextId").AsText();
        Call({}, "Browser.setDownloadBehavior",
             Fields({{"behavior", "deny"}, {"browserContextId", store.context}}));
        for (const JsonData& cookie : store.cookies) SendCookie(store, cookie);
    };
    CallForStore(store, "Target.createBrowserContext", Fields({{"disposeOnDetach", true}}), onCreated);
}

void Chromium::SendCookie(Store& store, const JsonData& cookie) {
    JsonData list = JsonData::Array();
    list.Add(cookie);
    CallForStore(store, "Storage.setCookies",
                 Fields({{"browserContextId", store.context}, {"cookies", list}}));
}

void Chromium::WhenStoreReady(WebStore which, std::weak_ptr<void> owner,
                              std::function<void(const std::string& context)> action) {
    Store& store = Get(which);
    // Create the store if the browser doesn't have it and isn't creating it already.
    const bool isMissing = store.context.empty() && store.unansweredCalls == 0;
    if (isMissing) MakeContext(store);

    const bool isReady = store.unansweredCalls == 0;
    if (isReady) {
        action(store.context);
        return;
    }
    store.waiting.push_back([&store, owner = std::move(owner), action = std::move(action)] {
        if (!owner.expired()) action(store.context);
    });
}

void Chromium::SetCookie(WebStore which, const std::string& address, const std::string& cookie) {
    const std::optional<JsonData> parsed = ParseCookie(address, cookie);
    if (!parsed) {
        LogWarning("Can't parse a cookie for {0}", WithoutSecrets(address));
        return;
    }

    Store& store = Get(which);
    std::erase_if(store.cookies, [&](const JsonData& other) { return IsSameCookie(other, *parsed); });
    store.cookies.push_back(*parsed);
    // If the store isn't in the browser yet, MakeContext() sends the cookie.
    if (!store.context.empty()) SendCookie(store, *parsed);
}

void Chromium::ClearCookies(WebStore which) {
    Store& store = Get(which);
    store.cookies.clear();
    if (!store.context.empty())
        CallForStore(store, "Storage.clearCookies", Fields({{"browserContextId", store.context}}));
}

void Chromium::GetCookies(WebStore which, const std::string& address,
                          std::function<void(std::vector<WebCookie>)> take) {
    if (!Running()) {
        CallHook(take, std::vector<WebCookie>());
        return;
    }

    const auto onCookies = [address, take](const JsonData* result) {
        CallHook(take, result ? CookiesFor(address, result->At("cookies")) : std::vector<WebCookie>());
    };
    WhenStoreReady(which, weak_from_this(), [this, onCookies](const std::string& context) {
        Call({}, "Storage.getCookies", Fields({{"browserContextId", context}}), {}, onCookies);
    });
}

// --- Pages

std::unique_ptr<BrowserPage> Chromium::Open(WebPage& page, const PageSize& size) {
    return std::make_unique<ChromiumPage>(shared_from_this(), page, size);
}

void Chromium::RegisterWindow(const std::string& session, ChromiumPage& page,
                              std::shared_ptr<Screencast> screencast) {
    m_pagesBySession[session] = &page;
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
    ++m_opening;
    const auto onCreated = [this, take](const JsonData* result) {
        // OnAttached() has already stored the new window's session.
        const std::string target = result ? result->At("targetId").AsText() : "";
        const auto claimed = m_unclaimed.extract(target);

        // Once all calls are answered, the windows that are left belong to none of them: they were opened by
        // Ctrl+clicks on links. Close them, since scripts can trigger such clicks as often as they like.
        --m_opening;
        if (m_opening == 0) {
            for (const auto& [other, session] : std::exchange(m_unclaimed, {})) CloseWindow(other);
        }
        take(target, claimed ? claimed.mapped() : "");
    };
    Call({}, "Target.createTarget", std::move(parameters), {}, onCreated);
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

void Chromium::Update() {
    // Keep the browser alive during this function, since destroying a page may release it.
    const auto self = shared_from_this();
    for (const auto& action : std::exchange(m_later, {})) CatchAndLog("Web page", action);
    if (!m_pipe) return;

    // Ask this before taking the messages, so that the last ones are handled before OnExited() is called.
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

void Chromium::HandleAnswer(int id, const JsonData* result) {
    const auto call = m_calls.extract(id);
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
    } else if (m_opening > 0) {
        // This may be the window of a call of OpenWindow(), which finds that out when the call is answered.
        m_unclaimed[id] = session;
    } else {
        // The window was opened by a Ctrl+click on a link. Close it, since scripts can trigger such clicks as
        // often as they like.
        CloseWindow(id);
    }
}

}  // namespace engine
