#include "engine/media/web/ChromiumPage.h"

#include <algorithm>
#include <cmath>

#include "engine/base/Crypto.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/media/web/PageAddress.h"
#include "engine/net/Url.h"

namespace engine {

using namespace std::chrono_literals;

namespace {

/// Maximum number of windows of a ChromiumPage. Without it, a page could open any number of them.
constexpr size_t MostWindows = 4;
/// The browser sends a picture each time the page changes. `MaxUnacknowledged`: number of unacknowledged
/// pictures after which it sends no more. `Pause`: if no picture arrives for this long, scrolling or an
/// animation on the page has ended.
constexpr int MaxUnacknowledged = 2;
constexpr auto Pause = 150ms;

/// `Script` runs in every document, isolated from the page's own scripts. It tells the client whether a text
/// field has the focus. It also sets a style without which drop-down lists would be missing in the pictures
/// that the browser sends.
///
/// `ClientWorld`: name of the isolated world in which the script runs. `ClientFunction`: name of the function
/// by which the script calls the client; see OnTextFocusChanged().
constexpr auto ClientWorld = "client", ClientFunction = "tellClient";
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

/// Returns the value of a header, whose `name` must be in lower case; empty if there is no such header.
std::string Header(const JsonData& headers, std::string_view name) {
    for (const JsonData& header : headers.Elements()) {
        if (ToLower(header.GetValue("name", "")) == name) return header.GetValue("value", "");
    }
    return "";
}

/// Returns the message that a page sends by a redirect (see WebPage::MessageScheme). `parameters` are those
/// of an intercepted request. Returns `std::nullopt` if there is no such message.
std::optional<std::string> RedirectedMessage(const JsonData& parameters) {
    const JsonData* headers = parameters.GetValue("responseHeaders");
    const int status = parameters.GetValue("responseStatusCode", 0);
    const bool isRedirect = headers && status / 100 == 3;
    if (!isRedirect) return std::nullopt;
    return pages::ParseMessage(Header(*headers, "location"));
}

/// Replaces `found` by the IDs of those entries of the browser's `history` to which the user can go back.
void FindEntriesToGoBackTo(const JsonData& history, std::vector<int>& found) {
    found.clear();
    const JsonData& entries = history.At("entries");
    const auto current = static_cast<size_t>(history.At("currentIndex").AsInt());
    const std::string currentAddress = entries.At(current).GetValue("url", "");
    for (size_t i = 0; i < current; ++i) {
        // Skip the shipped page, which reports an error. Also skip entries for the current address: these are
        // earlier attempts to load it that have failed.
        const std::string address = entries.At(i).GetValue("url", "");
        const bool isWebPage = address.starts_with("http") && !pages::IsShipped(address);
        if (isWebPage && address != currentAddress) found.push_back(entries.At(i).At("id").AsInt());
    }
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
    {"Runtime.bindingCalled", &ChromiumPage::OnTextFocusChanged},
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

/// Opens the WebPage's own window, unless that is already under way. Starts the browser if necessary.
void ChromiumPage::OpenWindow() {
    if (m_isOpeningWindow) return;
    m_windowFailed = !m_browser->Start();
    if (m_windowFailed) {
        if (!m_pendingAddress.empty()) FailInNextFrame(m_pendingAddress);
        return;
    }

    m_isOpeningWindow = true;
    m_browser->WhenStoreReady(m_page.store, m_callbackOwner,
                              [this](const std::string& contextId) { RequestWindow(contextId); });
}

/// Asks the browser for the WebPage's own window. `contextId`: ID of the page's cookie store in the browser.
void ChromiumPage::RequestWindow(const std::string& contextId) {
    const JsonData parameters = Fields({{"url", "about:blank"},
                                        {"width", m_size.width},
                                        {"height", m_size.height},
                                        {"browserContextId", contextId}});
    const auto onResult = [this, browser = m_browser.get(), owner = std::weak_ptr<char>(m_callbackOwner)](
                              const std::string& target, const std::string& session) {
        // If this object was destroyed meanwhile, nobody else knows the new window.
        const bool isDestroyed = owner.expired();
        if (isDestroyed)
            browser->CloseWindow(target);
        else
            OnOwnWindowOpened(target, session);
    };
    m_browser->OpenWindow(parameters, onResult);
}

/// Called when the browser has answered RequestWindow(). `session` is empty if it couldn't open a window.
void ChromiumPage::OnOwnWindowOpened(const std::string& target, const std::string& session) {
    m_isOpeningWindow = false;
    m_windowFailed = session.empty();
    if (!m_windowFailed)
        SetUpWindow(target, session);
    else if (!m_pendingAddress.empty())
        Fail(m_pendingAddress);
}

/// Closes a window without raising an event.
void ChromiumPage::CloseWindow(const Window& window) {
    m_browser->UnregisterWindow(window.session);
    m_browser->CloseWindow(window.target);
}

/// Adds a window that the browser has opened, and prepares it for loading pages.
void ChromiumPage::SetUpWindow(const std::string& target, const std::string& session) {
    // Only the WebPage's own window, which is the first one, begins with an empty page.
    const bool isOwnWindow = m_windows.empty();
    m_windows.push_back({.target = target, .session = session, .hasPage = !isOwnWindow});
    m_browser->RegisterWindow(session, *this, m_screencast);

    // Receive the window's events. Let `Script` run in all its documents, to learn whether a text field
    // has the focus.
    Call("Page.enable");
    Call("Runtime.enable");
    Call("Runtime.addBinding", Fields({{"name", ClientFunction}, {"executionContextName", ClientWorld}}));
    Call("Page.addScriptToEvaluateOnNewDocument", Fields({{"source", Script}, {"worldName", ClientWorld}}));
    // Let the page behave as if its window had the focus.
    Call("Emulation.setFocusEmulationEnabled", Fields({{"enabled", true}}));

    // Intercept requests for shipped pages, to answer them here. Also intercept the responses for all
    // documents: a page can send a message by a redirect (see WebPage::MessageScheme), and there is no other
    // way to notice a redirect.
    const JsonData shippedFiles = Fields({{"urlPattern", *pages::ToBrowserAddress("streaming-assets://*")}});
    const JsonData documentResponses =
        Fields({{"urlPattern", "*"}, {"resourceType", "Document"}, {"requestStage", "Response"}});
    Call("Fetch.enable", Fields({{"patterns", List({shippedFiles, documentResponses})}}));

    ApplySize(m_windows.back());
    UpdateScreencasts();

    // Load a page only after this last call has been answered, since everything above is in effect then.
    // Otherwise, the page's first events would be missed.
    const auto onReady = [this, session](const JsonData*) {
        if (Window* window = Find(session)) window->ready = true;
        Navigate();
    };
    Call("Runtime.runIfWaitingForDebugger", {}, onReady);
}

/// Tells the browser the size and the scale of a window.
void ChromiumPage::ApplySize(const Window& window) {
    // The browser lays the page out in CSS pixels, and draws each of them with `scale` pixels of the picture.
    const auto toCssPixels = [&](int pixels) {
        return std::max(1, static_cast<int>(std::lround(static_cast<float>(pixels) / m_size.scale)));
    };
    m_browser->Call(window.session, "Emulation.setDeviceMetricsOverride",
                    Fields({{"width", toCssPixels(m_size.width)},
                            {"height", toCssPixels(m_size.height)},
                            {"deviceScaleFactor", m_size.scale},
                            {"scale", m_size.scale},
                            {"mobile", false},
                            {"dontSetVisibleSize", true}}));
    // The visible size is that of the pictures, so it's in their pixels.
    m_browser->Call(window.session, "Emulation.setVisibleSize",
                    Fields({{"width", m_size.width}, {"height", m_size.height}}));
}

/// Makes the browser send pictures of the topmost window only, and none while the page is hidden.
void ChromiumPage::UpdateScreencasts() {
    for (Window& window : m_windows) {
        const bool isTopmost = &window == &m_windows.back();
        const bool shouldSendPictures = m_shown && isTopmost;
        if (window.sendsPictures == shouldSendPictures) continue;

        window.sendsPictures = shouldSendPictures;
        if (shouldSendPictures)
            m_browser->Call(window.session, "Page.startScreencast",
                            Fields({{"format", "jpeg"}, {"quality", 90}}));
        else
            m_browser->Call(window.session, "Page.stopScreencast");
        // `m_acknowledgement` may contain another window's ID, so let Acknowledge() write it anew.
        m_acknowledgedScreencast = NoScreencast;
    }
}

bool ChromiumPage::OnOpened(const std::string& opener, const std::string& target,
                            const std::string& session) {
    const auto from = std::find_if(m_windows.begin(), m_windows.end(),
                                   [&](const Window& window) { return window.target == opener; });
    if (from == m_windows.end()) return false;

    // The user's press allows a single window, so the next one needs another press.
    const bool isAllowed = std::exchange(from->mayOpenWindow, false);
    const bool isOpenerVisible = &*from == &m_windows.back();
    if (isAllowed && isOpenerVisible && m_windows.size() < MostWindows) {
        SetUpWindow(target, session);
    } else {
        LogInfo("A web page tried to open another window, which was refused");
        m_browser->RefuseWindow(target, session);
    }
    return true;
}

/// Called when the browser has closed one of the windows, for example because a page has closed itself.
void ChromiumPage::OnClosed(const std::string& session) {
    m_browser->UnregisterWindow(session);
    // The first window is the WebPage's own one. All others were opened by pages.
    const bool isOwnWindow = m_windows.front().session == session;
    const std::string ownAddress = m_windows.front().address;
    std::erase_if(m_windows, [&](const Window& window) { return window.session == session; });
    UpdateScreencasts();

    if (isOwnWindow) {
        // Keep the address, so that Reload() can load it in a new window.
        m_pendingAddress = ownAddress;
        Fail(m_pendingAddress);
    } else {
        m_page.secondaryClosed.Raise();
    }
}

/// Called when the browser process has exited by itself. All windows are gone.
void ChromiumPage::OnBrowserLost() {
    // Keep the address, so that Reload() can load it in a new browser process.
    if (!m_windows.empty()) m_pendingAddress = m_windows.front().address;
    m_windows.clear();
    m_isOpeningWindow = false;
    m_windowFailed = true;
    // `m_acknowledgement` contains the lost window's ID, so let Acknowledge() write it anew.
    m_acknowledgedScreencast = NoScreencast;
    if (!m_pendingAddress.empty()) Fail(m_pendingAddress);
}

ChromiumPage::Window* ChromiumPage::Find(const std::string& session) {
    const auto found = std::find_if(m_windows.begin(), m_windows.end(),
                                    [&](const Window& window) { return window.session == session; });
    return found == m_windows.end() ? nullptr : &*found;
}

/// Calls a method of the browser for the topmost window, if there is one; see Chromium::Call().
void ChromiumPage::Call(std::string_view method, JsonData parameters, Chromium::Answer answer) {
    if (m_windows.empty()) return;
    m_browser->Call(m_windows.back().session, method, std::move(parameters), m_callbackOwner,
                    std::move(answer));
}

// --- Addresses

void ChromiumPage::Load(const std::string& address) {
    const std::optional<std::string> browserAddress = pages::ToBrowserAddress(address);
    if (!browserAddress) {
        // Events must not be raised during this call.
        FailInNextFrame(address);
        return;
    }
    m_pendingAddress = *browserAddress;
    if (m_windows.empty()) OpenWindow();
    // If the window isn't ready yet, this does nothing, and SetUpWindow() calls Navigate() again.
    Navigate();
}

/// Loads `m_pendingAddress` in the topmost window, if there is such an address and the window is ready.
void ChromiumPage::Navigate() {
    const bool isReady = !m_windows.empty() && m_windows.back().ready;
    if (m_pendingAddress.empty() || !isReady) return;
    const std::string address = std::exchange(m_pendingAddress, {});

    // Address() and Reload() need the address while the window still shows the empty page.
    Window& window = m_windows.back();
    if (!window.hasPage) window.address = address;

    const auto onAnswer = [this, address](const JsonData* result) {
        // Downloads are forbidden, so an address that starts one counts as a failure. If an address can't be
        // reached, the call succeeds and the browser shows its own error page, which OnNavigated() reports.
        const bool hasFailed = !result || result->GetValue("isDownload", false);
        if (hasFailed) Fail(address);
    };
    // The page needs the cookies that have been set until now.
    m_browser->WhenStoreReady(m_page.store, m_callbackOwner, [this, address, onAnswer](const std::string&) {
        Call("Page.navigate", Fields({{"url", address}}), onAnswer);
    });
}

void ChromiumPage::Reload() {
    // If nothing has been loaded yet, load the address: reloading would only bring back the empty page.
    const bool isEmpty = m_windows.empty() || !m_windows.front().hasPage;
    if (isEmpty) {
        const std::string address = Address();
        if (!address.empty()) Load(address);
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

bool ChromiumPage::CanGoBack() const {
    return !m_windows.empty() && !m_windows.back().earlierEntries.empty();
}

void ChromiumPage::GoBack() {
    if (!CanGoBack()) return;
    std::vector<int>& earlierEntries = m_windows.back().earlierEntries;
    Call("Page.navigateToHistoryEntry", Fields({{"entryId", earlierEntries.back()}}));
    // Until ReadHistory() updates the list, another call has to go one entry further back.
    earlierEntries.pop_back();
}

std::string ChromiumPage::Address() const {
    return pages::FromBrowserAddress(m_windows.empty() ? m_pendingAddress : m_windows.back().address);
}

void ChromiumPage::Fail(const std::string& address) {
    LogWarning("Can't show the web page {0}", WithoutSecrets(address));
    m_page.failed.Raise(pages::FromBrowserAddress(address));
}

/// Does the same as Fail(), but in the next frame. Used during calls to WebPage, which must not raise events.
void ChromiumPage::FailInNextFrame(const std::string& address) {
    m_browser->RunLater(m_callbackOwner, [this, address] { Fail(address); });
}

/// Asks the browser for the window's history, and updates the entries to which GoBack() can go.
void ChromiumPage::ReadHistory(const std::string& session) {
    const auto onHistory = [this, session](const JsonData* result) {
        Window* window = Find(session);
        if (window && result) FindEntriesToGoBackTo(*result, window->earlierEntries);
    };
    m_browser->Call(session, "Page.getNavigationHistory", {}, m_callbackOwner, onHistory);
}

// --- Events

bool ChromiumPage::HandlesEvent(std::string_view method) {
    return std::any_of(std::begin(Events), std::end(Events),
                       [&](const Event& event) { return event.method == method; });
}

/// Returns whether an event comes from the window's page itself, not from a frame inside it, which may show
/// another site.
bool ChromiumPage::IsFromMainFrame(const Window& window, const JsonData& parameters) {
    return parameters.GetValue("frameId", "") == window.target;
}

/// Passes an event of a window on to its handler; see `Events`.
void ChromiumPage::OnEvent(const std::string& session, const std::string& method,
                           const JsonData& parameters) {
    Window* window = Find(session);
    const auto event = std::find_if(std::begin(Events), std::end(Events),
                                    [&](const Event& known) { return known.method == method; });
    if (!window || event == std::end(Events)) return;
    (this->*event->handle)(*window, parameters);
}

/// Called when a window shows another page, or the browser's own error page.
void ChromiumPage::OnNavigated(Window& window, const JsonData& parameters) {
    const JsonData& frame = parameters.At("frame");
    const bool isSubframe = frame.Has("parentId");
    if (isSubframe) return;

    // The browser shows its error page for this address; empty if the page has been loaded.
    const std::string unreachable = frame.GetValue("unreachableUrl", "");
    window.failed = !unreachable.empty();
    window.hasTextFocus = false;
    window.address =
        window.failed ? unreachable : frame.At("url").AsText() + frame.GetValue("urlFragment", "");

    const bool isFirstPage = !window.hasPage && !window.failed && window.address != "about:blank";
    if (isFirstPage) {
        window.hasPage = true;
        // UpdateTexture() has dropped all pictures until now, perhaps including this page's first one. With a
        // count above MaxUnacknowledged, FetchLastPicture() requests another picture after a pause.
        m_picturesWithoutPause = MaxUnacknowledged + 1;
        m_nextPause = std::chrono::steady_clock::now() + Pause;
    }

    ReadHistory(window.session);
    if (window.failed) Fail(unreachable);
}

/// Called when a page has changed its address without loading another page, for example to another section.
void ChromiumPage::OnMovedWithin(Window& window, const JsonData& parameters) {
    if (!IsFromMainFrame(window, parameters)) return;
    window.address = parameters.At("url").AsText();
    ReadHistory(window.session);
}

/// Called when a page and its images have loaded, or when the browser shows its own error page.
void ChromiumPage::OnLoaded(Window& window, const JsonData&) {
    // Read the history again. If one page is just replacing another, the browser doesn't answer the request
    // from OnNavigated().
    ReadHistory(window.session);
    // The empty page with which a window begins doesn't count. Its address is "about:blank".
    if (!window.failed && window.address.starts_with("http"))
        m_page.finished.Raise(pages::FromBrowserAddress(window.address));
}

/// Called when a page is about to open another address, which can also be a message to the client.
void ChromiumPage::OnNavigationRequested(Window& window, const JsonData& parameters) {
    const auto message = pages::ParseMessage(parameters.At("url").AsText());
    if (message && IsFromMainFrame(window, parameters)) m_page.message.Raise(*message);
}

/// Called when a page is about to open a window, before OnOpened().
void ChromiumPage::OnOpening(Window& window, const JsonData& parameters) {
    // Any frame of the page can open windows, even a frame from another site. So allow a new window or a
    // message only if the user has pressed something.
    const bool hasPressed = parameters.GetValue("userGesture", false);
    // Instead of a page, the address can be a message to the client, which needs no window.
    const auto message = pages::ParseMessage(parameters.GetValue("url", ""));
    window.mayOpenWindow = hasPressed && !message;
    if (hasPressed && message) m_page.message.Raise(*message);
}

/// Answers a JavaScript dialog, because it's invisible here and blocks the page until it is answered. Accepts
/// only alerts and leaving the page, since the user hasn't agreed to anything else.
void ChromiumPage::OnDialog(Window& window, const JsonData& parameters) {
    const std::string type = parameters.GetValue("type", "");
    const bool isAccepted = type == "alert" || type == "beforeunload";
    m_browser->Call(window.session, "Page.handleJavaScriptDialog", Fields({{"accept", isAccepted}}));
}

void ChromiumPage::OnCrashed(Window& window, const JsonData&) {
    window.failed = true;
    window.hasTextFocus = false;
    // Pass a copy of the address, since event handlers may remove the window.
    Fail(std::string(window.address));
}

/// Called for each request that SetUpWindow() has told the browser to intercept.
void ChromiumPage::OnRequestPaused(Window& window, const JsonData& parameters) {
    const std::string& request = parameters.At("requestId").AsText();
    const std::string& address = parameters.At("request").At("url").AsText();
    if (pages::IsShipped(address)) {
        SendShippedFile(window, request, address);
        return;
    }

    // Everything else may continue, except for a redirect that is only a message to the client.
    const std::optional<std::string> message = RedirectedMessage(parameters);
    if (!message) {
        m_browser->Call(window.session, "Fetch.continueRequest", Fields({{"requestId", request}}));
        return;
    }
    m_browser->Call(window.session, "Fetch.failRequest",
                    Fields({{"requestId", request}, {"errorReason", "Aborted"}}));
    if (IsFromMainFrame(window, parameters)) m_page.message.Raise(*message);
}

/// Answers the browser's request for a shipped file.
void ChromiumPage::SendShippedFile(const Window& window, const std::string& request,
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

/// Called when the `Script` in a page calls the client.
void ChromiumPage::OnTextFocusChanged(Window& window, const JsonData& parameters) {
    const bool isFromScript = parameters.GetValue("name", "") == ClientFunction;
    if (isFromScript) window.hasTextFocus = parameters.GetValue("payload", "") == "true";
}

// --- Pictures

void ChromiumPage::Resize(const PageSize& size) {
    if (m_size == size) return;
    m_size = size;
    for (const Window& window : m_windows) ApplySize(window);
}

void ChromiumPage::Show(bool shown) {
    m_shown = shown;
    UpdateScreencasts();
}

/// Puts the latest picture of the page into `picture`. Returns false if there is no new one. Also
/// acknowledges the pictures that have arrived, so that the browser sends more.
bool ChromiumPage::UpdateTexture(Asset<Texture>& picture) {
    // Don't show the empty page with which a window begins.
    const bool hasPage = !m_windows.empty() && m_windows.back().hasPage;
    if (!hasPage) m_screencast->DiscardPicture();
    const bool hasNewPicture = hasPage && m_screencast->UpdateTexture(picture);

    const Screencast::Arrived arrived = m_screencast->TakeArrived();
    if (m_windows.empty()) return hasNewPicture;
    if (arrived.count == 0) {
        FetchLastPicture();
        return hasNewPicture;
    }

    // From the number of pictures up to the next pause, FetchLastPicture() concludes whether the browser may
    // have skipped some. After a restart of the screencast, none are missing, so count anew.
    if (m_awaitsLastPicture) m_picturesWithoutPause = 0;
    m_awaitsLastPicture = false;
    m_picturesWithoutPause += arrived.count;
    m_nextPause = std::chrono::steady_clock::now() + Pause;

    Acknowledge(arrived);
    return hasNewPicture;
}

/// Tells the browser that these pictures have arrived, so that it sends more.
void ChromiumPage::Acknowledge(const Screencast::Arrived& arrived) {
    // The message is the same for all pictures of a screencast, so write it only once. Chromium::Send()
    // requires the ID 0.
    const bool isNewScreencast = m_acknowledgedScreencast != arrived.screencastId;
    if (isNewScreencast) {
        m_acknowledgedScreencast = arrived.screencastId;
        m_acknowledgement = Fields({{"id", 0},
                                    {"method", "Page.screencastFrameAck"},
                                    {"params", Fields({{"sessionId", arrived.screencastId}})},
                                    {"sessionId", m_windows.back().session}})
                                .Write();
    }
    for (int i = 0; i < arrived.count; ++i) m_browser->Send(m_acknowledgement);
}

/// Restarts the screencast once scrolling or an animation on the page has ended. The browser skips pictures
/// while too many aren't acknowledged, so a picture of the page's final state may be missing. A new
/// screencast begins with the page's current state.
void ChromiumPage::FetchLastPicture() {
    const auto now = std::chrono::steady_clock::now();
    const bool isPause = m_picturesWithoutPause > 0 && now >= m_nextPause;
    if (!isPause) return;

    // The browser has skipped nothing if it never had to wait for an acknowledgement.
    Window& window = m_windows.back();
    const bool mayHaveSkipped = m_picturesWithoutPause > MaxUnacknowledged;
    if (!mayHaveSkipped || !window.sendsPictures) {
        m_picturesWithoutPause = 0;
        return;
    }

    // Restart the screencast: stop it here, and let UpdateScreencasts() start a new one.
    m_browser->Call(window.session, "Page.stopScreencast");
    window.sendsPictures = false;
    UpdateScreencasts();

    // Try again after a second if no picture has arrived by then: pictures can get lost while one page is
    // replacing another.
    m_awaitsLastPicture = true;
    m_nextPause = now + 1s;
}

}  // namespace engine
