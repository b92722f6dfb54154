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

constexpr int LeastSide = 16, MostSide = 4096;
/// Maximum time in seconds and maximum distance in pixels between the presses of a double or triple click.
constexpr double ClickSeries = 0.3;
constexpr float ClickDistance = 5;

std::vector<WebPage*>& Pages() {
    static std::vector<WebPage*>& pages = *new std::vector<WebPage*>;
    return pages;
}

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
    /// Releases the mouse button or finger that is pressing the page, at the pointer's last position.
    void ReleasePointer();
    void Update();
    void UpdateSelection();

    std::unique_ptr<BrowserPage> browser;
    Asset<Texture> picture;
    bool initialised = false, asked = false;
    /// Whether the user has pressed the page since it was last deselected. With `takesKeys`, enabling the
    /// component also sets this.
    bool wanted = false;
    /// ID and button of the pointer that is pressing the page. `button` is -1 if there is none.
    int finger = 0, button = -1;

private:
    WebPage& m_page;
    PageSize m_size;
    PagePointer m_last;
    double m_pressTime = -1;
    Vector2 m_pressPlace;
    int m_clicks = 0;
};

WebPage::WebPage() : m_content(std::make_unique<Content>(*this)) {}
WebPage::~WebPage() = default;

// --- Once a frame

PageSize WebPage::Content::Size() const {
    const auto side = [](float pixels) {
        return std::clamp(static_cast<int>(std::lround(pixels)), LeastSide, MostSide);
    };
    if (m_page.width > 0 && m_page.height > 0)
        return {side(static_cast<float>(m_page.width)), side(static_cast<float>(m_page.height)), m_page.zoom};
    const RectangleTransform* rectangle = RectangleTransform::Of(m_page.Owner());
    if (!rectangle) return {LeastSide, LeastSide, m_page.zoom};
    const ui::Canvas* canvas = rectangle->FindCanvas();
    const bool flat = canvas && canvas->Mode() != ui::CanvasMode::World;
    const float density = flat ? canvas->ScaleFactor() : 1;
    const Vector2 size = rectangle->Size() * density;
    return {side(size.x), side(size.y), m_page.zoom * density};
}

void WebPage::Content::Update() {
    if (!browser) return;
    if (!initialised && browser->Ready()) {
        initialised = true;
        m_page.initialised.Raise();
        if (!asked && !m_page.initialAddress.empty()) m_page.Load(m_page.initialAddress);
    }
    m_size = Size();
    browser->Resize(m_size);
    if (browser->UpdateTexture(picture)) {
        if (const auto image = m_page.GetComponent<ui::RawImage>()) {
            image->SetPicture(picture);
            image->SetTint(Colour::White());
        }
    }
    UpdateSelection();
}

/// Selects the page's object while the page should get key events: while the user is typing in one of its
/// text fields, or because of `takesKeys`. Otherwise deselects the object, so that the client gets the key
/// events.
void WebPage::Content::UpdateSelection() {
    ui::EventSystem* events = ui::EventSystem::Current();
    if (!events) return;
    const bool selected = events->Selected() == &m_page.Owner();
    const bool takes = m_page.takesKeys ? wanted || selected || !ui::EventSystem::IsTyping()
                                        : wanted && browser->IsEditing();
    if (takes && !selected) events->SetSelected(&m_page.Owner());
    if (!takes && selected) events->SetSelected(nullptr);
}

void WebPage::UpdateAll() {
    // Iterate by index, since event handlers may add or remove pages.
    for (size_t i = 0; i < Pages().size(); ++i) Pages()[i]->m_content->Update();
}

void WebPage::OnJoin() {
    Pages().push_back(this);
    if (!m_content->browser && Browser::Current())
        m_content->browser = Browser::Current()->Open(*this, m_content->Size());
    if (m_content->browser) m_content->browser->Show(true);
    m_content->wanted = takesKeys;
    // Keep the image transparent until the page has its first picture.
    if (const auto image = GetComponent<ui::RawImage>(); image && !image->Picture())
        image->SetTint(Colour::Clear());
}

void WebPage::OnLeave() {
    std::erase(Pages(), this);
    m_content->ReleasePointer();
    if (m_content->browser) m_content->browser->Show(false);
}

// --- Loading and cookies

bool WebPage::Initialised() const { return m_content->initialised; }

void WebPage::Load(const std::string& address) {
    if (!m_content->browser) {
        initialAddress = address;
        return;
    }
    m_content->asked = true;
    m_content->browser->Load(address);
}

void WebPage::Reload() {
    if (m_content->browser) m_content->browser->Reload();
}
void WebPage::Stop() {
    if (m_content->browser) m_content->browser->Stop();
}
void WebPage::GoBack() {
    if (m_content->browser) m_content->browser->GoBack();
}
bool WebPage::CanGoBack() const { return m_content->browser && m_content->browser->CanGoBack(); }
std::string WebPage::Address() const { return m_content->browser ? m_content->browser->Address() : ""; }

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

