#include "engine/media/web/ChromiumPage.h"

#include <algorithm>
#include <cctype>
#include <cmath>

#include "engine/base/Crypto.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/media/web/PageAddress.h"
#include "engine/net/Url.h"
#include "engine/ui/Clipboard.h"

namespace engine {

using namespace std::chrono_literals;

namespace {

/// Maximum number of windows of a ChromiumPage. Without it, a page could open any number of them.
constexpr size_t MostWindows = 4;
constexpr double WheelStep = 100;
/// The browser sends a picture each time the page changes. `MostAhead`: number of unacknowledged pictures
/// after which it sends no more. `Pause`: if no picture arrives for this long, scrolling or an animation on
/// the page has ended.
constexpr int MostAhead = 2;
constexpr auto Pause = 150ms;

/// `Script` runs in every document, isolated from the page's own scripts. It tells the client whether a text
/// field has the focus. It also sets a style without which drop-down lists would be missing in the pictures
/// that the browser sends.
constexpr auto ClientWorld = "client", Teller = "tellClient";
constexpr auto Script = R"(
const style = new CSSStyleSheet();
style.replaceSync('select, ::picker(select) {appearance: base-select}');
document.adoptedStyleSheets.push(style);
const noText = '[type=button],[type=checkbox],[type=radio],[type=range],[type=submit],[type=reset],[type=file],[type=color],[type=image]';
const takesText = field =>
    field instanceof Element && (field.isContentEditable || field.matches(`textarea,input:not(${noText})`));
for (const type of ['focusin', 'focusout'])
    addEventListener(type, event => {
        // If another text field gets the focus, report only its focusin. After a "false" in between, the
        // client would stop sending keys to the page.
        if (type == 'focusout' && takesText(event.relatedTarget)) return;
        tellClient(String(type == 'focusin' && takesText(event.composedPath()[0])));
    }, true);
)";

struct Key {
    ui::KeyCode code;
    const char* name;
    int number;  // the key code that pages get
    const char* text = nullptr;
};
constexpr Key Keys[] = {
    {ui::KeyCode::Backspace, "Backspace", 8},  {ui::KeyCode::Tab, "Tab", 9},
    {ui::KeyCode::Return, "Enter", 13, "\r"},  {ui::KeyCode::KeypadEnter, "Enter", 13, "\r"},
    {ui::KeyCode::Escape, "Escape", 27},       {ui::KeyCode::End, "End", 35},
    {ui::KeyCode::Home, "Home", 36},           {ui::KeyCode::LeftArrow, "ArrowLeft", 37},
    {ui::KeyCode::UpArrow, "ArrowUp", 38},     {ui::KeyCode::RightArrow, "ArrowRight", 39},
    {ui::KeyCode::DownArrow, "ArrowDown", 40}, {ui::KeyCode::Delete, "Delete", 46}};

int Modifiers(uint32_t held) {
    return (held & ui::AltKey ? 1 : 0) | (held & ui::ControlKey ? 2 : 0) | (held & ui::CommandKey ? 4 : 0) |
           (held & ui::ShiftKey ? 8 : 0);
}

JsonData List(std::initializer_list<JsonData> elements) {
    JsonData list = JsonData::Array();
    for (const JsonData& element : elements) list.Add(element);
    return list;
}

/// Returns the value of a header, whose `name` must be in lower case; empty if there is no such header.
std::string Header(const JsonData& headers, std::string_view name) {
    for (const JsonData& header : headers.Elements()) {
        if (ToLower(header.GetValue("name", "")) == name) return header.GetValue("value", "");
    }
    return "";
}

}  // namespace

const ChromiumPage::Event ChromiumPage::Events[] = {
    {"Page.frameNavigated", &ChromiumPage::OnNavigated},
    {"Page.navigatedWithinDocument", &ChromiumPage::OnMovedWithin},
    {"Page.loadEventFired", &ChromiumPage::OnLoaded},
    {"Page.frameRequestedNavigation", &ChromiumPage::OnNavigationRequested},
    {"Page.windowOpen", &ChromiumPage::OnOpening},
    {"Page.javascriptDialogOpening", &ChromiumPage::OnDialog},
    {"Inspector.targetCrashed", &ChromiumPage::OnCrashed},
    {"Fetch.requestPaused", &ChromiumPage::OnRequestPaused},
    {"Runtime.bindingCalled", &ChromiumPage::OnEditingChanged},
};

