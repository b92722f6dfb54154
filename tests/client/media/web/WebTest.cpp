#include <gmock/gmock.h>

#include "client/core/session/NetworkManager.h"
#include "client/entrance/windows/Assembly.h"
#include "client/entrance/windows/CommonWebView.h"
#include "client/framework/ServiceManager.h"
#include "client/media/web/Assembly.h"
#include "client/media/web/PanowebHandler.h"
#include "client/media/web/WebTextureCache.h"
#include "client/media/web/WebView.h"
#include "client/world/Assembly.h"
#include "client/world/protocol/IWorldService.h"
#include "engine/base/Errors.h"
#include "engine/device/Device.h"
#include "tests/client/ui/UiTest.h"
#include "tests/client/world/FakeLibrary.h"
#include "tests/engine/media/web/FakeBrowser.h"

namespace Telvo::Spheral {
namespace {

using engine::Ref;
using engine::SceneObject;
using engine::WebPage;
using testing::HasSubstr;
using testing::Not;
using Lines = std::vector<std::string>;
using Zuzi::QEL::World::Protocol::IWorldService;

/// Fixture with the boot scene and a fake browser. `logText` has all lines of the log.
class WebViews : public Zuzi::QEL::UI::UiTest {
protected:
    WebViews() {
        engine::web::Start(*app);
        RegisterWebViews();
        Vask::Internal::UI::RegisterEntryWindows();
        m_sink = engine::Logger::Shared().SetSink(
            [this](engine::Severity, std::string_view line) { logText += std::string(line) + "\n"; });
    }
    ~WebViews() override {
        engine::Logger::Shared().SetSink(m_sink);
        engine::Device::Get() = engine::Device();
        engine::Scenes::Get().DestroyAll();
    }

    static SceneObject& Open(const std::string& scene) {
        const std::string whole = R"({"children": [)" + scene + "]}";
        engine::Scenes::Get().Open("Web", engine::JsonData::Parse(whole), engine::SceneMode::Additive);
        return *engine::Scenes::Get().Find("Web");
    }

    FakeBrowser browser;
    std::string logText;

private:
    engine::Logger::Sink m_sink;
};

/// Fixture with the component that opens web pages in windows of their own.
class WebWindows : public WebViews {
protected:
    WebWindows() {
        APPFramework::ServiceManager::RegisterServiceByAssembly(Zuzi::QEL::World::WorldServices());
        world = APPFramework::ServiceManager::Get<IWorldService>();
        world->Init();
        Zuzi::QEL::MetaCore::NetworkManager::Instance();
        Open(R"({"name": "Web", "components": [{"type": "Telvo.Spheral.PanowebHandler",
                 "fields": {"webView": {"asset": "mobile/UI/WebWindow.prefab"}}}]})");
        library.TakeCalls();
    }
    ~WebWindows() override {
        world->Uninit();
        library.AnswerAll(3);
        APPFramework::ServiceManager::ClearService();
    }

    /// Opens a window with this page.
    WebPage& OpenWindow(const std::string& url) {
        PanowebHandler::Instance()->LoadUrl(url);
        app->RunFrame();
        return *browser.PageAt(browser.PageCount() - 1)->component;
    }
    /// Returns how often the user's balance of coins was requested since the last call. That happens when a
    /// window closes, because its page may have been a shop.
    size_t TakeBalanceRequestCount() {
        const Lines calls = library.TakeCalls();
        return static_cast<size_t>(std::ranges::count_if(
            calls, [](const std::string& call) { return call.starts_with("world_get_coin"); }));
    }

    FakeLibrary library;
    std::shared_ptr<IWorldService> world;
};

TEST_F(WebWindows, CloseMessageOrSecondaryWindowClosesWindowAndRequestsBalanceOnce) {
    const Ref<WebPage> first = &OpenWindow("https://town/shop"), second = &OpenWindow("https://town/more");
    EXPECT_EQ(VisibleViews("Windows"), Lines{"WebWindow"});

    for (const char* other : {"closed", "Close", ""}) first->message.Raise(other);
    ASSERT_TRUE(first);
    EXPECT_EQ(TakeBalanceRequestCount(), 0u);

    // When the page asks to be closed, a window that it has opened closes, too.
    WebPage& page = *first;
    page.message += [&](const std::string&) { page.secondaryClosed.Raise(); };
    page.message.Raise("close");
    EXPECT_FALSE(first);
    EXPECT_EQ(TakeBalanceRequestCount(), 1u);

    second->secondaryClosed.Raise();
    EXPECT_FALSE(second);
    EXPECT_EQ(VisibleViews("Windows"), Lines());
    EXPECT_EQ(TakeBalanceRequestCount(), 1u);
}

TEST_F(WebWindows, ButtonsGoBackReloadAndClose) {
    const Ref<WebPage> page = &OpenWindow("https://town/shop");
    const Ref<SceneObject> bar = page->Owner().Parent()->Find("Bar");
    const auto press = [&](const char* name) {
        bar->Find(name)->GetComponent<engine::ui::Button>()->Press();
    };

    // "Back" is only shown if there is a page to go back to.
    app->RunFrame();
    EXPECT_FALSE(bar->Find("Back")->Active());
    browser.PageAt(0)->canGoBack = true;
    app->RunFrame();
    EXPECT_TRUE(bar->Find("Back")->Active());

    browser.TakeCalls();
    press("Back");
    press("Reload");
    EXPECT_EQ(browser.TakeCalls(), (Lines{"back", "reload"}));

    press("Close");
    EXPECT_FALSE(page);
    EXPECT_EQ(VisibleViews("Windows"), Lines());
    EXPECT_EQ(TakeBalanceRequestCount(), 1u);
}

