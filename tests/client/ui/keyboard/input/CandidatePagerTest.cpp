#include "client/ui/keyboard/pager/CandidatePager.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Canvas.h"
#include "tests/client/ui/keyboard/input/InputTest.h"

namespace Telvo::VR::IME::Keyboard {

namespace {

using engine::RectangleTransform;
using engine::SceneObject;

/// Fixture for the pager that shows the words that the input method suggests. A page is 400 wide, a line of
/// words 350, and the cell of a word at least 100.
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

    void Show(const Lines& words) {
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

TEST_F(CandidatePagerTest, PacksWordsIntoLines) {
    struct Case {
        Lines words, lines;
    };
    for (const Case& c :
         {Case{{"aa", "bb", "cccc", "dd", "ee", "ff", "gg", "hh"}, {"aa bb dd ", "cccc ee ", "ff gg hh "}},
          // A word with seven letters or more fills a line.
          {{"a", "sevenss", "b", std::string(30, 'x')}, {"a b ", "sevenss ", std::string(30, 'x') + " "}},
          {{}, {}}}) {
        Show(c.words);
        EXPECT_EQ(Words(), c.lines);
    }
    EXPECT_FALSE(Visible("Pinyin")) << "an empty label";
    pager->UpdateDisplayPinyin("ni'hao");
    EXPECT_TRUE(Visible("Pinyin"));
}

TEST_F(CandidatePagerTest, EveryWordCanBeReached) {
    // Words that don't fit into a line wait for a later one. They must appear even if the input method has no
    // more words.
    for (const Lines& words :
         {Numbered(9), Numbered(10), Numbered(18), Numbered(27), Numbered(200),
          Lines{"a", "b", "long", "c", "long", "d", "e", "f", "long", "g", "long", "long"}}) {
        Show(words);
        EXPECT_FALSE(Visible("Down")) << "folded";
        Press("Expand");
        Run(0.3);
        EXPECT_EQ(RectangleTransform::Of(*strip)->Size().y, 150);
        int pages = 1;
        for (; Visible("Down") && pages < 100; ++pages) {
            Press("Down");
            Run(0.8);
            EXPECT_NEAR(Scrolled(), -400 * pages, 0.01);
        }
        std::string shown;
        const Lines lines = Words();
        for (const std::string& line : lines) shown += line;
        EXPECT_EQ(std::ranges::count(shown, ' '), static_cast<long>(words.size()));
        EXPECT_EQ(pages, static_cast<int>(lines.size() + 2) / 3);
        while (--pages > 0) {
            EXPECT_TRUE(Visible("Up"));
            Press("Up");
            Run(0.8);
        }
        EXPECT_NEAR(Scrolled(), 0, 0.01);
        EXPECT_FALSE(Visible("Up"));
    }
}

TEST_F(CandidatePagerTest, NewWordsAndHidingEndAScroll) {
    for (const bool hide : {false, true}) {
        Show(Numbered(100));
        Press("Expand");
        Run(0.3);
        Press("Down");
        Run(0.2);
        if (hide) pager->Hide();
        Show(Numbered(100));
        Run(1);
        EXPECT_EQ(Scrolled(), 0);
        EXPECT_EQ(RectangleTransform::Of(*strip)->Size().y, 50) << "folded";
        Press("Expand");
        Run(0.3);
        Press("Down");
        Run(0.8);
        EXPECT_NEAR(Scrolled(), -400, 0.01) << "the buttons work";
    }
}

TEST_F(CandidatePagerTest, AClickTellsWhichWordAlsoAfterHiddenRefills) {
    std::string chosen;
    pager->SetOnCandidateClickDelegate([&](std::shared_ptr<const CandidateInfo> word) {
        chosen = word->Word;
        Show({"next"});
    });
    canvas->SetActive(false);
    Show({"a", "b"});
    Show({"c", "d"});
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