ChromiumPage::ChromiumPage(std::shared_ptr<Chromium> browser, WebPage& page, const PageSize& size)
    : m_browser(std::move(browser)), m_page(page), m_size(size) {
    m_browser->Add(*this);
    OpenWindow();
}

ChromiumPage::~ChromiumPage() {
    m_browser->Remove(*this);
    for (const Window& window : m_windows) CloseWindow(window);
}

// --- Windows

void ChromiumPage::OpenWindow() {
    if (m_opening) return;
    m_failed = !m_browser->Start();
    if (m_failed) {
        if (!m_pendingAddress.empty()) FailLater(m_pendingAddress);
        return;
    }
    m_opening = true;
    m_browser->WhenStoreReady(m_page.store, m_life, [this](const std::string& context) {
        const JsonData window = Fields({{"url", "about:blank"},
                                        {"width", m_size.width},
                                        {"height", m_size.height},
                                        {"browserContextId", context}});
        const auto made = [this, browser = m_browser.get(), life = std::weak_ptr<char>(m_life)](
                              const std::string& target, const std::string& session) {
            if (life.expired()) {
                browser->CloseWindow(target);
                return;
            }
            m_opening = false;
            m_failed = session.empty();
            if (!m_failed)
                SetUpWindow(target, session);
            else if (!m_pendingAddress.empty())
                Fail(m_pendingAddress);
        };
        m_browser->OpenWindow(window, made);
    });
}

/// Closes a window without raising an event.
void ChromiumPage::CloseWindow(const Window& window) {
    m_browser->UnregisterWindow(window.session);
    m_browser->CloseWindow(window.target);
}

void ChromiumPage::SetUpWindow(const std::string& target, const std::string& session) {
    m_windows.push_back({.target = target, .session = session, .filled = !m_windows.empty()});
    m_browser->RegisterWindow(session, *this, m_cast);
    Call("Page.enable");
    Call("Runtime.enable");
    Call("Runtime.addBinding", Fields({{"name", Teller}, {"executionContextName", ClientWorld}}));
    Call("Page.addScriptToEvaluateOnNewDocument", Fields({{"source", Script}, {"worldName", ClientWorld}}));
    Call("Emulation.setFocusEmulationEnabled", Fields({{"enabled", true}}));
    // Intercept requests for shipped pages, to answer them here. Also intercept the responses for all
    // documents: a page can send a message by a redirect (see WebPage::MessageScheme), and there is no other
    // way to notice a redirect.
    Call(
        "Fetch.enable",
        Fields({{"patterns", List({Fields({{"urlPattern", *pages::ToBrowserAddress("streaming-assets://*")}}),
                                   Fields({{"urlPattern", "*"},
                                           {"resourceType", "Document"},
                                           {"requestStage", "Response"}})})}}));
    ApplySize(m_windows.back());
    UpdateScreencasts();
    // Load a page only after this last call has been answered, since everything above is in effect then.
    // Otherwise, the page's first events would be missed.
    Call("Runtime.runIfWaitingForDebugger", {}, [this, session](const JsonData*) {
        if (Window* window = Find(session)) window->ready = true;
        Navigate();
    });
}

void ChromiumPage::ApplySize(const Window& window) {
    const auto own = [&](int pixels) {
        return std::max(1, static_cast<int>(std::lround(static_cast<float>(pixels) / m_size.scale)));
    };
    m_browser->Call(window.session, "Emulation.setDeviceMetricsOverride",
                    Fields({{"width", own(m_size.width)},
                            {"height", own(m_size.height)},
                            {"deviceScaleFactor", m_size.scale},
                            {"scale", m_size.scale},
                            {"mobile", false},
                            {"dontSetVisibleSize", true}}));
    m_browser->Call(window.session, "Emulation.setVisibleSize",
                    Fields({{"width", m_size.width}, {"height", m_size.height}}));
}

