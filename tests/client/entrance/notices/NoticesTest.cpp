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

/// Returns the items of an announcement with this JSON content: a line with the type and the text of each.
Lines ItemsOf(const std::string& children) {
    Lines items;
    for (const auto& item : NoticeDetailData(R"({"child":)" + children + "}").datas)
        items.push_back(engine::EnumName(item.type) + (item.haveLi ? ", list entry: " : ": ") + item.detail);
    return items;
}

TEST(NoticeDetail, TreeOfElementsBecomesAListOfItems) {
    std::string deepTree = R"({"text":"deep"})";
    for (int i = 0; i < 90; ++i) deepTree = R"({"tag":"div","child":)" + deepTree + "}";
    const struct {
        const char* what;
        std::string children;
        Lines items;
    } cases[] = {
        {"a whole announcement",
         R"([{"tag":"h1","child":[{"node":"text","text":"Notice"}]},
             {"tag":"p","child":[{"text":"Line one"},{"tag":"br"},{"text":"Line two"}]},
             {"tag":"hr"},{"tag":"img","attr":{"src":"u"}}])",
         {"FirstTitle: Notice", "Content: Line one", "Content: \nLine two", "Line: ", "Image: u"}},
        {"titles of one kind become one",
         R"([{"tag":"h1","child":{"node":"text","text":"A"}},{"tag":"h2","child":{"node":"text","text":"B"}},
             {"tag":"h2","child":{"node":"text","text":"C"}}])",
         {"FirstTitle: A", "SecondTitle: BC"}},
        {"only the first paragraph of a list's entry is marked as an entry",
         R"([{"tag":"li","child":[{"tag":"p","child":[{"text":"A"}]},{"tag":"p","child":[{"text":"B"}]}]}])",
         {"Content, list entry: A", "Content: B"}},
        {"colours, bold and slanted",
         R"([{"tag":"span","attr":{"style":["color:","rgb(255,","102,","0);"]},"child":{"node":"text","text":"Hot"}},
             {"tag":"strong","child":{"node":"text","text":"b"}},{"tag":"em","child":{"node":"text","text":"i"}}])",
         {"Content: <color=#FF6600>Hot</color><b>b</b><i>i</i>"}},
        {"colours in another format, out of range or missing are ignored",
         R"([{"tag":"span","attr":{"style":["color:","#FF6600;"]},"child":{"node":"text","text":"A"}},
             {"tag":"span","attr":{"style":["color:","rgb(300,","0,","0);"]},"child":{"node":"text","text":"B"}},
             {"tag":"span","attr":{"style":["color:"]},"child":{"node":"text","text":"C"}}])",
         {"Content: ABC"}},
        {"a picture inside a text comes before it",
         R"([{"tag":"a","attr":{"href":"t"},"child":[{"tag":"img","attr":{"src":"u"}},{"node":"text","text":"here"}]}])",
         {"Image: u", "Content: <a href=t>here</a>"}},
        {"what is broken is left out",
         R"([{"tag":"img"},7,null,{"tag":"a","child":"x"},{"tag":5},{"text":"good"}])",
         {"Content: good"}},
        {"a text within 90 elements", deepTree, {"Content: deep"}},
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
    std::string CurrentAnnouncement(const std::string& title, const std::string& children) const {
        return Announcement(title, -1, 1, children);
    }
    /// Adds a picture to the server that is 10 pixels high. Returns its element for an announcement.
    std::string AddPicture(const std::string& path, int width) {
        const std::vector<std::byte> pixels(static_cast<size_t>(width) * 10 * 4);
        const std::string png = engine::EncodePngPicture(width, 10, pixels.data());
        server.Route("GET", path, [png](const outside::Request&, outside::Reply reply) { reply.Send(png); });
        return R"({"tag":"img","attr":{"src":")" + server.Url(path) + R"("}})";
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

    /// Returns a line for each picture: its own width, and the aspect ratio at which it's shown.
    static Lines ShownPictures() {
        Lines pictures;
        for (const auto& view : Part("Content").GetComponentsBelow<engine::ui::RawImage>()) {
            const engine::Vector2 size = view->Rectangle().Size();
            const auto picture = view->Picture();
            pictures.push_back(picture ? engine::Format("{0} pixels wide, shown at {1}:1", picture->Width(),
                                                        std::round(size.x / size.y))
                                       : "none");
        }
        return pictures;
    }
    static void SelectTitle(size_t index) {
        Part("Titles").GetComponentsBelow<Toggle>()[index]->SetIsOn(true);
    }
    /// Taps the first character of the text.
    static void Tap(HyperlinkText& text) {
        const engine::Rectangle area = text.Rectangle().Rect();
        engine::ui::PointerData tap;
        tap.position = engine::ui::WorldToScreen(
            nullptr, text.Rectangle().PointToWorld({area.x + 10, area.Top() - 15, 0}));
        text.OnPointerClick(tap);
    }

    Lines pages;
};

TEST_F(NoticeWindowTest, CurrentAnnouncementsAreRequestedEachTimeTheWindowOpens) {
    Answer({Announcement("ended", -2, -1, "[]"),
            Announcement("first", -1, 1, R"([{"tag":"li","child":[{"text":"entry"}]}])"), "7",
            Announcement("second", -1, 1, "[]"), Announcement("later", 1, 2, "[]")});
    Open();
    EXPECT_THAT(Texts("Titles"), ElementsAre("first", "second"));     // the 7 isn't an announcement
    EXPECT_THAT(Texts("Content"), ElementsAre("\u00A0\u00A0entry"));  // a list's entry, indented

    int closed = 0;
    Window()->onCloseEvent = [&] { ++closed; };
    Part("CloseButton").GetComponent<engine::ui::Button>()->Press();
    EXPECT_EQ(closed, 1);
    EXPECT_FALSE(Sees("Titles"));

    Answer({});
    Open();
    EXPECT_TRUE(Sees("Nothing"));
    EXPECT_THAT(Texts("Titles"), ElementsAre());
}

