#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/core/Localization.h"
#include "client/entrance/notices/NoticeMessage.h"
#include "client/entrance/notices/NoticeWindow.h"
#include "engine/device/Device.h"
#include "engine/render/Pixels.h"
#include "engine/ui/ScreenSpace.h"
#include "tests/client/entrance/login/LoginTest.h"

namespace Telvo::Zuzi::QEL::Notice {
namespace {

using engine::JsonData;
using engine::SceneObject;
using engine::ui::TextGraphic;
using engine::ui::Toggle;
using testing::ElementsAre;
using testing::HasSubstr;
using Lines = std::vector<std::string>;

/// Returns the items of an announcement with this JSON content: the type, "*" for an entry of a list, and the
/// text.
Lines ItemsOf(const std::string& children) {
    Lines items;
    for (const auto& item : NoticeDetailData(R"({"child":)" + children + "}").datas)
        items.push_back(engine::EnumName(item.type) + (item.haveLi ? "* " : " ") + item.detail);
    return items;
}

TEST(NoticeDetail, TreeOfElementsBecomesAListOfItems) {
    const std::string deep = [] {
        std::string tree;
        for (int i = 0; i < 90; ++i) tree += R"({"tag":"div","child":)";
        tree += R"({"text":"deep"})";
        for (int i = 0; i < 90; ++i) tree += "}";
        return tree;
    }();
    const struct {
        const char* what;
        std::string children;
        Lines items;
    } cases[] = {
        {"a whole announcement",
         R"([{"tag":"h1","child":[{"node":"text","text":"Notice"}]},
             {"tag":"p","child":[{"text":"Line one"},{"tag":"br"},{"text":"Line two"}]},
             {"tag":"hr"},{"tag":"img","attr":{"src":"u"}}])",
         {"FirstTitle Notice", "Content Line one", "Content \nLine two", "Line ", "Image u"}},
        {"titles of one kind become one",
         R"([{"tag":"h1","child":{"node":"text","text":"A"}},{"tag":"h2","child":{"node":"text","text":"B"}},
             {"tag":"h2","child":{"node":"text","text":"C"}}])",
         {"FirstTitle A", "SecondTitle BC"}},
        {"the first paragraph of an entry is the entry",
         R"([{"tag":"li","child":[{"tag":"p","child":[{"text":"A"}]},{"tag":"p","child":[{"text":"B"}]}]}])",
         {"Content* A", "Content B"}},
        {"colours, bold and slanted",
         R"([{"tag":"span","attr":{"style":["color:","rgb(255,","102,","0);"]},"child":{"node":"text","text":"Hot"}},
             {"tag":"strong","child":{"node":"text","text":"b"}},{"tag":"em","child":{"node":"text","text":"i"}}])",
         {"Content <color=#FF6600>Hot</color><b>b</b><i>i</i>"}},
        {"colours that are none",
         R"([{"tag":"span","attr":{"style":["color:","#FF6600;"]},"child":{"node":"text","text":"A"}},
             {"tag":"span","attr":{"style":["color:","rgb(300,","0,","0);"]},"child":{"node":"text","text":"B"}},
             {"tag":"span","attr":{"style":["color:"]},"child":{"node":"text","text":"C"}}])",
         {"Content ABC"}},
        {"a picture inside a text comes before it",
         R"([{"tag":"a","attr":{"href":"t"},"child":[{"tag":"img","attr":{"src":"u"}},{"node":"text","text":"here"}]}])",
         {"Image u", "Content <a href=t>here</a>"}},
        {"what is broken is left out",
         R"([{"tag":"img"},7,null,{"tag":"a","child":"x"},{"tag":5},{"text":"good"}])",
         {"Content good"}},
        {"a deep tree", deep, {"Content deep"}},
    };
    for (const auto& [what, children, items] : cases) EXPECT_EQ(ItemsOf(children), items) << what;
}

/// Fixture with a server whose announcements are set with Answer(). At first, there are none. `pages` gets
/// the addresses that the client opens in the browser.
class NoticeWindowTest : public Login::LoginTest {
protected:
    NoticeWindowTest()
        : LoginTest("phone", Login::LoginServices(),
                    {.contentFolder = BUILD_FOLDER "/content", .answersFolder = Answers()}) {
        RegisterNoticeTypes();
        engine::Device::Get().openUrl = [this](const std::string& url) { pages.push_back(url); };
        Answer({});
    }
    ~NoticeWindowTest() override { engine::Device::Get() = {}; }