void ChromiumPage::UpdateScreencasts() {
    for (Window& window : m_windows) {
        const bool casts = m_shown && &window == &m_windows.back();
        if (window.casting == casts) continue;
        window.casting = casts;
        if (casts)
            m_browser->Call(window.session, "Page.startScreencast",
                            Fields({{"format", "jpeg"}, {"quality", 90}}));
        else
            m_browser->Call(window.session, "Page.stopScreencast");
        m_ackCast = -1;
    }
}

bool ChromiumPage::OnOpened(const std::string& opener, const std::string& target,
                            const std::string& session) {
    const auto from = std::find_if(m_windows.begin(), m_windows.end(),
                                   [&](const Window& window) { return window.target == opener; });
    if (from == m_windows.end()) return false;
    const bool wanted = std::exchange(from->opening, false);
    if (wanted && &*from == &m_windows.back() && m_windows.size() < MostWindows) {
        SetUpWindow(target, session);
    } else {
        LogInfo("A web page tried to open another window, which was refused");
        m_browser->RefuseWindow(target, session);
    }
    return true;
}

void ChromiumPage::OnClosed(const std::string& session) {
    m_browser->UnregisterWindow(session);
    const bool first = m_windows.front().session == session;
    const std::string address = m_windows.front().address;
    std::erase_if(m_windows, [&](const Window& window) { return window.session == session; });
    UpdateScreencasts();
    if (first)
        Fail(m_pendingAddress = address);
    else
        m_page.secondaryClosed.Raise();
}

void ChromiumPage::OnBrowserLost() {
    m_pendingAddress = m_windows.empty() ? m_pendingAddress : m_windows.front().address;
    m_windows.clear();
    m_opening = false;
    m_failed = true;
    m_ackCast = -1;
    if (!m_pendingAddress.empty()) Fail(m_pendingAddress);
}

ChromiumPage::Window* ChromiumPage::Find(const std::string& session) {
    const auto found = std::find_if(m_windows.begin(), m_windows.end(),
                                    [&](const Window& window) { return window.session == session; });
    return found == m_windows.end() ? nullptr : &*found;
}

void ChromiumPage::Call(std::string_view method, JsonData parameters, Chromium::Answer answer) {
    if (m_windows.empty()) return;
    m_browser->Call(m_windows.back().session, method, std::move(parameters), m_life, std::move(answer));
}

// --- Addresses

void ChromiumPage::Load(const std::string& address) {
    const std::optional<std::string> known = pages::ToBrowserAddress(address);
    if (!known) return FailLater(address);
    m_pendingAddress = *known;
    if (m_windows.empty()) OpenWindow();
    Navigate();
}

void ChromiumPage::Navigate() {
    if (m_pendingAddress.empty() || m_windows.empty() || !m_windows.back().ready) return;
    if (!m_windows.back().filled) m_windows.back().address = m_pendingAddress;
    m_browser->WhenStoreReady(
        m_page.store, m_life, [this, address = std::exchange(m_pendingAddress, {})](const std::string&) {
            Call("Page.navigate", Fields({{"url", address}}), [this, address](const JsonData* result) {
                // If the address can't be reached, the call succeeds and the browser shows its own error
                // page. OnNavigated() reports that failure.
                if (!result || result->GetValue("isDownload", false)) Fail(address);
            });
        });
}

void ChromiumPage::Reload() {
    // If nothing has been loaded yet, load the address: reloading would only bring back the empty page.
    if (m_windows.empty() || !m_windows.front().filled) {
        if (const std::string address = Address(); !address.empty()) Load(address);
        return;
    }
    while (m_windows.size() > 1) {
        CloseWindow(m_windows.back());
        m_windows.pop_back();
    }
    UpdateScreencasts();
    Call("Page.reload");
}

void ChromiumPage::Stop() { Call("Page.stopLoading"); }

bool ChromiumPage::CanGoBack() const { return !m_windows.empty() && !m_windows.back().back.empty(); }

void ChromiumPage::GoBack() {
    if (!CanGoBack()) return;
    Call("Page.navigateToHistoryEntry", Fields({{"entryId", m_windows.back().back.back()}}));
    m_windows.back().back.pop_back();
}

std::string ChromiumPage::Address() const {
    return pages::FromBrowserAddress(m_windows.empty() ? m_pendingAddress : m_windows.back().address);
}

void ChromiumPage::Fail(const std::string& address) {
    LogWarning("Can't show the web page {0}", WithoutSecrets(address));
    m_page.failed.Raise(pages::FromBrowserAddress(address));
}

