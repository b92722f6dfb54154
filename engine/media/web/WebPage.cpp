#include "engine/media/web/WebPage.h"

#include <algorithm>
#include <cmath>

#include "engine/device/Platform.h"
#include "engine/media/web/Chromium.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/InputSource.h"
#include "engine/ui/widgets/Image.h"

namespace engine {

namespace {

/// Smallest and largest width and height of a page, in pixels.
constexpr int LeastSide = 16, MostSide = 4096;
/// Maximum time in seconds and maximum distance in pixels between the presses of a double or triple click.
constexpr double MaxClickSeconds = 0.3;
constexpr float MaxClickPixels = 5;

int ToPageSide(float pixels) {
    return std::clamp(static_cast<int>(std::lround(pixels)), LeastSide, MostSide);
}

/// Returns whether the key types text. Keys such as Return and Delete have a control character or none.
bool TypesText(const ui::KeyEvent& key) {
    constexpr char32_t FirstPrintable = 0x20, DeleteCharacter = 0x7F;
    return key.character >= FirstPrintable && key.character != DeleteCharacter;
}

/// Returns all enabled pages. The list is never destroyed, so that pages can leave it until the process ends.
std::vector<WebPage*>& Pages() {
    static std::vector<WebPage*>& pages = *new std::vector<WebPage*>;
    return pages;
}

/// The browser that all pages use: `g_chromium`, or the one from Browser::SetCurrent().
Browser* g_browser = nullptr;
std::shared_ptr<Chromium> g_chromium;

}  // namespace

Browser* Browser::Current() { return g_browser; }
void Browser::SetCurrent(Browser* browser) { g_browser = browser; }

/// The private part of a WebPage: its page in the browser, and the latest state of the pointer.
class WebPage::Content {
public:
    explicit Content(WebPage& page) : m_page(page) {}

    PageSize Size() const;
    /// Returns the pointer's position in pixels of the page. Returns `std::nullopt` if the pointer misses the
    /// plane of the RawImage that shows the page.
    std::optional<Vector2> PointOnPage(const ui::PointerData& data, const Camera* camera) const;
    void SendPointer(PagePointer::Kind kind, const ui::PointerData& data, const Camera* camera);
    bool IsPressed() const { return button >= 0; }
    bool IsPressedBy(const ui::PointerData& data) const {
        return pointerId == data.id && button == data.button;
    }
    /// Releases the mouse button or finger that is pressing the page, at the pointer's last position.
    void ReleasePointer();
    void Update();

    /// The page in the browser; null if there was no browser when the component was enabled.
    std::unique_ptr<BrowserPage> browserPage;
    Asset<Texture> picture;
    /// `initialised`: see WebPage::Initialised(). `loadCalled`: whether WebPage::Load() has been called, so
    /// that `initialAddress` isn't needed any more.
    bool initialised = false, loadCalled = false;
    /// Whether the user has pressed the page since it was last deselected. With `takesKeys`, enabling the
    /// component counts as a press.
    bool wasPressed = false;
    /// ID and button of the pointer that is pressing the page. `button` is NoButton if there is none.
    int pointerId = 0, button = PagePointer::NoButton;

private:
    void FinishInitialisation();
    void UpdateKeyFocus();
    bool ShouldGetKeys(bool isSelected) const;
    /// Counts a press at `position` as a click of its own, or as the next one of a double or triple click.
    void CountClick(Vector2 position);

