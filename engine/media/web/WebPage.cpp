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
/// Within these, another press belongs to the same click.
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

/// What a page has while it's on the screen: the browser's end, and what the pointer did last.
class WebPage::Content {
public:
    explicit Content(WebPage& page) : m_page(page) {}

    PageSize Size() const;
    /// None when the camera looks past the image.
    std::optional<Vector2> Place(const ui::PointerData& data, const Camera* camera) const;
    void Point(PagePointer::Kind kind, const ui::PointerData& data, const Camera* camera);
    /// Lets go of what the pointer holds, where it was last.
    void Release();
    void Step();
    void FollowEditing();

    std::unique_ptr<BrowserPage> browser;
    Asset<Texture> picture;
    bool initialised = false, asked = false;
    /// Pressed since it was last deselected.
    bool wanted = false;
    /// The pointer that holds it, by its number and button.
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

// --- In each frame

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

void WebPage::Content::Step() {
    if (!browser) return;
    if (!initialised && browser->Ready()) {
        initialised = true;
        m_page.initialised.Raise();
        if (!asked && !m_page.initialAddress.empty()) m_page.Load(m_page.initialAddress);
    }
    m_size = Size();
    browser->Resize(m_size);
    if (browser->TakePicture(picture)) {
        if (const auto image = m_page.GetComponent<ui::RawImage>()) {
            image->SetPicture(picture);
            image->SetTint(Colour::White());
        }
    }
    FollowEditing();
}

/// Keys are the client's own unless there is something to write, or the page takes them all.
void WebPage::Content::FollowEditing() {
    ui::EventSystem* events = ui::EventSystem::Current();
    if (!events) return;
    const bool selected = events->Selected() == &m_page.Owner();
    const bool takes =
        m_page.takesKeys ? wanted || selected || !ui::EventSystem::IsTyping() : wanted && browser->Editing();
    if (takes && !selected) events->SetSelected(&m_page.Owner());
    if (!takes && selected) events->SetSelected(nullptr);
}

void WebPage::StepAll() {
    // By number: an event's handler may bring pages or take them away.
    for (size_t i = 0; i < Pages().size(); ++i) Pages()[i]->m_content->Step();
}

void WebPage::OnJoin() {
    Pages().push_back(this);
    if (!m_content->browser && Browser::Current())
        m_content->browser = Browser::Current()->Open(*this, m_content->Size());
    if (m_content->browser) m_content->browser->Show(true);
    m_content->wanted = takesKeys;
    // Until there is a picture, what lies behind can be seen.
    if (const auto image = GetComponent<ui::RawImage>(); image && !image->Picture())
        image->SetTint(Colour::Clear());
}

void WebPage::OnLeave() {
    std::erase(Pages(), this);
    m_content->Release();
    if (m_content->browser) m_content->browser->Show(false);
}

// --- What it can be told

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
        Tell(take, std::vector<WebCookie>());
}

// --- Pointers

std::optional<Vector2> WebPage::Content::Place(const ui::PointerData& data, const Camera* camera) const {
    const RectangleTransform* rectangle = RectangleTransform::Of(m_page.Owner());
    if (!rectangle) return std::nullopt;
    const std::optional<Vector2> point = ui::ScreenToLocal(*rectangle, data.position, camera);
    const Rectangle rect = rectangle->Rect();
    if (!point || rect.width <= 0 || rect.height <= 0) return std::nullopt;
    return Vector2{(point->x - rect.x) / rect.width * static_cast<float>(m_size.width),
                   (rect.Top() - point->y) / rect.height * static_cast<float>(m_size.height)};
}

void WebPage::Content::Point(PagePointer::Kind kind, const ui::PointerData& data, const Camera* camera) {
    const std::optional<Vector2> place = Place(data, camera);
    if (!browser || !place) return;
    // Phones and headsets have no wheel: there a mouse or a laser scrolls as a finger does.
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
    browser->Point(pointer);
}

void WebPage::Content::Release() {
    if (button < 0) return;
    m_last.kind = PagePointer::Kind::Up;
    m_last.clicks = m_clicks;
    if (browser) browser->Point(m_last);
    button = -1;
}

void WebPage::OnPointerDown(ui::PointerData& data) {
    if (m_content->button >= 0) return;
    m_content->finger = data.id;
    m_content->button = data.button;
    m_content->wanted = true;
    m_content->Point(PagePointer::Kind::Down, data, data.PressCamera());
}

void WebPage::OnPointerUp(ui::PointerData& data) {
    if (m_content->finger != data.id || m_content->button != data.button) return;
    m_content->Point(PagePointer::Kind::Move, data, data.PressCamera());
    m_content->Release();
}

void WebPage::OnPointerMove(ui::PointerData& data) {
    if (m_content->button < 0) m_content->Point(PagePointer::Kind::Move, data, data.current.camera.Get());
}

void WebPage::OnPointerExit(ui::PointerData& data) {
    // The place lies outside, so that nothing stays lit up.
    if (m_content->button < 0) m_content->Point(PagePointer::Kind::Move, data, data.current.camera.Get());
}

void WebPage::OnDrag(ui::PointerData& data) {
    if (m_content->finger == data.id && m_content->button == data.button)
        m_content->Point(PagePointer::Kind::Move, data, data.PressCamera());
    data.used = true;
}

void WebPage::OnScroll(ui::PointerData& data) {
    m_content->Point(PagePointer::Kind::Wheel, data, data.current.camera.Get());
    data.used = true;
}

// --- Keys

bool WebPage::Editing() const { return m_content->browser && m_content->browser->Editing(); }

void WebPage::ProcessKey(const ui::KeyEvent& key) {
    if (!m_content->browser) return;
    if (key.character >= 0x20 && key.character != 0x7F)
        m_content->browser->Type(ToUtf8(std::u32string(1, key.character)));
    else
        m_content->browser->Press(key);
}

void WebPage::OnUpdateSelected(ui::EventData& data) {
    // An input method brings whole texts; the page gets them as such.
    std::u32string typed;
    const auto type = [&] {
        if (!typed.empty()) m_content->browser->Type(ToUtf8(typed));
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

// --- The engine's part

void web::Start(Application& application) {
    ComponentType::Register<WebPage>();
    if (!g_browser) {
        g_chromium = std::make_shared<Chromium>();
        g_browser = g_chromium.get();
    }
    application.AddStep(FrameMoment::Animation, [] {
        if (g_browser) g_browser->Step();
        WebPage::StepAll();
    });
}

void web::Stop() {
    if (!g_chromium) return;
    if (g_browser == g_chromium.get()) g_browser = nullptr;
    g_chromium->End();
    g_chromium = nullptr;
}

}  // namespace engine