void ChromiumPage::FailLater(const std::string& address) {
    m_browser->RunLater(m_life, [this, address] { Fail(address); });
}

void ChromiumPage::ReadHistory(const std::string& session) {
    m_browser->Call(session, "Page.getNavigationHistory", {}, m_life,
                    [this, session](const JsonData* result) {
                        Window* window = Find(session);
                        if (!window || !result) return;
                        window->back.clear();
                        const JsonData& entries = result->At("entries");
                        const auto current = static_cast<size_t>(result->At("currentIndex").AsInt());
                        const std::string shown = entries.At(current).GetValue("url", "");
                        for (size_t i = 0; i < current; ++i) {
                            // Skip shipped pages, since these are error pages. Also skip entries for the
                            // current address: these are earlier attempts to load it that have failed.
                            const std::string address = entries.At(i).GetValue("url", "");
                            if (address.starts_with("http") && !pages::IsShipped(address) && address != shown)
                                window->back.push_back(entries.At(i).At("id").AsInt());
                        }
                    });
}

// --- Events

bool ChromiumPage::HandlesEvent(std::string_view method) {
    return std::any_of(std::begin(Events), std::end(Events),
                       [&](const Event& event) { return event.method == method; });
}

void ChromiumPage::OnEvent(const std::string& session, const std::string& method,
                           const JsonData& parameters) {
    Window* window = Find(session);
    const auto event = std::find_if(std::begin(Events), std::end(Events),
                                    [&](const Event& known) { return known.method == method; });
    if (window && event != std::end(Events)) (this->*event->handle)(*window, parameters);
}

void ChromiumPage::OnNavigated(Window& window, const JsonData& parameters) {
    const JsonData& frame = parameters.At("frame");
    if (frame.Has("parentId")) return;
    const std::string unreachable = frame.GetValue("unreachableUrl", "");
    window.failed = !unreachable.empty();
    window.editing = false;
    window.address =
        window.failed ? unreachable : frame.At("url").AsText() + frame.GetValue("urlFragment", "");
    if (!window.filled && !window.failed && window.address != "about:blank") {
        window.filled = true;
        // UpdateTexture() has dropped all pictures until now, perhaps including this page's first one. So
        // make sure that FetchLastPicture() requests another one after a pause.
        m_inARow = MostAhead + 1;
        m_movedUntil = std::chrono::steady_clock::now() + Pause;
    }
    ReadHistory(window.session);
    if (window.failed) Fail(unreachable);
}

void ChromiumPage::OnMovedWithin(Window& window, const JsonData& parameters) {
    if (parameters.GetValue("frameId", "") != window.target) return;
    window.address = parameters.At("url").AsText();
    ReadHistory(window.session);
}

void ChromiumPage::OnLoaded(Window& window, const JsonData&) {
    // Read the history again. If one page is just replacing another, the browser doesn't answer the request
    // from OnNavigated().
    ReadHistory(window.session);
    if (!window.failed && window.address.starts_with("http"))
        m_page.finished.Raise(pages::FromBrowserAddress(window.address));
}

void ChromiumPage::OnNavigationRequested(Window& window, const JsonData& parameters) {
    const auto message = pages::ParseMessage(parameters.At("url").AsText());
    if (message && parameters.GetValue("frameId", "") == window.target) m_page.message.Raise(*message);
}

void ChromiumPage::OnOpening(Window& window, const JsonData& parameters) {
    // Any frame of the page can open windows, even a frame from another site. So allow a new window or a
    // message only if the user has pressed something.
    const bool pressed = parameters.GetValue("userGesture", false);
    const auto message = pages::ParseMessage(parameters.GetValue("url", ""));
    window.opening = !message && pressed;
    if (message && pressed) m_page.message.Raise(*message);
}

/// Answers a JavaScript dialog, because it's invisible here and blocks the page until it is answered. Accepts
/// only alerts and leaving the page, since the user hasn't agreed to anything else.
void ChromiumPage::OnDialog(Window& window, const JsonData& parameters) {
    const std::string type = parameters.GetValue("type", "");
    m_browser->Call(window.session, "Page.handleJavaScriptDialog",
                    Fields({{"accept", type == "alert" || type == "beforeunload"}}));
}