    WebPage& m_page;
    PageSize m_size;
    /// The last pointer event that was sent to the browser.
    PagePointer m_lastPointer;
    /// Time and position of the last press. `m_clicks`: number of presses in quick succession, including that
    /// one.
    double m_pressTime = -1;
    Vector2 m_pressPosition;
    int m_clicks = 0;
};

WebPage::WebPage() : m_content(std::make_unique<Content>(*this)) {}
WebPage::~WebPage() = default;

// --- Once a frame

/// Returns the size at which the page should be rendered: a fixed one, or as large as its RawImage appears.
PageSize WebPage::Content::Size() const {
    const bool hasFixedSize = m_page.width > 0 && m_page.height > 0;
    if (hasFixedSize) {
        return {.width = ToPageSide(static_cast<float>(m_page.width)),
                .height = ToPageSide(static_cast<float>(m_page.height)),
                .scale = m_page.zoom};
    }

    const RectangleTransform* rectangle = RectangleTransform::Of(m_page.Owner());
    if (!rectangle) return {.width = LeastSide, .height = LeastSide, .scale = m_page.zoom};
    const ui::Canvas* canvas = rectangle->FindCanvas();
    const bool isOnScreen = canvas && canvas->Mode() != ui::CanvasMode::World;
    // Without zoom, a CSS pixel of the page is as large as a unit of the canvas.
    const float pixelsPerUnit = isOnScreen ? canvas->ScaleFactor() : 1;
    const Vector2 size = rectangle->Size() * pixelsPerUnit;
    return {.width = ToPageSide(size.x), .height = ToPageSide(size.y), .scale = m_page.zoom * pixelsPerUnit};
}

/// Called once a frame while the component is enabled.
void WebPage::Content::Update() {
    if (!browserPage) return;
    if (!initialised && browserPage->Ready()) FinishInitialisation();

    m_size = Size();
    browserPage->Resize(m_size);
    const bool hasNewPicture = browserPage->UpdateTexture(picture);
    if (hasNewPicture) {
        if (const auto image = m_page.GetComponent<ui::RawImage>()) {
            image->SetPicture(picture);
            // The image was transparent until the first picture; see OnJoin().
            image->SetTint(Colour::White());
        }
    }
    UpdateKeyFocus();
}

void WebPage::Content::FinishInitialisation() {
    initialised = true;
    m_page.initialised.Raise();
    // An event handler may have loaded another address.
    if (!loadCalled && !m_page.initialAddress.empty()) m_page.Load(m_page.initialAddress);
}

/// Selects the page's object while the page should get key events: while the user is typing in one of its
/// text fields, or because of `takesKeys`. Otherwise deselects the object, so that the client gets the key
/// events.
void WebPage::Content::UpdateKeyFocus() {
    ui::EventSystem* events = ui::EventSystem::Current();
    if (!events) return;
    const bool isSelected = events->Selected() == &m_page.Owner();
    const bool shouldBeSelected = ShouldGetKeys(isSelected);
    if (shouldBeSelected && !isSelected) events->SetSelected(&m_page.Owner());
    if (!shouldBeSelected && isSelected) events->SetSelected(nullptr);
}

/// Returns whether key events should go to the page now. `isSelected`: whether they do already.
bool WebPage::Content::ShouldGetKeys(bool isSelected) const {
    if (!m_page.takesKeys) return wasPressed && browserPage->IsEditing();
    // Don't take the keys from a text field elsewhere, unless the user has pressed the page.
    return wasPressed || isSelected || !ui::EventSystem::IsTyping();
}

void WebPage::UpdateAll() {
    // Iterate by index, since event handlers may add or remove pages.
    for (size_t i = 0; i < Pages().size(); ++i) Pages()[i]->m_content->Update();
}

void WebPage::OnJoin() {
    Pages().push_back(this);
    if (!m_content->browserPage && Browser::Current())
        m_content->browserPage = Browser::Current()->Open(*this, m_content->Size());
    if (m_content->browserPage) m_content->browserPage->Show(true);
    // With `takesKeys`, the page gets the keys at once, as if the user had pressed it.
    m_content->wasPressed = takesKeys;

    // Keep the image transparent until the page has its first picture.
    if (const auto image = GetComponent<ui::RawImage>(); image && !image->Picture())
        image->SetTint(Colour::Clear());
}

void WebPage::OnLeave() {
    std::erase(Pages(), this);
    m_content->ReleasePointer();
    if (m_content->browserPage) m_content->browserPage->Show(false);
}

// --- Loading and cookies

bool WebPage::Initialised() const { return m_content->initialised; }

void WebPage::Load(const std::string& address) {
    if (!m_content->browserPage) {
        // The page loads this address once it has a browser.
        initialAddress = address;
        return;
    }
    m_content->loadCalled = true;
    m_content->browserPage->Load(address);
}

void WebPage::Reload() {
    if (m_content->browserPage) m_content->browserPage->Reload();
}
void WebPage::Stop() {
    if (m_content->browserPage) m_content->browserPage->Stop();
}
void WebPage::GoBack() {
    if (m_content->browserPage) m_content->browserPage->GoBack();
}
bool WebPage::CanGoBack() const { return m_content->browserPage && m_content->browserPage->CanGoBack(); }
std::string WebPage::Address() const {
    return m_content->browserPage ? m_content->browserPage->Address() : "";
}

void WebPage::SetCookie(WebStore store, const std::string& address, const std::string& cookie) {
    if (Browser* browser = Browser::Current()) browser->SetCookie(store, address, cookie);
}
void WebPage::ClearCookies(WebStore store) {
    if (Browser* browser = Browser::Current()) browser->ClearCookies(store);
}
void WebPage::GetCookies(WebStore store, const std::string& address,
                         std::function<void(std::vector<WebCookie>)> take) {
    if (Browser* browser = Browser::Current())
        browser->GetCookies(store, address, std::move(take));
    else
        CallHook(take, std::vector<WebCookie>());
}

// --- Pointers

/// Returns the pointer's position in pixels of the page, even if it's beyond the edges of the page's image.
/// Returns `std::nullopt` if the pointer misses the plane of the image.
std::optional<Vector2> WebPage::Content::PointOnPage(const ui::PointerData& data,
                                                     const Camera* camera) const {
    const RectangleTransform* rectangle = RectangleTransform::Of(m_page.Owner());
    if (!rectangle) return std::nullopt;
    const std::optional<Vector2> point = ui::ScreenToLocal(*rectangle, data.position, camera);
    const Rectangle rect = rectangle->Rect();
    if (!point || rect.width <= 0 || rect.height <= 0) return std::nullopt;

    // The rectangle's y axis points upwards, the page's downwards.
    const float shareFromLeft = (point->x - rect.x) / rect.width;
    const float shareFromTop = (rect.Top() - point->y) / rect.height;
    return Vector2{shareFromLeft * static_cast<float>(m_size.width),
                   shareFromTop * static_cast<float>(m_size.height)};
}

/// Sends a pointer event to the page. `camera`: the camera through which the pointer hits the page's canvas.
void WebPage::Content::SendPointer(PagePointer::Kind kind, const ui::PointerData& data,
                                   const Camera* camera) {
    const std::optional<Vector2> position = PointOnPage(data, camera);
    if (!browserPage || !position) return;

    // Phones and headsets have no mouse wheel. So let a mouse or laser scroll by dragging there, as a finger
    // does.
    const bool isFinger = data.id >= 0;
    const bool actsAsFinger = isFinger || GetBuildProfile() != BuildProfile::Desktop;
    PagePointer pointer{.kind = kind,
                        .touches = actsAsFinger && button == 0 && kind != PagePointer::Kind::Wheel,
                        .button = button,
                        .place = *position};
    if (kind == PagePointer::Kind::Down) {
        CountClick(*position);
        pointer.clicks = m_clicks;
    }
    if (kind == PagePointer::Kind::Wheel) pointer.wheel = data.scroll;

    // Skip movements to the same position.
    if (kind == PagePointer::Kind::Move && pointer == m_lastPointer) return;
    m_lastPointer = pointer;
    browserPage->SendPointer(pointer);
}

/// Counts a press at `position` as a click of its own, or as the next one of a double or triple click.
void WebPage::Content::CountClick(Vector2 position) {
    const double now = Application::Get().clock.UnscaledTime();
    const bool continuesSeries =
        now - m_pressTime < MaxClickSeconds && (position - m_pressPosition).Length() < MaxClickPixels;
    m_clicks = continuesSeries ? m_clicks + 1 : 1;
    m_pressTime = now;
    m_pressPosition = position;
}

/// Releases the mouse button or finger that is pressing the page, at the pointer's last position. Also called
/// when the component is disabled during a press.
void WebPage::Content::ReleasePointer() {
    if (!IsPressed()) return;
    m_lastPointer.kind = PagePointer::Kind::Up;
    m_lastPointer.clicks = m_clicks;
    if (browserPage) browserPage->SendPointer(m_lastPointer);
    button = PagePointer::NoButton;
}

void WebPage::OnPointerDown(ui::PointerData& data) {
    // Ignore a second finger or button until the first one is released.
    if (m_content->IsPressed()) return;
    m_content->pointerId = data.id;
    m_content->button = data.button;
    m_content->wasPressed = true;
    m_content->SendPointer(PagePointer::Kind::Down, data, data.PressCamera());
}

void WebPage::OnPointerUp(ui::PointerData& data) {
    if (!m_content->IsPressedBy(data)) return;
    // ReleasePointer() releases at the last position that was sent, so send the current one first.
    m_content->SendPointer(PagePointer::Kind::Move, data, data.PressCamera());
    m_content->ReleasePointer();
}

void WebPage::OnPointerMove(ui::PointerData& data) {
    // While the page is pressed, OnDrag() sends the movements.
    if (m_content->IsPressed()) return;
    m_content->SendPointer(PagePointer::Kind::Move, data, data.currentHit.camera.Get());
}

void WebPage::OnPointerExit(ui::PointerData& data) {
    // While the page is pressed, OnDrag() sends the movements.
    if (m_content->IsPressed()) return;
    // Send the pointer's position even though it's outside the image, so that nothing on the page stays
    // highlighted.
    m_content->SendPointer(PagePointer::Kind::Move, data, data.currentHit.camera.Get());
}

void WebPage::OnDrag(ui::PointerData& data) {
    if (m_content->IsPressedBy(data))
        m_content->SendPointer(PagePointer::Kind::Move, data, data.PressCamera());
    data.used = true;
}

void WebPage::OnScroll(ui::PointerData& data) {
    m_content->SendPointer(PagePointer::Kind::Wheel, data, data.currentHit.camera.Get());
    data.used = true;
}

// --- Keys

bool WebPage::IsEditing() const { return m_content->browserPage && m_content->browserPage->IsEditing(); }

void WebPage::ProcessKey(const ui::KeyEvent& key) {
    if (!m_content->browserPage) return;
    if (TypesText(key))
        m_content->browserPage->SendText(ToUtf8(std::u32string(1, key.character)));
    else
        m_content->browserPage->SendKey(key);
}

/// Called in every frame while the page is selected. Sends the typed keys to the page.
void WebPage::OnUpdateSelected(ui::EventData& data) {
    // Collect consecutive characters and send them to the page as one text, since an input method can enter a
    // whole text at once.
    std::u32string typed;
    const auto sendTyped = [&] {
        if (!typed.empty()) m_content->browserPage->SendText(ToUtf8(typed));
        typed.clear();
    };

    for (const ui::KeyEvent& key : ui::InputSource::Current().Keys()) {
        data.used = true;
        if (TypesText(key)) {
            typed += key.character;
        } else {
            // Send the text before this key first, so that the page gets everything in order.
            sendTyped();
            ProcessKey(key);
        }
    }
    sendTyped();
}

void WebPage::OnDeselect(ui::EventData&) { m_content->wasPressed = false; }

// --- Start and end

void web::Start(Application& application) {
    ComponentType::Register<WebPage>();
    // A test may have set a browser of its own.
    if (!g_browser) {
        g_chromium = std::make_shared<Chromium>();
        g_browser = g_chromium.get();
    }
    application.AddStep(FrameMoment::Animation, [] {
        if (g_browser) g_browser->Update();
        WebPage::UpdateAll();
    });
}

void web::Stop() {
    if (!g_chromium) return;
    // A test may have replaced the browser.
    if (g_browser == g_chromium.get()) g_browser = nullptr;
    // Pages that still exist keep `g_chromium` alive, so end the browser process here.
    g_chromium->End();
    g_chromium = nullptr;
}

}  // namespace engine
