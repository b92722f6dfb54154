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
Lines Rows(const std::string& table) {
    Lines rows;
    ByteReader reader(table);
    while (const ByteReader::Row* row = reader.ReadCSV()) {
        rows.emplace_back();
        for (const std::string& cell : *row) rows.back() += "[" + cell + "]";
    }
    return rows;
}

TEST(ByteReader, Tables) {
    const struct {
        const char* table;
        Lines rows;
    } cases[] = {
        {"KEY=text\r\n\r\n你好=世界\ra=b=c=", {"[KEY][text]", "[你好][世界]", "[a][b][c]"}},
        {"a=\"x=1, \"\"y\"\"\r\nz\"\nb=1", {"[a][x=1, \"y\"\nz]", "[b][1]"}},
        {"a=\"1\n\n2\"=3", {"[a][1\n\n2][3]"}},
        {"a=x\\ny\n\"\"=v\nlost\"cell\"", {"[a][x\ny]", "[][v]", "[cell]"}},
        {"a=1\nb=\"never ends", {"[a][1]"}},
        {"", {}},
    };
    for (const auto& [table, rows] : cases) EXPECT_EQ(Rows(table), rows) << table;
}

TEST(Localization, Lookups) {
    EXPECT_FALSE(Localization::LoadCSV("alone\na=b"));
    EXPECT_FALSE(Localization::Exists("a"));
    EXPECT_TRUE(Localization::LoadCSV("k=t\nsum=x@@y z\nhi={0} and {1}\nhi=Hi {0}, {1}"));
    EXPECT_EQ(Localization::Get("sum"), "x=y\u00A0z");
    EXPECT_EQ(Localization::Get1("sum"), "x@@y z");
    EXPECT_EQ(Localization::Get("hi", 5), "Hi\u00A05,\u00A0{1}");
    EXPECT_EQ(Localization::Get("not there"), "not there");
    EXPECT_EQ(Localization::Get1("not there"), "not there");
}

using LanguageTest = engine::test::CatalogTest;

TEST_F(LanguageTest, LabelsTakeTheLastTableThatWasAskedFor) {
    Ship({{"zh", "text", "zh.json", "KEY=text\nhello=你好\nonly=只有"},
          {"fr", "text", "fr.json", "KEY=text\nhello=salut"}});
    Start();
    engine::ui::Start(*app);
    Localization::SwitchLan("zh");
    Localization::SwitchLan("fr");
    EXPECT_EQ(Localization::Get("hello"), "hello");
    ASSERT_TRUE(app->RunUntil([] { return Localization::Exists("hello"); }));
    for (int i = 0; i < 5; ++i) app->RunFrame();
    EXPECT_FALSE(Localization::Exists("only"));

    auto* object = engine::SceneObject::Create("Label", nullptr, true);
    const auto label = object->AddComponent<engine::ui::Label>();
    label->SetText("hello");
    const auto helper = object->AddComponent<LocalizationHelper>();
    app->RunFrame();
    EXPECT_EQ(label->Text(), "salut");

    Localization::SwitchLan("zh");
    ASSERT_TRUE(app->RunUntil([] { return Localization::Exists("hello"); }));
    helper->SetEnabled(false);
    helper->SetEnabled(true);
    EXPECT_EQ(label->Text(), "你好");
    helper->_key = "unknown";
    helper->SetEnabled(false);
    helper->SetEnabled(true);
    EXPECT_EQ(label->Text(), "你好");
}

TEST(Lang, BuiltInTexts) {
    const Lang& lang = Lang::Instance();
    EXPECT_EQ(lang.langs.Count(), 140u);
    EXPECT_EQ(lang.error_langs.Count(), 18u);
    EXPECT_EQ(lang.FormatString("current_version", "2.5"), "当前版本为:V2.5");
    EXPECT_EQ(lang.FormatString("no such text", 1), "");
    EXPECT_EQ(lang.FormatErrorString("Char_Add_SexErr", "x"), "请选择您的角色性别");
    const std::string fallback = lang.FormatErrorString("x", "Login_CommonError");
    EXPECT_EQ(fallback.find("登录服务异常，请稍后重试或联系 "), 0u) << fallback;
    EXPECT_EQ(lang.FormatErrorString("x", ""), "");
    EXPECT_EQ(lang.FormatErrorString("x", "y"), "");
}

}  // namespace