void ChromiumPage::OnCrashed(Window& window, const JsonData&) {
    window.failed = true;
    window.editing = false;
    Fail(std::string(window.address));
}

void ChromiumPage::OnRequestPaused(Window& window, const JsonData& parameters) {
    const std::string& request = parameters.At("requestId").AsText();
    const std::string& address = parameters.At("request").At("url").AsText();
    if (pages::IsShipped(address)) return AnswerRequest(window, request, address);

    const JsonData* headers = parameters.GetValue("responseHeaders");
    const int status = parameters.GetValue("responseStatusCode", 0);
    const auto message = headers && status / 100 == 3 ? pages::ParseMessage(Header(*headers, "location"))
                                                      : std::optional<std::string>();
    if (!message) {
        m_browser->Call(window.session, "Fetch.continueRequest", Fields({{"requestId", request}}));
        return;
    }
    m_browser->Call(window.session, "Fetch.failRequest",
                    Fields({{"requestId", request}, {"errorReason", "Aborted"}}));
    if (parameters.GetValue("frameId", "") == window.target) m_page.message.Raise(*message);
}

void ChromiumPage::AnswerRequest(const Window& window, const std::string& request,
                                 const std::string& address) {
    const std::optional<pages::ShippedFile> file = pages::ReadShipped(address);
    if (!file) {
        m_browser->Call(window.session, "Fetch.failRequest",
                        Fields({{"requestId", request}, {"errorReason", "AddressUnreachable"}}));
        return;
    }
    const JsonData type = Fields({{"name", "Content-Type"}, {"value", file->type}});
    m_browser->Call(window.session, "Fetch.fulfillRequest",
                    Fields({{"requestId", request},
                            {"responseCode", 200},
                            {"responseHeaders", List({type})},
                            {"body", ToBase64(file->bytes)}}));
}

void ChromiumPage::OnEditingChanged(Window& window, const JsonData& parameters) {
    if (parameters.GetValue("name", "") == Teller)
        window.editing = parameters.GetValue("payload", "") == "true";
}

// --- Pictures and input

void ChromiumPage::Resize(const PageSize& size) {
    if (m_size == size) return;
    m_size = size;
    for (const Window& window : m_windows) ApplySize(window);
}

void ChromiumPage::Show(bool shown) {
    m_shown = shown;
    UpdateScreencasts();
}

bool ChromiumPage::UpdateTexture(Asset<Texture>& picture) {
    const bool filled = !m_windows.empty() && m_windows.back().filled;
    if (!filled) m_cast->DiscardPicture();
    const bool fresh = filled && m_cast->UpdateTexture(picture);
    const Screencast::Arrived arrived = m_cast->TakeArrived();
    if (m_windows.empty()) return fresh;
    if (arrived.count == 0) {
        FetchLastPicture();
        return fresh;
    }
    m_inARow = std::exchange(m_catchesUp, false) ? arrived.count : m_inARow + arrived.count;
    m_movedUntil = std::chrono::steady_clock::now() + Pause;
    if (m_ackCast != arrived.cast) {
        m_ackCast = arrived.cast;
        m_ack = Fields({{"id", 0},
                        {"method", "Page.screencastFrameAck"},
                        {"params", Fields({{"sessionId", arrived.cast}})},
                        {"sessionId", m_windows.back().session}})
                    .Write();
    }
    for (int i = 0; i < arrived.count; ++i) m_browser->Send(m_ack);
    return fresh;
}

/// Restarts the screencast once scrolling or an animation on the page has ended. The browser skips pictures
/// while too many aren't acknowledged, so a picture of the page's final state may be missing. A new
/// screencast begins with the page's current state.
void ChromiumPage::FetchLastPicture() {
    const auto now = std::chrono::steady_clock::now();
    if (m_inARow == 0 || now < m_movedUntil) return;
    if (m_inARow <= MostAhead || !m_windows.back().casting) {
        m_inARow = 0;
        return;
    }
    m_browser->Call(m_windows.back().session, "Page.stopScreencast");
    m_windows.back().casting = false;
    UpdateScreencasts();
    // Try again after a second if no picture has arrived by then: pictures can get lost while one page is
    // replacing another.
    m_catchesUp = true;
    m_movedUntil = now + 1s;
}

