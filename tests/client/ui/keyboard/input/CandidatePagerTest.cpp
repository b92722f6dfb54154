#include "client/ui/keyboard/pager/CandidatePager.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Canvas.h"
#include "tests/client/ui/keyboard/input/InputTest.h"

namespace Telvo::VR::IME::Keyboard {

namespace {

using engine::RectangleTransform;
using engine::SceneObject;

/// Fixture for the pager that shows the words that the input method suggests. A page is 400 wide, a line of
/// words 350, and the cell of a word at least 100. At first, the strip is folded and shows a single line.
/// When it's expanded, it shows pages of three lines. Words come from a fake engine.
class CandidatePagerTest : public InputTest {
protected:
    CandidatePagerTest() {
        engine::ComponentType::Register<CandidatePager>();
        engine::Scenes::Get().Open("Strip", engine::JsonData::Parse(R"({"children":[{"name":"Canvas",
          "components":[{"type":"engine.RectangleTransform"},{"type":"engine.ui.Canvas"}],
          "children":[{"name":"Strip","components":[
              {"type":"engine.RectangleTransform","fields":{"sizeDelta":[400,50]}},
              {"type":"Telvo.VR.IME.Keyboard.CandidatePager","fields":{
                "m_PageUpButton":{"ref":"up"},"m_PageDownButton":{"ref":"down"},
                "m_ExpandButton":{"ref":"expand"},"m_FoldButton":{"ref":"fold"},
                "m_CandidateItemPrefab":{"ref":"cell"},"m_LinePrefab":{"ref":"line"},
                "m_ContentRect":{"ref":"lines"},"m_InputPinyinText":{"ref":"pinyin"},
                "m_PinyinGround":{"ref":"ground"},"m_LineWidth":350,"m_ItemMinWidth":100}}],
            "children":[
              {"name":"Lines","components":[
                {"id":"lines","type":"engine.RectangleTransform","fields":{"sizeDelta":[400,50]}},
                {"type":"engine.ui.GridLayout","fields":{"cellSize":[400,50],
                  "constraint":"FixedRowCount","startAxis":"Vertical"}}]},
              {"name":"Pinyin","id":"ground","components":[{"type":"engine.RectangleTransform"},{"id":"pinyin","type":"engine.ui.Label"}]},
              {"name":"Up","components":[{"type":"engine.RectangleTransform"},{"id":"up","type":"engine.ui.Button"}]},
              {"name":"Down","components":[{"type":"engine.RectangleTransform"},{"id":"down","type":"engine.ui.Button"}]},
              {"name":"Expand","components":[{"type":"engine.RectangleTransform"},{"id":"expand","type":"engine.ui.Button"}]},
              {"name":"Fold","active":false,"components":[{"type":"engine.RectangleTransform"},{"id":"fold","type":"engine.ui.Button"}]},
              {"name":"Line","id":"line","active":false,"components":[{"type":"engine.RectangleTransform"},{"type":"engine.ui.HorizontalLayout"}]},
              {"name":"Cell","id":"cell","active":false,"components":[{"type":"engine.RectangleTransform"},
                {"type":"engine.ui.LayoutElement"},{"type":"engine.ui.Image"},{"type":"engine.ui.Button"}],
               "children":[{"name":"Word","components":[{"type":"engine.RectangleTransform"},{"type":"engine.ui.Label"}]}]}
            ]}]}]})"),
                                   engine::SceneMode::Single);
        canvas = engine::Scenes::Get().Find("Canvas");
        strip = canvas->Find("Strip");
        pager = strip->GetComponent<CandidatePager>();
        UseFakeEngine({});
        Start();
        app->RunFrame();
    }

    void ShowWords(const Lines& words) {
        UseFakeEngine(words);
        InputMethod::HandleInput("ni");
        pager->UpdateWords();
    }
    /// Returns the words of each line.
    std::vector<Lines> GetWordsInLines() const {
        std::vector<Lines> lines;
        const SceneObject& content = *strip->Find("Lines");
        for (size_t i = 0; i < content.ChildCount(); ++i) {
            Lines& words = lines.emplace_back();
            const SceneObject& line = content.Child(i);
            for (size_t k = 0; k < line.ChildCount(); ++k)
                words.push_back(line.Child(k).GetComponentBelow<engine::ui::Label>(true)->Text());
        }
        return lines;
    }
    void Press(const SceneObject& button) { button.GetComponent<engine::ui::Button>()->onClick.Raise(); }
    void ClickSecondWord() { Press(strip->Find("Lines")->Child(0).Child(1)); }
    void ExpandStrip() {
        Press(*strip->Find("Expand"));
        Run(0.3);
    }
    /// Presses the page button "Up" or "Down", and waits until the strip has scrolled. That takes 0.7 s.
    void TurnPage(const std::string& button) {
        Press(*strip->Find(button));
        Run(0.8);
    }
    bool IsVisible(const std::string& part) const { return strip->Find(part)->Active(); }
    /// Returns how far the pages have moved: one page to the left is -400.
    float PagePosition() const { return RectangleTransform::Of(*strip->Find("Lines"))->AnchoredPosition().x; }
    float StripHeight() const { return RectangleTransform::Of(*strip)->Size().y; }
    void Run(double seconds) {
        const double end = app->clock.Time() + seconds;
        while (app->clock.Time() < end) app->RunFrame();
    }

    engine::Ref<SceneObject> canvas, strip;
    engine::Ref<CandidatePager> pager;
};

