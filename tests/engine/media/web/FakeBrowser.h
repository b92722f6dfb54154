#pragma once

#include <memory>
#include <utility>

#include "engine/media/web/Browser.h"

/// Replaces the real browser of all WebPages as long as it exists. Records what the pages request, and a test
/// sets how the browser responds:
///
///     FakeBrowser browser;
///     panel->LoadUrl("https://town/shop");
///     EXPECT_EQ(browser.TakeCalls(), (std::vector<std::string>{"load https://town/shop"}));
///     page->message.Raise("close");    // tests raise a page's events themselves
///
/// A page raises its event `initialised` in its first frame, but only after web::Start().
class FakeBrowser : public engine::Browser {
public:
    /// State of a page in the browser. Tests can change it, and read it even after the page has been closed.
    struct Page {
        engine::WebPage* component = nullptr;
        std::string address;
        bool ready = true, canGoBack = false, editing = false, open = true, shown = false;
    };

    FakeBrowser() : m_before(Current()) { SetCurrent(this); }
    ~FakeBrowser() override { SetCurrent(m_before); }
    FakeBrowser(const FakeBrowser&) = delete;
    FakeBrowser& operator=(const FakeBrowser&) = delete;

    /// Returns what pages have requested since the last call: "load ADDRESS", "reload", "stop", "back", "type
    /// TEXT", "key CODE", "press X Y", "release X Y", "wheel Y", "cookie STORE ADDRESS TEXT", "clear STORE"
    /// and "closed".
    std::vector<std::string> TakeCalls() { return std::exchange(*m_calls, {}); }
    const std::shared_ptr<Page>& PageAt(size_t index) const { return m_pages.at(index); }
    size_t PageCount() const { return m_pages.size(); }

    /// The result of GetCookies().
    std::vector<engine::WebCookie> cookies;

    std::unique_ptr<engine::BrowserPage> Open(engine::WebPage& page, const engine::PageSize&) override {
        m_pages.push_back(std::make_shared<Page>(Page{.component = &page}));
        return std::make_unique<View>(m_pages.back(), m_calls);
    }
    void SetCookie(engine::WebStore store, const std::string& address, const std::string& cookie) override {
        m_calls->push_back("cookie " + Name(store) + " " + address + " " + cookie);
    }
    void ClearCookies(engine::WebStore store) override { m_calls->push_back("clear " + Name(store)); }
    void GetCookies(engine::WebStore, const std::string&,
                    std::function<void(std::vector<engine::WebCookie>)> take) override {
        take(cookies);
    }

private:
    using Lines = std::vector<std::string>;

    class View : public engine::BrowserPage {
    public:
        View(std::shared_ptr<Page> page, std::shared_ptr<Lines> calls)
            : m_page(std::move(page)), m_calls(std::move(calls)) {}
        ~View() override {
            m_page->open = false;
            m_calls->push_back("closed");
        }
        bool Ready() const override { return m_page->ready; }
        void Load(const std::string& address) override {
            m_page->address = address;
            m_calls->push_back("load " + address);
        }
        void Reload() override { m_calls->push_back("reload"); }
        void Stop() override { m_calls->push_back("stop"); }
        void GoBack() override { m_calls->push_back("back"); }
        bool CanGoBack() const override { return m_page->canGoBack; }
        std::string Address() const override { return m_page->address; }
        void Resize(const engine::PageSize&) override {}
        void Show(bool shown) override { m_page->shown = shown; }
        bool UpdateTexture(engine::Asset<engine::Texture>&) override { return false; }
        void SendPointer(const engine::PagePointer& pointer) override {
            using Kind = engine::PagePointer::Kind;
            const auto text = [](float value) { return std::to_string(static_cast<int>(value)); };
            const std::string place = " " + text(pointer.place.x) + " " + text(pointer.place.y);
            if (pointer.kind == Kind::Down) m_calls->push_back("press" + place);
            if (pointer.kind == Kind::Up) m_calls->push_back("release" + place);
            if (pointer.kind == Kind::Wheel) m_calls->push_back("wheel " + text(pointer.wheel.y));
        }
        void SendKey(const engine::ui::KeyEvent& key) override {
            m_calls->push_back("key " + std::to_string(static_cast<int>(key.code)));
        }
        void SendText(const std::string& text) override { m_calls->push_back("type " + text); }
        bool IsEditing() const override { return m_page->editing; }

    private:
        std::shared_ptr<Page> m_page;
        std::shared_ptr<Lines> m_calls;
    };

    static std::string Name(engine::WebStore store) {
        return store == engine::WebStore::Windows ? "windows" : "panels";
    }

    Browser* m_before;
    std::shared_ptr<Lines> m_calls = std::make_shared<Lines>();
    std::vector<std::shared_ptr<Page>> m_pages;
};
