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
    /// Returns a text for each line: its words, each with a space after it.
    Lines Words() const {
        Lines lines;
        const SceneObject& content = *strip->Find("Lines");
        for (size_t i = 0; i < content.ChildCount(); ++i) {
            std::string& line = lines.emplace_back();
            for (size_t k = 0; k < content.Child(i).ChildCount(); ++k)
                line += content.Child(i).Child(k).GetComponentBelow<engine::ui::Label>(true)->Text() + " ";
        }
        return lines;
    }
    void Press(const std::string& button) {
        strip->Find(button)->GetComponent<engine::ui::Button>()->onClick.Raise();
    }
    bool Visible(const std::string& button) const { return strip->Find(button)->Active(); }
    float Scrolled() const { return RectangleTransform::Of(*strip->Find("Lines"))->AnchoredPosition().x; }
    void Run(double seconds) {
        const double end = app->clock.Time() + seconds;
        while (app->clock.Time() < end) app->RunFrame();
    }

    engine::Ref<SceneObject> canvas, strip;
    engine::Ref<CandidatePager> pager;
};

TEST_F(CandidatePagerTest, WordsArePackedIntoLines) {
    // Three cells of 100 fit into a line. Words with up to three letters take one, and those with up to six
    // take two. If a word doesn't fit, later ones fill the line.
    struct Case {
        Lines words, lines;
    };
    for (const Case& c :
         {Case{{"aa", "bb", "cccc", "dd", "ee", "ff", "gg", "hh"}, {"aa bb dd ", "cccc ee ", "ff gg hh "}},
          // A word with seven letters or more fills a line.
          {{"a", "sevenss", "b", std::string(30, 'x')}, {"a b ", "sevenss ", std::string(30, 'x') + " "}},
          {{}, {}}}) {
        ShowWords(c.words);
        EXPECT_EQ(Words(), c.lines);
    }

    // Without words, there's no pinyin either, and its label is hidden.
    EXPECT_FALSE(Visible("Pinyin"));
    pager->UpdateDisplayPinyin("ni'hao");
    EXPECT_TRUE(Visible("Pinyin"));
}

TEST_F(CandidatePagerTest, EveryWordIsOnOneOfThePages) {
    // Words that don't fit into a line wait for a later one. They must appear even if the input method has no
    // more words.
    for (const Lines& words :
         {Numbered(9), Numbered(10), Numbered(18), Numbered(27), Numbered(200),
          Lines{"a", "b", "long", "c", "long", "d", "e", "f", "long", "g", "long", "long"}}) {
        SCOPED_TRACE(words.size());
        ShowWords(words);
        EXPECT_FALSE(Visible("Down"));
        Press("Expand");
        Run(0.3);
        EXPECT_EQ(RectangleTransform::Of(*strip)->Size().y, 150);

        // Turn to the last page. Each turn scrolls by the width of a page, and takes 0.7 s.
        int pages = 1;
        for (; Visible("Down") && pages < 100; ++pages) {
            Press("Down");
            Run(0.8);
            EXPECT_NEAR(Scrolled(), -400 * pages, 0.01);
        }

        // In the lines, a space follows each word.
        std::string shown;
        const Lines lines = Words();
        for (const std::string& line : lines) shown += line;
        EXPECT_EQ(std::ranges::count(shown, ' '), static_cast<long>(words.size()));
        EXPECT_EQ(pages, static_cast<int>(lines.size() + 2) / 3);

        // Turn back to the first page.
        while (--pages > 0) {
            EXPECT_TRUE(Visible("Up"));
            Press("Up");
            Run(0.8);
        }
        EXPECT_NEAR(Scrolled(), 0, 0.01);
        EXPECT_FALSE(Visible("Up"));
    }
}

TEST_F(CandidatePagerTest, NewWordsStopScrollingAndFoldTheStrip) {
    for (const bool hide : {false, true}) {
        SCOPED_TRACE(hide ? "hidden before the new words" : "visible all the time");
        ShowWords(Numbered(100));
        Press("Expand");
        Run(0.3);

        // New words come while the strip is still scrolling.
        Press("Down");
        Run(0.2);
        if (hide) pager->Hide();
        ShowWords(Numbered(100));
        Run(1);
        EXPECT_EQ(Scrolled(), 0);
        EXPECT_EQ(RectangleTransform::Of(*strip)->Size().y, 50);

        // The buttons still work.
        Press("Expand");
        Run(0.3);
        Press("Down");
        Run(0.8);
        EXPECT_NEAR(Scrolled(), -400, 0.01);
    }
}

TEST_F(CandidatePagerTest, ClickReportsTheWordThatIsShown) {
    std::string chosen;
    pager->SetOnCandidateClickDelegate([&](std::shared_ptr<const CandidateInfo> word) {
        chosen = word->Word;
        ShowWords({"next"});
    });

    // The words change while the strip is hidden.
    canvas->SetActive(false);
    ShowWords({"a", "b"});
    ShowWords({"c", "d"});
    canvas->SetActive(true);
    EXPECT_EQ(Words(), Lines{"c d "});

    strip->Find("Lines")->Child(0).Child(1).GetComponent<engine::ui::Button>()->onClick.Raise();
    EXPECT_EQ(chosen, "d");
    EXPECT_EQ(Words(), Lines{"next "});

    strip->Destroy();
    app->RunFrame();
    EXPECT_EQ(log, Lines{});
}

}  // namespace

}  // namespace Telvo::VR::IME::Keyboard