TEST_F(CandidatePagerTest, WordsArePackedIntoLines) {
    // Three words with up to three letters fit into a line. Words with up to six letters need twice the room,
    // and longer ones a whole line. If a word doesn't fit, shorter ones fill the line.
    const struct {
        Lines words;
        std::vector<Lines> lines;
    } cases[] = {
        {{"aa", "bb", "cccc", "dd", "ee", "ff", "gg", "hh"},
         {{"aa", "bb", "dd"}, {"cccc", "ee"}, {"ff", "gg", "hh"}}},
        {{"a", "sevenss", "b", std::string(30, 'x')}, {{"a", "b"}, {"sevenss"}, {std::string(30, 'x')}}},
        {{}, {}},
    };
    for (const auto& each : cases) {
        ShowWords(each.words);
        EXPECT_EQ(GetWordsInLines(), each.lines);
    }
}

TEST_F(CandidatePagerTest, PinyinIsHiddenWithoutWords) {
    ShowWords({});
    EXPECT_FALSE(IsVisible("Pinyin"));
    pager->UpdateDisplayPinyin("ni'hao");
    EXPECT_TRUE(IsVisible("Pinyin"));
}

TEST_F(CandidatePagerTest, EveryWordIsOnOneOfThePages) {
    for (const Lines& words :
         {NumberedWords(9), NumberedWords(10), NumberedWords(18), NumberedWords(27), NumberedWords(200),
          Lines{"a", "b", "long", "c", "long", "d", "e", "f", "long", "g", "long", "long"}}) {
        SCOPED_TRACE(words.size());
        ShowWords(words);
        EXPECT_FALSE(IsVisible("Down"));
        ExpandStrip();
        EXPECT_EQ(StripHeight(), 150);

        int pages = 1;
        for (; IsVisible("Down") && pages < 100; ++pages) {
            TurnPage("Down");
            EXPECT_NEAR(PagePosition(), -400 * pages, 0.01);
        }
        const std::vector<Lines> lines = GetWordsInLines();
        const int pagesOfThreeLines = static_cast<int>(lines.size() + 2) / 3;
        EXPECT_EQ(pages, pagesOfThreeLines);
        Lines shown;
        for (const Lines& line : lines) shown.insert(shown.end(), line.begin(), line.end());
        EXPECT_THAT(shown, testing::UnorderedElementsAreArray(words));

        for (; pages > 1; --pages) {
            EXPECT_TRUE(IsVisible("Up"));
            TurnPage("Up");
        }
        EXPECT_NEAR(PagePosition(), 0, 0.01);
        EXPECT_FALSE(IsVisible("Up"));
    }
}

TEST_F(CandidatePagerTest, NewWordsStopScrollingAndFoldTheStrip) {
    for (const bool isHiddenBefore : {false, true}) {
        SCOPED_TRACE(isHiddenBefore);
        ShowWords(NumberedWords(100));
        ExpandStrip();
        Press(*strip->Find("Down"));
        Run(0.2);  // the strip is still scrolling

        if (isHiddenBefore) pager->Hide();
        ShowWords(NumberedWords(100));
        Run(1);
        EXPECT_EQ(PagePosition(), 0);
        EXPECT_EQ(StripHeight(), 50);

        // The buttons still work.
        ExpandStrip();
        TurnPage("Down");
        EXPECT_NEAR(PagePosition(), -400, 0.01);
    }
}

TEST_F(CandidatePagerTest, ClickReportsTheShownWordAndCanReplaceAllWords) {
    std::string chosen;
    pager->SetOnCandidateClickDelegate([&](std::shared_ptr<const CandidateInfo> word) {
        chosen = word->Word;
        ShowWords({"next"});
    });

    // The words change while the keyboard is hidden.
    canvas->SetActive(false);
    ShowWords({"a", "b"});
    ShowWords({"c", "d"});
    canvas->SetActive(true);
    EXPECT_EQ(GetWordsInLines(), (std::vector<Lines>{{"c", "d"}}));

    ClickSecondWord();
    EXPECT_EQ(chosen, "d");
    EXPECT_EQ(GetWordsInLines(), std::vector<Lines>{Lines{"next"}});

    strip->Destroy();
    app->RunFrame();
    EXPECT_EQ(log, Lines{});
}

}  // namespace

}  // namespace Telvo::VR::IME::Keyboard