TEST_F(WebWindows, FailedPageIsReplacedByErrorPageAndFailedErrorPageByNote) {
    WebPage& page = OpenWindow("https://town/shop?a=1");
    const SceneObject& note = *page.Owner().Find("NoBrowser");
    browser.TakeCalls();

    // The error page gets the failed address, so that its button can load it again.
    page.failed.Raise("https://town/shop?a=1");
    const std::string errorPage = "streaming-assets://HTML/errorPage.html#https%3A%2F%2Ftown%2Fshop%3Fa%3D1";
    EXPECT_EQ(browser.TakeCalls(), Lines{"load " + errorPage});
    EXPECT_FALSE(note.Active());

    page.failed.Raise(errorPage);
    EXPECT_EQ(browser.TakeCalls(), Lines());
    EXPECT_TRUE(note.Active());
}

/// Fixture with a panel that has a web page and the buttons "Close" and "Refresh". The device has no network.
class WebPanel : public WebViews {
protected:
    WebPanel() {
        engine::Device::Get().reachability = engine::Reachability::None;
        SceneObject& root = Open(R"({"name": "Web", "components": [
            {"type": "engine.RectangleTransform"}, {"type": "engine.WebPage", "id": "page", "fields": {"store": "Panels"}},
            {"type": "Telvo.Vask.Internal.UI.CommonWebView", "fields": {
                "_webView": {"ref": "page"}, "closeBtn": {"ref": "close"}, "refreshBtn": {"ref": "refresh"}}}],
            "children": [
                {"name": "Close", "components": [{"type": "engine.RectangleTransform"}, {"type": "engine.ui.Button", "id": "close"}]},
                {"name": "Refresh", "components": [{"type": "engine.RectangleTransform"}, {"type": "engine.ui.Button", "id": "refresh"}]}]})");
        panel = root.GetComponent<CommonWebView>();
        panel->closeClickEvent += [this] { events.push_back("close"); };
        panel->refreshClickEvent += [this] { events.push_back("refresh"); };
    }
    /// Loads a page, and runs the frames that the panel needs for that.
    void LoadPage(const std::string& url) {
        panel->LoadUrl(url);
        for (int i = 0; i < 2; ++i) app->RunFrame();
    }
    void Press(const char* name) { panel->Owner().Find(name)->GetComponent<engine::ui::Button>()->Press(); }

    Ref<CommonWebView> panel;
    /// The panel's events: "close" and "refresh".
    Lines events;
};

TEST_F(WebPanel, ButtonsRaiseTheirEventsAndRefreshReloadsThePage) {
    LoadPage("https://town/login?secret=1#top");
    EXPECT_EQ(browser.TakeCalls(), Lines{"load https://town/login?secret=1#top"});

    // With a new "time", the page doesn't come from a cache.
    Press("Refresh");
    EXPECT_EQ(browser.TakeCalls(), Lines{"reload"});
    EXPECT_THAT(panel->_webView->initialAddress,
                testing::MatchesRegex("https://town/login[?]secret=1&time=[0-9]+#top"));

    // "Close" doesn't close the panel. Whoever owns it does that.
    Press("Close");
    EXPECT_EQ(events, (Lines{"refresh", "close"}));
    EXPECT_TRUE(panel);

    // The log has the address without its parameters, which may be secret.
    EXPECT_THAT(logText, HasSubstr("LoadURL +https://town/login\n"));
    EXPECT_THAT(logText, Not(HasSubstr("secret")));

    // An address without parameters gets the time, too.
    LoadPage("https://town/login");
    Press("Refresh");
    EXPECT_THAT(panel->_webView->initialAddress, testing::MatchesRegex("https://town/login[?]time=[0-9]+"));
}

TEST_F(WebPanel, OnlyFirstFocusWithNetworkRefreshesPage) {
    // The device has no network yet.
    panel->OnFocus(/*focused=*/true);
    EXPECT_EQ(events, Lines());

    engine::Device::Get().reachability = engine::Reachability::LocalNetwork;
    panel->OnFocus(/*focused=*/true);
    EXPECT_EQ(events, Lines{"refresh"});
    panel->OnFocus(/*focused=*/true);
    EXPECT_EQ(events, Lines{"refresh"});
}

TEST_F(WebViews, CachedTextureIsDestroyedWithItsLastUserOrItsScene) {
    // Returns the texture with this address from the cache, and counts a new user. A texture that isn't there
    // is created from 2 x 3 white pixels, which need 24 bytes.
    const auto getTexture = [](const std::string& url, size_t byteCount = 24) {
        const std::vector<std::byte> pixels(byteCount, std::byte{255});
        return WebTextureCache::Instance()->GetTexture2D(url, pixels, {2, 3}, engine::TextureFormat::Rgba8);
    };

    // The second user gets the same texture, so its bytes don't matter.
    const auto first = getTexture("a"), second = getTexture("a", /*byteCount=*/0), other = getTexture("b");
    EXPECT_EQ(first, second);
    EXPECT_EQ(first->Height(), 3);
    WebTextureCache::Instance()->Release("a");
    EXPECT_TRUE(first);
    WebTextureCache::Instance()->Release("a");
    EXPECT_FALSE(first);
    // A further call has no effect.
    WebTextureCache::Instance()->Release("a");

    // Too few bytes are refused, and leave nothing in the cache.
    EXPECT_THROW(getTexture("c", /*byteCount=*/5), engine::InvalidArgumentError);
    EXPECT_THAT(logText, HasSubstr("【Vask WebTexture】: "));
    EXPECT_TRUE(getTexture("c"));

    engine::Scenes::Get().Open("Next", engine::JsonData::Object(), engine::SceneMode::Single);
    EXPECT_FALSE(other);
    EXPECT_TRUE(getTexture("b"));
}

}  // namespace
}  // namespace Telvo::Spheral