TEST_F(NoticeWindowTest, OnlyLinksToWebPagesOpen) {
    Answer({CurrentAnnouncement("Title", R"([
        {"tag":"a","attr":{"href":"https://ostrel.example/news#today"},"child":[{"node":"text","text":"news"}]},
        {"tag":"a","attr":{"href":"file:///etc/passwd"},"child":[{"node":"text","text":"file"}]},
        {"tag":"img","attr":{"src":"/etc/passwd"}}])")});
    Open();
    app->RunFrame();
    EXPECT_THAT(Texts("Content"), ElementsAre(HasSubstr("news"), HasSubstr("file")));
    EXPECT_EQ(ShownPictures(), Lines{"none"});  // a picture's place, which stays empty
    for (HyperlinkText* text : Part("Content").GetComponentsBelow<HyperlinkText>()) Tap(*text);
    EXPECT_EQ(pages, Lines{"https://ostrel.example/news#today"});
}

TEST_F(NoticeWindowTest, LatePictureStaysOutOfTheNextAnnouncement) {
    const std::string late = AddPicture("/late", /*width=*/20), quick = AddPicture("/quick", /*width=*/40);
    server.AddFault("/late", {.late = std::chrono::milliseconds(300)});
    Answer({CurrentAnnouncement("A", "[" + late + "]"), CurrentAnnouncement("B", "[" + quick + "]"),
            CurrentAnnouncement("C", engine::Format("[{0},{0},{0}]", late))});
    Open();

    // The user already reads the second announcement when the picture of the first one comes.
    SelectTitle(1);
    EXPECT_TRUE(Until([] { return ShownPictures() == Lines{"40 pixels wide, shown at 4:1"}; }));
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    Until([&] { return std::chrono::steady_clock::now() > end; });
    EXPECT_EQ(ShownPictures(), Lines{"40 pixels wide, shown at 4:1"});

    // The third announcement has the late picture three times, and shows it at once.
    SelectTitle(2);
    app->RunFrame();
    EXPECT_EQ(ShownPictures(), Lines(3, "20 pixels wide, shown at 2:1"));
}

TEST_F(NoticeWindowTest, LongListsTitlesAndTextsAreCutOff) {
    // "a" has one byte, and "字" has three.
    const auto makeTitle = [](int count) {
        std::string title = "a";
        for (int i = 0; i < count; ++i) title += "字";
        return title;
    };
    Lines elements(990, R"({"tag":"img","attr":{"src":"http://127.0.0.1:1/x.png"}})");
    elements.resize(2400, R"({"tag":"p","child":[{"text":"x"}]})");
    Lines announcements(150, CurrentAnnouncement("Title", "[]"));
    announcements.front() = CurrentAnnouncement(makeTitle(100'000), "[" + engine::Join(elements, ",") + "]");
    Answer(announcements);
    Open();

    // The limits are 100 announcements, 200 bytes of a title, and 1000 elements of a text, of these 20
    // pictures. So 10 paragraphs are left behind the 990 pictures.
    EXPECT_EQ(Texts("Titles").size(), 100u);
    EXPECT_EQ(Texts("Titles").front(), makeTitle(66) + "…");
    EXPECT_EQ(Texts("Content").size(), 10u);
    EXPECT_EQ(Part("Content").GetComponentsBelow<engine::ui::RawImage>().size(), 20u);
}

TEST_F(NoticeWindowTest, PositionsOfLinksCountOnlyVisibleCharacters) {
    const struct {
        const char *what, *text, *link;
    } cases[] = {
        {"tags are invisible", "<b>ab <a href=u>cd</a></b>", "u from 3 to 5"},
        {"characters of several bytes count once", "一二 <a href=u>三四</a>", "u from 3 to 5"},
        {"links are marked with this character, so it's removed", "a\uFDD0<a href=u>b</a>", "u from 1 to 2"},
        {"a tag without an address is visible", "<a href= ><a href=u><i>x</i></a>", "u from 10 to 11"},
        {"so is an incomplete tag", "<a href=u>x</a><a href=", "u from 0 to 1"},
    };
    HyperlinkText& text = *SceneObject::Create("Text", nullptr, true)->AddComponent<HyperlinkText>();
    for (const auto& [what, written, expected] : cases) {
        text.SetText(written);
        Lines links;
        for (const auto& link : text.Links())
            links.push_back(engine::Format("{0} from {1} to {2}", link.name, link.startIndex, link.endIndex));
        EXPECT_THAT(links, ElementsAre(expected)) << what;
    }
}

TEST_F(NoticeWindowTest, AppVersionHasOnlyItsFirstThreeParts) {
    // The translated text begins with a label, which isn't part of the version.
    MetaCore::Localization::LoadCSV("KEY=zh\nWaitPanelVersion=版本:{0}");
    for (const char* version : {"2.5.1.1034", "2.5.1"}) {
        engine::Device::Get().applicationVersion = version;
        EXPECT_EQ(NoticeMessage::GetAppVersion(), "2.5.1");
    }
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Notice
