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
    std::vector<std::string> whole = {"env", "HOME=" + home, "sh", "-c", Script, authority};
    whole.insert(whole.end(), command.begin(), command.end());
    return whole;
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
    if (m_over) return false;
    const bool started = CatchAndLog("Can't start the browser, so there are no web pages", [this] {
        m_pipe = std::make_unique<BrowserPipe>(CommandLine(),
                                               [this](std::string_view message) { Receive(message); });
    });
    if (!started) return false;
    // Suspend new windows until OnAttached() has accepted or refused them.
    Call({}, "Target.setAutoAttach",
         Fields({{"autoAttach", true}, {"waitForDebuggerOnStart", true}, {"flatten", true}}));
    return true;
}

void Chromium::End() {
    m_over = true;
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
    for (Store& store : m_stores) {
        store.context.clear();
        store.unsettled = 0;
        store.waiting.clear();
    }
    m_pages.clear();
    {
        std::lock_guard lock(m_mutex);
        m_inbox.clear();
        m_casts.clear();
    }
    for (ChromiumPage* page : std::vector(m_all)) {
        // Skip pages that the event handler of another page has destroyed.
        if (std::find(m_all.begin(), m_all.end(), page) != m_all.end()) page->OnBrowserLost();
    }
}

// --- Calls

void Chromium::Call(const std::string& session, std::string_view method, JsonData parameters,
                    std::weak_ptr<void> owner, Answer answer) {
    if (!m_pipe) return;
    JsonData message = Fields({{"id", ++m_lastCall}, {"method", method}});
    if (!parameters.IsNone()) message["params"] = std::move(parameters);
    if (!session.empty()) message["sessionId"] = session;
    if (answer) {
        const bool owned = !owner.expired();
        m_calls[m_lastCall] = {std::move(owner), owned, std::move(answer)};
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
    ++store.unsettled;
    Call({}, method, std::move(parameters), {}, [&store, answer = std::move(answer)](const JsonData* result) {
        if (answer) CatchAndLog("Message from the browser", [&] { answer(result); });
        if (--store.unsettled > 0) return;
        for (const auto& action : std::exchange(store.waiting, {})) action();
    });
}

void Chromium::MakeContext(Store& store) {
    CallForStore(store, "Target.createBrowserContext", Fields({{"disposeOnDetach", true}}),
                 [this, &store](const JsonData* result) {
                     if (!result) return;
                     store.context = result->At("browserContextId").AsText();
                     Call({}, "Browser.setDownloadBehavior",
                          Fields({{"behavior", "deny"}, {"browserContextId", store.context}}));
                     for (const JsonData& cookie : store.cookies) SendCookie(store, cookie);
                 });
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
    if (store.context.empty() && store.unsettled == 0) MakeContext(store);
    if (store.unsettled == 0) return action(store.context);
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
    if (!Running()) return CallHook(take, std::vector<WebCookie>());
    WhenStoreReady(which, weak_from_this(), [this, address, take](const std::string& context) {
        Call({}, "Storage.getCookies", Fields({{"browserContextId", context}}), {},
             [address, take](const JsonData* result) {
                 CallHook(take,
                          result ? CookiesFor(address, result->At("cookies")) : std::vector<WebCookie>());
             });
    });
}

// --- Pages

std::unique_ptr<BrowserPage> Chromium::Open(WebPage& page, const PageSize& size) {
    return std::make_unique<ChromiumPage>(shared_from_this(), page, size);
}

void Chromium::RegisterWindow(const std::string& session, ChromiumPage& page,
                              std::shared_ptr<Screencast> cast) {
    m_pages[session] = &page;
    std::lock_guard lock(m_mutex);
    m_casts[session] = std::move(cast);
}

void Chromium::UnregisterWindow(const std::string& session) {
    m_pages.erase(session);
    std::lock_guard lock(m_mutex);
    m_casts.erase(session);
}

void Chromium::OpenWindow(JsonData parameters,
                          std::function<void(const std::string& target, const std::string& session)> take) {
    ++m_opening;
    Call({}, "Target.createTarget", std::move(parameters), {}, [this, take](const JsonData* result) {
        const std::string target = result ? result->At("targetId").AsText() : "";
        const auto own = m_unclaimed.extract(target);
        if (--m_opening == 0) {
            for (const auto& [other, session] : std::exchange(m_unclaimed, {})) CloseWindow(other);
        }
        take(target, own ? own.mapped() : "");
    });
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
        std::shared_ptr<Screencast> cast;
        {
            std::lock_guard lock(m_mutex);
            const auto found = m_casts.find(picture->session);
            if (found != m_casts.end()) cast = found->second;
        }
        if (cast) cast->Add(*picture);
        return;
    }
    // Skip messages without a handler before they are parsed. A page can cause any number of them, and
    // parsing takes time.
    constexpr std::string_view event = R"({"method":")", ignored = R"({"id":0,)";
    if (message.starts_with(ignored)) return;
    if (message.starts_with(event)) {
        const std::string_view name = message.substr(event.size());
        const std::string_view method = name.substr(0, name.find('"'));
        if (!method.starts_with("Target.") && !ChromiumPage::HandlesEvent(method)) return;
    }
    CatchAndLog("Message from the browser", [&] {
        JsonData parsed = JsonData::Parse(message);
        std::lock_guard lock(m_mutex);
        m_inbox.push_back(std::move(parsed));
    });
}