std::optional<Vector2> WebPage::Content::PointOnPage(const ui::PointerData& data,
                                                     const Camera* camera) const {
    const RectangleTransform* rectangle = RectangleTransform::Of(m_page.Owner());
    if (!rectangle) return std::nullopt;
    const std::optional<Vector2> point = ui::ScreenToLocal(*rectangle, data.position, camera);
    const Rectangle rect = rectangle->Rect();
    if (!point || rect.width <= 0 || rect.height <= 0) return std::nullopt;
    return Vector2{(point->x - rect.x) / rect.width * static_cast<float>(m_size.width),
                   (rect.Top() - point->y) / rect.height * static_cast<float>(m_size.height)};
}

void WebPage::Content::SendPointer(PagePointer::Kind kind, const ui::PointerData& data,
                                   const Camera* camera) {
    const std::optional<Vector2> place = PointOnPage(data, camera);
    if (!browser || !place) return;
    // On phones and headsets, let a mouse or laser scroll by dragging, as a finger does, since there is no
    // wheel.
    const bool finger = data.id >= 0 || GetBuildProfile() != BuildProfile::Desktop;
    PagePointer pointer{.kind = kind,
                        .touches = finger && button == 0 && kind != PagePointer::Kind::Wheel,
                        .button = button,
                        .place = *place};
    if (kind == PagePointer::Kind::Down) {
        const double now = Application::Get().clock.UnscaledTime();
        const bool series =
            now - m_pressTime < ClickSeries && (*place - m_pressPlace).Length() < ClickDistance;
        m_clicks = series ? m_clicks + 1 : 1;
        m_pressTime = now;
        m_pressPlace = *place;
    }
    if (kind == PagePointer::Kind::Down) pointer.clicks = m_clicks;
    if (kind == PagePointer::Kind::Wheel) pointer.wheel = data.scroll;
    if (kind == PagePointer::Kind::Move && pointer == m_last) return;
    m_last = pointer;
    browser->SendPointer(pointer);
}

void WebPage::Content::ReleasePointer() {
    if (button < 0) return;
    m_last.kind = PagePointer::Kind::Up;
    m_last.clicks = m_clicks;
    if (browser) browser->SendPointer(m_last);
    button = -1;
}

void WebPage::OnPointerDown(ui::PointerData& data) {
    if (m_content->button >= 0) return;
    m_content->finger = data.id;
    m_content->button = data.button;
    m_content->wanted = true;
    m_content->SendPointer(PagePointer::Kind::Down, data, data.PressCamera());
}

void WebPage::OnPointerUp(ui::PointerData& data) {
    if (m_content->finger != data.id || m_content->button != data.button) return;
    m_content->SendPointer(PagePointer::Kind::Move, data, data.PressCamera());
    m_content->ReleasePointer();
}

void WebPage::OnPointerMove(ui::PointerData& data) {
    if (m_content->button < 0)
        m_content->SendPointer(PagePointer::Kind::Move, data, data.currentHit.camera.Get());
}

void WebPage::OnPointerExit(ui::PointerData& data) {
    // Send the pointer's position even though it's outside the image, so that nothing on the page stays
    // highlighted.
    if (m_content->button < 0)
        m_content->SendPointer(PagePointer::Kind::Move, data, data.currentHit.camera.Get());
}

void WebPage::OnDrag(ui::PointerData& data) {
    if (m_content->finger == data.id && m_content->button == data.button)
        m_content->SendPointer(PagePointer::Kind::Move, data, data.PressCamera());
    data.used = true;
}

void WebPage::OnScroll(ui::PointerData& data) {
    m_content->SendPointer(PagePointer::Kind::Wheel, data, data.currentHit.camera.Get());
    data.used = true;
}

// --- Keys

bool WebPage::IsEditing() const { return m_content->browser && m_content->browser->IsEditing(); }

void WebPage::ProcessKey(const ui::KeyEvent& key) {
    if (!m_content->browser) return;
    if (key.character >= 0x20 && key.character != 0x7F)
        m_content->browser->SendText(ToUtf8(std::u32string(1, key.character)));
    else
        m_content->browser->SendKey(key);
}

void WebPage::OnUpdateSelected(ui::EventData& data) {
    // Collect consecutive characters and send them to the page as one text, since an input method can enter a
    // whole text at once.
    std::u32string typed;
    const auto type = [&] {
        if (!typed.empty()) m_content->browser->SendText(ToUtf8(typed));
        typed.clear();
    };
    for (const ui::KeyEvent& key : ui::InputSource::Current().Keys()) {
        data.used = true;
        if (key.character >= 0x20 && key.character != 0x7F) {
            typed += key.character;
            continue;
        }
        type();
        ProcessKey(key);
    }
    type();
}

void WebPage::OnDeselect(ui::EventData&) { m_content->wanted = false; }

// --- Start and end

void web::Start(Application& application) {
    ComponentType::Register<WebPage>();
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
    if (g_browser == g_chromium.get()) g_browser = nullptr;
    g_chromium->End();
    g_chromium = nullptr;
}

}  // namespace engine
