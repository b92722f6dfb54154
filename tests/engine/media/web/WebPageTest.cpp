#include "engine/media/web/WebPage.h"

#include <gtest/gtest.h>

#include "engine/ui/widgets/Image.h"
#include "engine/ui/widgets/InputField.h"
#include "tests/engine/media/web/FakeBrowser.h"
#include "tests/engine/ui/UiStage.h"

using namespace engine;

namespace {

using Lines = std::vector<std::string>;

/// A page of 200 x 100 pixels on an image of 100 x 50, whose upper left corner is at (50, 150). The browser
/// is a fake that records what pages request. Taking the record with TakeCalls() empties it.
class WebPageTest : public UiStage {
protected:
    WebPageTest() {
        web::Start(*app);
        page = Add<ui::RawImage>("Page", {50, 100, 100, 50})->Owner().AddComponent<WebPage>();
        page->width = 200;
        page->height = 100;
    }
    ~WebPageTest() override {
        app.reset();
        web::Stop();
    }

    FakeBrowser browser;
    WebPage* page = nullptr;
};

TEST_F(WebPageTest, PageLoadsItsInitialAddressAndClosesWithItsObject) {
    page->initialAddress = "https://town/first";
    app->RunFrame();
    EXPECT_TRUE(page->Initialised());
    EXPECT_EQ(browser.TakeCalls(), Lines{"load https://town/first"});

    page->Owner().Destroy();
    app->RunFrame();
    EXPECT_EQ(browser.TakeCalls(), Lines{"closed"});
}

TEST_F(WebPageTest, AddressLoadedDuringInitialisationReplacesTheInitialOne) {
    page->initialAddress = "https://town/first";
    page->initialised += [&] { page->Load("https://town/second"); };
    app->RunFrame();
    EXPECT_EQ(browser.TakeCalls(), Lines{"load https://town/second"});
}

TEST_F(WebPageTest, PointerPositionIsInPixelsOfThePageFromItsUpperLeftCorner) {
    app->RunFrame();

    // This is 25 to the right of the image's upper left corner, and 10 below it. The page has twice as many
    // pixels as the image.
    Click({75, 140});
    input.Wheel({0, -1});
    app->RunFrame();

    EXPECT_EQ(browser.TakeCalls(), (Lines{"press 50 20", "release 50 20", "wheel -1"}));
}

TEST_F(WebPageTest, PageTakesKeysOnlyWhileOneOfItsTextFieldsIsEdited) {
    // The user presses the page, but no text field.
    app->RunFrame();
    Click({75, 140});
    browser.TakeCalls();
    input.Type("w");
    app->RunFrame();
    EXPECT_FALSE(ui::EventSystem::IsTyping());
    EXPECT_EQ(browser.TakeCalls(), Lines());

    browser.PageAt(0)->editing = true;
    app->RunFrame();
    EXPECT_TRUE(ui::EventSystem::IsTyping());
    input.Type("你好");
    input.TypeKey(ui::KeyCode::Backspace);
    input.Type("!");
    app->RunFrame();
    EXPECT_EQ(browser.TakeCalls(), (Lines{"type 你好", "key 8", "type !"}));  // 8 is Backspace

    // The user presses something else.
    Click({300, 10});
    EXPECT_FALSE(ui::EventSystem::IsTyping());
}

TEST_F(WebPageTest, PageThatTakesAllKeysGetsThemUnlessATextFieldElsewhereIsSelected) {
    page->takesKeys = true;
    ui::Button* button = Add<ui::Button>("Button", {200, 0, 50, 50});
    ui::InputField* field = Add<ui::InputField>("Field", {300, 0, 50, 50});
    app->RunFrame();

    // Types a letter, and returns what the page gets.
    const auto typeLetter = [&] {
        browser.TakeCalls();
        input.Type("w");
        app->RunFrame();
        return browser.TakeCalls();
    };
    EXPECT_EQ(typeLetter(), Lines{"type w"});
    button->Select();
    app->RunFrame();
    EXPECT_EQ(typeLetter(), Lines{"type w"});
    field->Select();
    app->RunFrame();
    EXPECT_EQ(typeLetter(), Lines());

    // The user presses the page.
    Click({75, 140});
    EXPECT_EQ(typeLetter(), Lines{"type w"});

    // Without the page, the client gets the keys again.
    page->Owner().Destroy();
    app->RunFrame();
    EXPECT_FALSE(ui::EventSystem::IsTyping());
}

}  // namespace