void ChromiumPage::SendPointer(const PagePointer& pointer) {
    using Kind = PagePointer::Kind;
    const auto x = static_cast<double>(pointer.place.x), y = static_cast<double>(pointer.place.y);
    if (pointer.touches) {
        constexpr const char* Types[] = {"touchMove", "touchStart", "touchEnd"};
        const JsonData point = Fields({{"x", x}, {"y", y}});
        Call("Input.dispatchTouchEvent",
             Fields({{"type", Types[static_cast<int>(pointer.kind)]},
                     {"touchPoints", pointer.kind == Kind::Up ? JsonData::Array() : List({point})}}));
        return;
    }
    constexpr const char* Types[] = {"mouseMoved", "mousePressed", "mouseReleased", "mouseWheel"};
    constexpr const char* Buttons[] = {"none", "left", "right", "middle"};
    JsonData event = Fields({{"type", Types[static_cast<int>(pointer.kind)]},
                             {"x", x},
                             {"y", y},
                             {"button", Buttons[pointer.button + 1]},
                             {"clickCount", pointer.clicks}});
    if (pointer.button >= 0 && pointer.kind != Kind::Up) event["buttons"] = 1 << pointer.button;
    if (pointer.kind == Kind::Wheel) {
        event["deltaX"] = static_cast<double>(pointer.wheel.x) * WheelStep;
        event["deltaY"] = static_cast<double>(-pointer.wheel.y) * WheelStep;
    }
    Call("Input.dispatchMouseEvent", std::move(event));
}

void ChromiumPage::SendKey(const ui::KeyEvent& key) {
    if (key.modifiers & ui::ShortcutKey) {
        // Use the user's clipboard, since the browser has a separate one.
        const auto letter = static_cast<int>(key.code);
        if (key.code == ui::KeyCode::V) return SendText(ui::Clipboard::Get());
        if (key.code == ui::KeyCode::A)
            Call("Input.dispatchKeyEvent", Fields({{"type", "rawKeyDown"},
                                                   {"key", "a"},
                                                   {"windowsVirtualKeyCode", letter - 32},
                                                   {"modifiers", Modifiers(key.modifiers)},
                                                   {"commands", List({"selectAll"})}}));
        if (key.code == ui::KeyCode::C || key.code == ui::KeyCode::X)
            Call("Runtime.evaluate", Fields({{"expression", "String(getSelection())"}}),
                 [this, cuts = key.code == ui::KeyCode::X](const JsonData* result) {
                     const std::string text =
                         result ? result->At("result").GetValue("value", std::string()) : "";
                     if (text.empty()) return;
                     ui::Clipboard::Set(text);
                     if (cuts) SendKey({ui::KeyCode::Delete});
                 });
        return;
    }
    const auto known = std::find_if(std::begin(Keys), std::end(Keys),
                                    [&](const Key& other) { return other.code == key.code; });
    if (known == std::end(Keys)) return;
    JsonData event = Fields({{"type", known->text ? "keyDown" : "rawKeyDown"},
                             {"key", known->name},
                             {"code", known->name},
                             {"windowsVirtualKeyCode", known->number},
                             {"modifiers", Modifiers(key.modifiers)}});
    if (known->text) event["text"] = known->text;
    PressAndRelease(std::move(event));
}

void ChromiumPage::PressAndRelease(JsonData event) {
    Call("Input.dispatchKeyEvent", event);
    event.Remove("text");
    event["type"] = "keyUp";
    Call("Input.dispatchKeyEvent", std::move(event));
}

void ChromiumPage::SendText(const std::string& text) {
    if (text.size() == 1 && text[0] >= ' ') {
        // Send single characters as keys, since pages may listen to these. The key number of a letter, digit
        // or space is its character code. For other characters, this would be the number of another key, so
        // send 0.
        const char sign = text[0];
        const bool known = sign == ' ' || std::isalnum(static_cast<unsigned char>(sign));
        return PressAndRelease(Fields({{"type", "keyDown"},
                                       {"key", text},
                                       {"text", text},
                                       {"windowsVirtualKeyCode", known ? ToUpper(text)[0] : 0}}));
    }
    if (!text.empty()) Call("Input.insertText", Fields({{"text", text}}));
}

}  // namespace engine
