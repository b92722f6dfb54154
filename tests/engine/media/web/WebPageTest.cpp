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
/// is a fake that records what pages request. Taking the record with Calls() empties it.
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

TEST_F(WebPageTest, LoadsItsInitialAddressInTheFirstFrame) {
    page->initialAddress = "https://town/first";
    app->RunFrame();
    EXPECT_TRUE(page->Initialised());
    EXPECT_EQ(browser.Calls(), (Lines{"load https://town/first"}));
}

TEST_F(WebPageTest, AddressThatIsLoadedAtTheStartReplacesTheInitialOne) {
    app->RunFrame();
    browser.Calls();

    WebPage* other = Add<ui::RawImage>("Other", {0, 0, 10, 10})->Owner().AddComponent<WebPage>();
    other->initialAddress = "https://town/first";
    other->initialised += [&] { other->Load("https://town/second"); };
    app->RunFrame();
    EXPECT_EQ(browser.Calls(), (Lines{"load https://town/second"}));

    // Destroying the object closes the page in the browser.
    other->Owner().Destroy();
    app->RunFrame();
    EXPECT_EQ(browser.Calls(), (Lines{"closed"}));
}

TEST_F(WebPageTest, PointerPositionIsInPixelsOfThePageFromItsUpperLeftCorner) {
    app->RunFrame();

    // 25 to the right of the image's upper left corner, and 10 below it. The page has twice as many pixels.
    Click({75, 140});
    input.Wheel({0, -1});
    app->RunFrame();

    EXPECT_EQ(browser.Calls(), (Lines{"press 50 20", "release 50 20", "wheel -1"}));
}

TEST_F(WebPageTest, TakesKeysOnlyWhileOneOfItsTextFieldsIsEdited) {
    // The user presses the page, but no text field.
    app->RunFrame();
    Click({75, 140});
    browser.Calls();
    input.Type("w");
    app->RunFrame();
    EXPECT_FALSE(ui::EventSystem::IsTyping());
    EXPECT_EQ(browser.Calls(), Lines());

    // Now a text field has the focus.
    browser.PageAt(0)->editing = true;
    app->RunFrame();
    EXPECT_TRUE(ui::EventSystem::IsTyping());
    input.Type("你好");
    input.TypeKey(ui::KeyCode::Backspace);
    input.Type("!");
    app->RunFrame();
    EXPECT_EQ(browser.Calls(), (Lines{"type 你好", "key 8", "type !"})) << "8 is Backspace";

    // Pressing something else ends it.
    Click({300, 10});
    EXPECT_FALSE(ui::EventSystem::IsTyping());
}

TEST_F(WebPageTest, PageWithTakesKeysGetsKeysUnlessTheUserTypesElsewhere) {
    WebPage* shop = Add<ui::RawImage>("Shop", {50, 100, 100, 50})->Owner().AddComponent<WebPage>();
    shop->takesKeys = true;
    ui::Button* button = Add<ui::Button>("Reload", {200, 0, 50, 50});
    ui::InputField* field = Add<ui::InputField>("Field", {300, 0, 50, 50});
    app->RunFrame();

    // Types a letter, and returns true if it was sent to the page.
    const auto typeAndCheckPageGetsIt = [&] {
        browser.Calls();
        input.Type("w");
        app->RunFrame();
        return browser.Calls() == Lines{"type w"};
    };
    EXPECT_TRUE(typeAndCheckPageGetsIt());

    // A selected button doesn't need the letters, but a text field does.
    button->Select();
    app->RunFrame();
    EXPECT_TRUE(typeAndCheckPageGetsIt());
    field->Select();
    app->RunFrame();
    EXPECT_FALSE(typeAndCheckPageGetsIt());

    // Pressing the page ends typing in the field.
    Click({75, 140});
    EXPECT_TRUE(typeAndCheckPageGetsIt());

    shop->Owner().Destroy();
    app->RunFrame();
    EXPECT_FALSE(ui::EventSystem::IsTyping());
}

}  // namespace
