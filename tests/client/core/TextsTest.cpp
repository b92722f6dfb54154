#include "client/core/Lang.h"
#include "client/core/Localization.h"
#include "engine/ui/Ui.h"
#include "engine/ui/widgets/Label.h"
#include "tests/engine/assets/CatalogFixture.h"

#include <gmock/gmock.h>

namespace {

using namespace Telvo::Zuzi::QEL::MetaCore;
using Lines = std::vector<std::string>;

/// Returns the table's rows, with each cell in brackets.
Lines ReadRows(const std::string& table) {
    Lines rows;
    ByteReader reader(table);
    while (const ByteReader::Row* row = reader.ReadCSV()) {
        rows.emplace_back();
        for (const std::string& cell : *row) rows.back() += "[" + cell + "]";
    }
    return rows;
}

TEST(ByteReader, TablesAreSplitIntoRowsAndCells) {
    const struct {
        const char* rule;
        const char* table;
        Lines rows;
    } cases[] = {
        {"Lines end with CR, LF or both.", "a=1\rb=2\nc=3\r\nd=4", {"[a][1]", "[b][2]", "[c][3]", "[d][4]"}},
        {"Empty lines are left out.", "你好=世界\r\n\r\na=1", {"[你好][世界]", "[a][1]"}},
        {"An empty last cell is left out.", "a=b=c=", {"[a][b][c]"}},
        {"\\n stands for a line break.", "a=x\\ny", {"[a][x\ny]"}},
        {"A quoted cell can contain =, line breaks and doubled quotes.",
         "a=\"x=1, \"\"y\"\"\r\nz\"\nb=1",
         {"[a][x=1, \"y\"\nz]", "[b][1]"}},
        {"A quoted cell keeps its empty lines.", "a=\"1\n\n2\"=3", {"[a][1\n\n2][3]"}},
        {"A quoted cell can be empty.", "\"\"=v", {"[][v]"}},
        {"Text before a quote is lost.", "lost\"cell\"", {"[cell]"}},
        {"Reading ends at a quote that is never closed.", "a=1\nb=\"never ends", {"[a][1]"}},
        {"An empty table has no rows.", "", {}},
    };
    for (const auto& [rule, table, rows] : cases) EXPECT_EQ(ReadRows(table), rows) << rule;
}

TEST(Localization, TableWithoutSecondColumnInItsHeaderIsRefused) {
    EXPECT_FALSE(Localization::LoadCSV("KEY\nrefused=text"));
    EXPECT_FALSE(Localization::Exists("refused"));
}

TEST(Localization, TextsAreFoundByTheirKeys) {
    // The first row is the header. If a key comes twice, its last text counts.
    ASSERT_TRUE(Localization::LoadCSV("KEY=text\nsum=x@@y z\nhi={0} and {1}\nhi=Hi {0}, {1}"));

    // Get() turns "@@" into "=" and spaces into non-breaking ones. Get1() returns the text as it's written.
    EXPECT_EQ(Localization::Get("sum"), "x=y\u00A0z");
    EXPECT_EQ(Localization::Get1("sum"), "x@@y z");

    // A placeholder without a value stays.
    EXPECT_EQ(Localization::Get("hi", 5), "Hi\u00A05,\u00A0{1}");

    // An unknown key stands for itself.
    EXPECT_EQ(Localization::Get("unknown key"), "unknown key");
    EXPECT_EQ(Localization::Get1("unknown key"), "unknown key");
}

/// Fixture with a Chinese and a French table in the asset catalog.
class LanguageTest : public engine::test::CatalogTest {
protected:
    LanguageTest() {
        Ship({{"zh", "text", "zh.json", "KEY=text\nhello=你好\nonlyInChinese=只有"},
              {"fr", "text", "fr.json", "KEY=text\nhello=salut"}});
        Start();
        engine::ui::Start(*app);
    }
    /// Switches to the table and waits until it's loaded.
    void LoadLanguage(const std::string& name) {
        Localization::SwitchLan(name);
        ASSERT_TRUE(app->RunUntil([] { return Localization::Exists("hello"); }));
    }
};

TEST_F(LanguageTest, SecondSwitchCancelsTheFirst) {
    LoadLanguage("fr");
    Localization::SwitchLan("zh");
    // The French texts are gone. Until a table is loaded, each key stands for itself.
    EXPECT_EQ(Localization::Get("hello"), "hello");

    LoadLanguage("fr");
    // Give the Chinese table time to arrive, too.
    for (int i = 0; i < 5; ++i) app->RunFrame();
    EXPECT_FALSE(Localization::Exists("onlyInChinese"));
}

TEST_F(LanguageTest, LabelIsTranslatedWheneverItsHelperIsEnabled) {
    LoadLanguage("fr");
    engine::SceneObject* object = engine::SceneObject::Create("Label", nullptr, true);
    const auto label = object->AddComponent<engine::ui::Label>();
    label->SetText("hello");
    const auto helper = object->AddComponent<LocalizationHelper>();
    app->RunFrame();
    EXPECT_EQ(label->Text(), "salut");

    const auto enableHelperAgain = [&] {
        helper->SetEnabled(false);
        helper->SetEnabled(true);
    };
    LoadLanguage("zh");
    enableHelperAgain();
    EXPECT_EQ(label->Text(), "你好");

    // An unknown key leaves the label as it is.
    helper->_key = "unknown key";
    enableHelperAgain();
    EXPECT_EQ(label->Text(), "你好");
}

TEST(Lang, NoBuiltInTextIsMissing) {
    const Lang& lang = Lang::Instance();
    EXPECT_EQ(lang.langs.Count(), 140u);
    EXPECT_EQ(lang.error_langs.Count(), 18u);
}

TEST(Lang, TextIsFormattedOrEmptyIfUnknown) {
    EXPECT_EQ(Lang::Instance().FormatString("current_version", "2.5"), "当前版本为:V2.5");
    EXPECT_EQ(Lang::Instance().FormatString("unknown", "2.5"), "");
}

TEST(Lang, UnknownErrorHasTheDefaultText) {
    const Lang& lang = Lang::Instance();
    EXPECT_EQ(lang.FormatErrorString("Char_Add_SexErr", /*defaultTips=*/"Login_CommonError"),
              "请选择您的角色性别");
    const std::string text = lang.FormatErrorString("unknown", /*defaultTips=*/"Login_CommonError");
    EXPECT_TRUE(text.starts_with("登录服务异常，请稍后重试或联系 ")) << text;

    // Without a known default text, the text is empty.
    EXPECT_EQ(lang.FormatErrorString("unknown", /*defaultTips=*/""), "");
    EXPECT_EQ(lang.FormatErrorString("unknown", /*defaultTips=*/"also unknown"), "");
}

}  // namespace