void Chromium::Update() {
    // Keep the browser alive during this function, since destroying a page may release it.
    const auto self = shared_from_this();
    for (const auto& action : std::exchange(m_later, {})) CatchAndLog("Web page", action);
    if (!m_pipe) return;
    const bool ended = m_pipe->Ended();
    {
        std::lock_guard lock(m_mutex);
        m_delivering.swap(m_inbox);
    }
    for (const JsonData& message : m_delivering)
        CatchAndLog("Message from the browser", [&] { HandleMessage(message); });
    m_delivering.clear();
    if (ended && m_pipe) OnExited();
}

void Chromium::HandleMessage(const JsonData& message) {
    if (const JsonData* id = message.GetValue("id")) {
        const auto call = m_calls.extract(id->AsInt());
        if (!call || (call.mapped().owned && call.mapped().owner.expired())) return;
        return call.mapped().answer(message.GetValue("result"));
    }
    const std::string& method = message.At("method").AsText();
    const JsonData& parameters = message.At("params");
    if (method == "Target.attachedToTarget") return OnAttached(parameters);
    const bool left = method == "Target.detachedFromTarget";
    const auto page = m_pages.find((left ? parameters : message).GetValue("sessionId", ""));
    if (page == m_pages.end()) return;
    const std::string session = page->first;
    if (left)
        page->second->OnClosed(session);
    else
        page->second->OnEvent(session, method, parameters);
}

void Chromium::OnAttached(const JsonData& parameters) {
    const std::string& session = parameters.At("sessionId").AsText();
    const JsonData& target = parameters.At("targetInfo");
    const std::string& id = target.At("targetId").AsText();
    const std::string opener = target.GetValue("openerId", "");
    if (target.GetValue("type", "") != "page") {
        Call(session, "Runtime.runIfWaitingForDebugger");
        Call({}, "Target.detachFromTarget", Fields({{"sessionId", session}}));
    } else if (!opener.empty()) {
        for (const auto& [other, page] : m_pages) {
            if (page->OnOpened(opener, id, session)) return;
        }
        RefuseWindow(id, session);
    } else if (m_opening > 0) {
        m_unclaimed[id] = session;
    } else {
        // The window was opened by a Ctrl+click on a link. Close it, since scripts can trigger such clicks as
        // often as they like.
        CloseWindow(id);
    }
}

}  // namespace engine