    static std::filesystem::path Answers() {
        const auto folder =
            std::filesystem::path(testing::TempDir()) / ("notices-" + std::to_string(getpid()));
        std::filesystem::create_directories(folder);
        return folder;
    }
    static void Answer(const Lines& notices) {
        engine::files::Write(Answers() / "announcements.json",
                             R"({"data":[)" + engine::Join(notices, ",") + "]}");
    }
    /// Returns an announcement that is valid from `from` until `to`, both in hours from now.
    std::string Announcement(const std::string& title, int from, int to, const std::string& children) const {
        const auto at = [this](int hours) { return app->clock.UtcMilliseconds() + hours * 3'600'000; };
        JsonData notice;
        notice["begin_time"] = at(from);
        notice["end_time"] = at(to);
        notice["title"] = title;
        notice["content_to_json"]["child"] = JsonData::Parse(children);
        return notice.Write();
    }
    void Open() {
        UI::UIManager::Instance()->OpenWindow("mobile/UI/NoticeWindow.prefab", {}, true);
        ASSERT_TRUE(Until([this] { return Window() && (!Texts("Titles").empty() || Sees("Nothing")); }));
    }
    static engine::Maybe<NoticeWindow> Window() { return engine::Scenes::Get().FindFirst<NoticeWindow>(); }
    static SceneObject& Part(const std::string& name) {
        SceneObject* found = nullptr;
        engine::Scenes::Get().Walk(true, [&](SceneObject& object) {
            if (object.Name() == name) found = &object;
        });
        return *found;
    }
    static bool Sees(const std::string& name) { return Part(name).ActiveInHierarchy(); }
    static Lines Texts(const std::string& part) {
        Lines texts;
        for (const auto& text : Part(part).GetComponentsBelow<TextGraphic>()) texts.push_back(text->Text());
        return texts;
    }

    Lines pages;
};

TEST_F(NoticeWindowTest, CurrentAnnouncementsAreShownAndOnlyTheirWebLinksOpen) {
    const std::string links =
        R"([{"tag":"a","attr":{"href":"https://ostrel.example/news#today"},"child":[{"node":"text","text":"news"}]},
            {"tag":"a","attr":{"href":"file:///etc/passwd"},"child":[{"node":"text","text":"file"}]},
            {"tag":"img","attr":{"src":"/etc/passwd"}}])";
    Answer({Announcement("old", -2, -1, R"([{"text":"A"}])"),
            Announcement("first", -1, 1, R"([{"tag":"li","child":[{"text":"B"}]}])"), "7",
            Announcement("second", -1, 1, links), Announcement("later", 1, 2, R"([{"text":"D"}])")});

    // "old" has ended, "later" hasn't begun, and "7" isn't an announcement. The text is an entry of a list,
    // so it's indented.
    Open();
    EXPECT_THAT(Texts("Titles"), ElementsAre("first", "second"));
    EXPECT_THAT(Texts("Content"), ElementsAre("\u00A0\u00A0B"));

    // The second one has a link to a web page and one to a file. The user taps both.
    Part("Titles").GetComponentsBelow<Toggle>()[1]->SetIsOn(true);
    app->RunFrame();
    EXPECT_THAT(Texts("Content"), ElementsAre(HasSubstr("news"), HasSubstr("file")));
    for (const auto& text : Part("Content").GetComponentsBelow<HyperlinkText>()) {
        const engine::Rectangle shown = text->Rectangle().Rect();
        engine::ui::PointerData tap;
        tap.position = engine::ui::WorldToScreen(
            nullptr, text->Rectangle().PointToWorld({shown.x + 10, shown.Top() - 15, 0}));
        text->OnPointerClick(tap);
    }
    EXPECT_EQ(pages, Lines{"https://ostrel.example/news#today"});

    // The window requests the announcements again each time it opens.
    int closed = 0;
    Window()->onCloseEvent = [&] { ++closed; };
    Answer({});
    Part("CloseButton").GetComponent<engine::ui::Button>()->Press();
    EXPECT_EQ(closed, 1);
    EXPECT_FALSE(Sees("Titles"));
    Open();
    EXPECT_TRUE(Sees("Nothing"));
    EXPECT_THAT(Texts("Titles"), ElementsAre());
}

