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

class WebViews : public Zuzi::QEL::UI::UiTest {
protected:
    WebViews() {
        engine::web::Start(*app);
        RegisterWebViews();
        Vask::Internal::UI::RegisterEntryWindows();
        m_sink = engine::Logger::Shared().SetSink(
            [this](engine::Severity, std::string_view line) { text += std::string(line) + "\n"; });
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
    std::string text;

private:
    engine::Logger::Sink m_sink;
};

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

    WebPage& Load(const std::string& url) {
        PanowebHandler::Instance()->LoadUrl(url);
        app->RunFrame();
        return *browser.PageAt(browser.PageCount() - 1)->component;
    }
    /// Returns how often the balance was requested since the last call.
    size_t Refreshes() {
        const Lines calls = library.TakeCalls();
        return static_cast<size_t>(std::ranges::count_if(
            calls, [](const std::string& call) { return call.starts_with("world_get_coin"); }));
    }

    FakeLibrary library;
    std::shared_ptr<IWorldService> world;
};

TEST_F(WebWindows, EndInSeveralWaysAndEachAsksForTheBalanceOnce) {
    WebPage& shop = Load("https://town/shop");
    const Ref<WebPage> first = &shop, second = &Load("https://town/more"),
                       third = &Load("https://town/third");
    EXPECT_EQ(Shown("Windows"), Lines{"WebWindow"});
    for (const char* other : {"closed", "Close", ""}) shop.message.Raise(other);
    ASSERT_TRUE(first);
    EXPECT_EQ(Refreshes(), 0u);

    // The page is closed in two ways at the same time.
    shop.message += [&](const std::string&) { shop.secondaryClosed.Raise(); };
    shop.message.Raise("close");
    EXPECT_FALSE(first);
    EXPECT_EQ(Refreshes(), 1u);
    second->secondaryClosed.Raise();
    EXPECT_FALSE(second);
    EXPECT_EQ(Refreshes(), 1u);

    const Ref<SceneObject> bar = third->Owner().Parent()->Find("Bar");
    const auto press = [&](const char* name) {
        bar->Find(name)->GetComponent<engine::ui::Button>()->Press();
    };
    app->RunFrame();
    EXPECT_FALSE(bar->Find("Back")->Active());
    browser.PageAt(2)->canGoBack = true;
    app->RunFrame();
    EXPECT_TRUE(bar->Find("Back")->Active());
    browser.Calls();
    press("Back");
    press("Reload");
    EXPECT_EQ(browser.Calls(), (Lines{"back", "reload"}));
    press("Close");
    EXPECT_FALSE(third);
    EXPECT_EQ(Refreshes(), 1u);
    EXPECT_EQ(Shown("Windows"), Lines());
}

TEST_F(WebWindows, ShowTheErrorPageAndSayWhenNotEvenThatIsPossible) {
    WebPage& page = Load("https://town/shop?a=1");
    const SceneObject& note = *page.Owner().Find("NoBrowser");
    browser.Calls();
    page.failed.Raise("https://town/shop?a=1");
    const std::string error = "streaming-assets://HTML/errorPage.html#https%3A%2F%2Ftown%2Fshop%3Fa%3D1";
    EXPECT_EQ(browser.Calls(), Lines{"load " + error});
    EXPECT_FALSE(note.Active());
    page.failed.Raise(error);
    EXPECT_EQ(browser.Calls(), Lines());
    EXPECT_TRUE(note.Active());
}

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
        panel->closeClickEvent += [this] { heard += "close "; };
        panel->refreshClickEvent += [this] { heard += "refresh "; };
    }
    void Press(const char* name) { panel->Owner().Find(name)->GetComponent<engine::ui::Button>()->Press(); }

    Ref<CommonWebView> panel;
    std::string heard;
};

TEST_F(WebPanel, ItsButtonsDoWhatTheOwnerWants) {
    panel->LoadUrl("https://town/login?secret=1#top");
    for (int i = 0; i < 2; ++i) app->RunFrame();
    EXPECT_EQ(browser.Calls(), Lines{"load https://town/login?secret=1#top"});
    Press("Refresh");
    EXPECT_EQ(browser.Calls(), Lines{"reload"});
    EXPECT_THAT(panel->_webView->initialAddress,
                testing::MatchesRegex("https://town/login.secret=1&time=[0-9]+#top"));
    Press("Close");
    EXPECT_EQ(heard, "refresh close ");
    EXPECT_TRUE(panel) << "closing is the owner's";
    EXPECT_THAT(text, HasSubstr("LoadURL +https://town/login\n"));
    EXPECT_THAT(text, Not(HasSubstr("secret")));

    // The button "Refresh" adds the time to the address, even if the address has no query yet.
    panel->LoadUrl("https://town/login");
    Press("Refresh");
    EXPECT_THAT(panel->_webView->initialAddress, HasSubstr("login?time="));
}

TEST_F(WebPanel, TheFirstFocusWithANetworkRefreshesOnce) {
    const auto focus = [&] { panel->OnFocus(true); };
    focus();
    EXPECT_EQ(heard, "");
    engine::Device::Get().reachability = engine::Reachability::LocalNetwork;
    focus();
    focus();
    EXPECT_EQ(heard, "refresh ");
}

TEST_F(WebViews, PicturesLiveUntilTheirLastHolderLetsGo) {
    const std::vector<std::byte> pixels(2 * 3 * 4, std::byte{255});
    const auto get = [&](const std::string& url, size_t bytes = 24) {
        return WebTextureCache::Instance()->GetTexture2D(url, std::span(pixels).first(bytes), {2, 3},
                                                         engine::TextureFormat::Rgba8);
    };
    const auto first = get("a"), again = get("a", 0), other = get("b");
    EXPECT_EQ(first, again);
    EXPECT_EQ(first->Height(), 3);
    const auto release = [] { WebTextureCache::Instance()->Release("a"); };
    release();
    EXPECT_TRUE(first);
    release();
    EXPECT_FALSE(first);
    release();

    EXPECT_THROW(get("c", 5), engine::InvalidArgumentError);
    EXPECT_THAT(text, HasSubstr("【Vask WebTexture】: "));
    get("c");
    engine::Scenes::Get().Open("Next", engine::JsonData::Object(), engine::SceneMode::Single);
    EXPECT_FALSE(other) << "they go with the scene";
    EXPECT_TRUE(get("b"));
}

}  // namespace
}  // namespace Telvo::Spheral