TEST_F(NoticeWindowTest, LatePictureStaysOutOfTheNextAnnouncement) {
    const auto picture = [this](const std::string& path, int width) {
        const std::vector<std::byte> pixels(static_cast<size_t>(width) * 10 * 4);
        const std::string png = engine::EncodePngPicture(width, 10, pixels.data());
        server.Route("GET", path, [png](const outside::Request&, outside::Reply reply) { reply.Send(png); });
        return R"({"tag":"img","attr":{"src":")" + server.Url(path) + R"("}})";
    };

    // The first announcement has a picture of 20 x 10 pixels, which comes 300 ms late. The second one has a
    // picture of 40 x 10 pixels, and the third one has the first picture three times.
    const std::string slow = picture("/slow", 20), quick = picture("/quick", 40);
    server.AddFault("/slow", {.late = std::chrono::milliseconds(300)});
    Answer({Announcement("A", -1, 1, "[" + slow + "]"), Announcement("B", -1, 1, "[" + quick + "]"),
            Announcement("C", -1, 1, engine::Format("[{0},{0},{0}]", slow))});
    Open();
    // Returns the width and the aspect ratio of each picture.
    const auto shown = [] {
        Lines pictures;
        for (const auto& view : Part("Content").GetComponentsBelow<engine::ui::RawImage>()) {
            const engine::Vector2 size = view->Rectangle().Size();
            const auto texture = view->Picture();
            pictures.push_back(
                texture ? engine::Format("{0} {1}", texture->Width(), std::round(size.x / size.y)) : "none");
        }
        return pictures;
    };
    const auto choose = [](size_t title) {
        Part("Titles").GetComponentsBelow<Toggle>()[title]->SetIsOn(true);
    };

    // Choose the second announcement while the first one is still loading its picture, and wait until that
    // picture has come.
    choose(1);
    EXPECT_TRUE(Until([&] { return shown() == Lines{"40 4"}; }));
    const auto late = std::chrono::steady_clock::now() + std::chrono::milliseconds(500);
    Until([&] { return std::chrono::steady_clock::now() > late; });
    EXPECT_EQ(shown(), Lines{"40 4"});

    // "/slow" has been loaded by now, so three new views show this picture at once.
    choose(2);
    app->RunFrame();
    EXPECT_EQ(shown(), (Lines{"20 2", "20 2", "20 2"}));
}

TEST_F(NoticeWindowTest, LongListsTitlesAndTextsAreCutOff) {
    // 150 announcements. The first one has a title of 300,001 bytes, 900 pictures and 1500 paragraphs.
    Lines parts(900, R"({"tag":"img","attr":{"src":"http://127.0.0.1:1/x.png"}})");
    parts.resize(2400, R"({"tag":"p","child":[{"text":"x"}]})");
    std::string title = "a";
    for (int i = 0; i < 100000; ++i) title += "字";
    Lines notices(150, Announcement("more", -1, 1, "[]"));
    notices.front() = Announcement(title, -1, 1, "[" + engine::Join(parts, ",") + "]");
    Answer(notices);
    Open();

    // At most 100 announcements, 200 bytes of a title, and 1000 elements of a text, of these 20 pictures.
    EXPECT_EQ(Texts("Titles").size(), 100u);
    EXPECT_EQ(Texts("Titles").front(), title.substr(0, 199) + "…");
    EXPECT_EQ(Texts("Content").size(), 100u);
    EXPECT_EQ(Part("Content").GetComponentsBelow<engine::ui::RawImage>().size(), 20u);
}

TEST_F(NoticeWindowTest, LinkRangesCountOnlyVisibleCharacters) {
    // A link without an address ("<a href= >") isn't a link, so its ten characters are visible.
    HyperlinkText& text = *SceneObject::Create("Text", nullptr, true)->AddComponent<HyperlinkText>();
    text.SetText("<b>一\uFDD0 <a href=u>二三</a></b> <a href= ><a href=v><i>x</i></a><a href=");
    Lines links;
    for (const auto& link : text.Links())
        links.push_back(engine::Format("{0} {1}-{2}", link.name, link.startIndex, link.endIndex));
    EXPECT_THAT(links, ElementsAre("u 2-4", "v 15-16"));
}

TEST_F(NoticeWindowTest, AppVersionHasOnlyItsFirstThreeParts) {
    // The translation puts a label before the version.
    MetaCore::Localization::LoadCSV("KEY=zh\nWaitPanelVersion=版本:{0}");
    engine::Device::Get().applicationVersion = "2.5.1.1034";
    EXPECT_EQ(NoticeMessage::GetAppVersion(), "2.5.1");
    engine::Device::Get().applicationVersion = "2.5.1";
    EXPECT_EQ(NoticeMessage::GetAppVersion(), "2.5.1");
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Notice
