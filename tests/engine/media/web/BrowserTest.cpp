#include <gmock/gmock.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>

#include "engine/base/Log.h"
#include "engine/device/Device.h"
#include "engine/device/Files.h"
#include "engine/media/web/Chromium.h"
#include "engine/media/web/WebPage.h"
#include "engine/net/Url.h"
#include "engine/ui/widgets/Image.h"
#include "outside/server/LocalServer.h"
#include "tests/engine/ui/UiStage.h"

using namespace engine;
using namespace std::chrono_literals;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;

namespace {

using Lines = std::vector<std::string>;

/// Shows pages from a local server in the real browser. `events` has the events of all pages, such as
/// "finished /page", and `log` has everything that was logged.
class BrowserTest : public UiStage {
protected:
    BrowserTest() {
        std::string pattern = testing::TempDir() + "ostrel-XXXXXX";
        Settings::Get().data = root = mkdtemp(pattern.data());
        Settings::Get().profile = "desktop";
        m_sink = Logger::Shared().SetSink([this](Severity, std::string_view line) {
            const std::lock_guard lock(m_mutex);
            (log += line) += '\n';
        });
        server.Route("GET", "/page", [](const outside::Request&, outside::Reply reply) {
            reply.Send(files::Read(TEST_DATA "/Page.html"), "text/html");
        });
        server.Route("GET", "/next", [](const outside::Request&, outside::Reply reply) {
            reply.Send("<body style='background:blue'>", "text/html");
        });
        server.Route("GET", "/second", [](const outside::Request&, outside::Reply reply) {
            reply.Send("<body style='background:red' onclick='window.close()'>", "text/html");
        });
        server.Route("GET", "/file", [](const outside::Request&, outside::Reply reply) {
            reply.Header("Content-Disposition", "attachment").Send("bytes", "application/octet-stream");
        });
        server.Route("GET", "/leave", [](const outside::Request&, outside::Reply reply) {
            reply.Redirect("vask://orbix.login?secret=1");
        });
        server.Route("GET", "/moving", [](const outside::Request&, outside::Reply reply) {
            reply.Send(R"(<body><script>
                const start = performance.now(), step = now => {
                    const done = (now - start) / 600;
                    document.body.style.background = done < 1 ? `hsl(${done * 60} 100% 50%)` : 'blue';
                    if (done < 1) requestAnimationFrame(step);
                };
                requestAnimationFrame(step);</script>)",
                       "text/html");
        });
        server.Route("GET", "/framed", [](const outside::Request&, outside::Reply reply) {
            reply.Send(R"(<iframe srcdoc="<script>open('vask://close')</script>">)", "text/html");
        });
        server.Route("GET", "/flood", [](const outside::Request&, outside::Reply reply) {
            reply.Send(R"(<a id=link href=/second>link</a><script>
                let left = 40;
                const timer = setInterval(() => {
                    link.dispatchEvent(new MouseEvent('click', {ctrlKey: true, bubbles: true, cancelable: true}));
                    if (--left > 0) return;
                    clearInterval(timer);
                    fetch('/said', {method: 'POST', body: 'flooded'});
                }, 5);</script>)",
                       "text/html");
        });
        server.Route("POST", "/said", [this](const outside::Request& request, outside::Reply reply) {
            {
                const std::lock_guard lock(m_mutex);
                m_reports.push_back(request.body);
            }
            reply.Send("");
        });
        server.Start();
        web::Start(*app);
    }
    ~BrowserTest() override {
        app.reset();
        web::Stop();
        Logger::Shared().SetSink(m_sink);
        std::filesystem::remove_all(root);
    }

    /// Creates a page of 400 x 300 pixels and loads the address.
    WebPage* Open(const std::string& address, WebStore store = WebStore::Windows) {
        image = Add<ui::RawImage>("Page", {0, 0, 400, 300});
        image->Owner().SetActive(false);
        WebPage* page = image->Owner().AddComponent<WebPage>();
        page->store = store;
        page->message += [this](const std::string& path) { events.push_back("message " + path); };
        page->finished +=
            [this](const std::string& address) { events.push_back("finished " + Path(address)); };
        page->failed += [this](const std::string& address) { events.push_back("failed " + Path(address)); };
        page->secondaryClosed += [this] { events.push_back("closed"); };
        page->Load(address);
        image->Owner().SetActive(true);
        return page;
    }
    /// Returns the address without the local server's name.
    std::string Path(const std::string& address) const {
        return address.starts_with(server.Url("")) ? address.substr(server.Url("").size()) : address;
    }

    /// Runs frames until `done` returns true. Returns false after 30 seconds, or if a check has failed.
    bool Await(const std::function<bool()>& done) {
        for (const auto end = std::chrono::steady_clock::now() + 30s; !done();) {
            if (HasFailure() || std::chrono::steady_clock::now() > end) return false;
            app->RunFrame();
            std::this_thread::sleep_for(1ms);
        }
        return true;
    }
    /// Waits for an event of a page. Returns all events since the last call.
    Lines AwaitEvent(const std::string& line) {
        EXPECT_TRUE(Await([&] { return std::find(events.begin(), events.end(), line) != events.end(); }))
            << line << " among " << testing::PrintToString(events);
        return std::exchange(events, {});
    }
    /// Waits until a page has reported something with its function say(), and forgets all reports so far.
    void AwaitReport(const std::string& line) {
        const bool isReported = Await([&] {
            std::lock_guard lock(m_mutex);
            return std::find(m_reports.begin(), m_reports.end(), line) != m_reports.end();
        });
        std::lock_guard lock(m_mutex);
        EXPECT_TRUE(isReported) << line << " among " << testing::PrintToString(m_reports);
        m_reports.clear();
    }
    /// Returns how often a path was requested from the server.
    long CountRequests(const std::string& path) const {
        const auto requests = server.Requests();
        return std::count_if(requests.begin(), requests.end(),
                             [&](const outside::Request& request) { return request.path == path; });
    }
    /// Clicks on the page. The position is in the page's pixels, from the upper left corner.
    void Press(Vector2 position) { Click({position.x, 300 - position.y}); }
    /// Waits until the page shows this colour near its right edge.
    void AwaitColour(Colour colour) {
        EXPECT_TRUE(Await([&] {
            const Colour seen = image->Picture() ? image->Picture()->GetPixel(370, 100) : Colour::Clear();
            return std::abs(seen.r - colour.r) + std::abs(seen.g - colour.g) + std::abs(seen.b - colour.b) <
                   0.1f;
        }));
    }

    outside::LocalServer server;
    ui::RawImage* image = nullptr;
    std::string root, log;
    Lines events;

private:
    std::mutex m_mutex;
    Lines m_reports;
    Logger::Sink m_sink;
};

constexpr Colour Yellow{1, 1, 0, 1}, Blue{0, 0, 1, 1}, Red{1, 0, 0, 1};

/// Checks everything that the client needs from the browser, because the system updates the browser every few
/// weeks.
///
/// Before each test, Page.html is open. It's yellow, and its controls are 100 x 50 pixels large. Its address
/// has a secret, which must never be logged.
class RealPageTest : public BrowserTest {
protected:
    void SetUp() override {
        WebPage::SetCookie(WebStore::Windows, server.Url("/"),
                           "who=ruoxi; Path=/; HttpOnly; Max-Age=9223372036854775807");
        WebPage::SetCookie(WebStore::Panels, server.Url("/"), "who=nobody");
        Device::Get().locale = "zh_CN";
        page = Open(server.Url("/page?token=secret"));
        AwaitEvent("finished /page?token=secret");
        ASSERT_EQ(CountRequests("/page"), 1);
        AwaitColour(Yellow);

        // The page gets the cookie of its own store, and the device's language.
        const outside::Request request = server.Requests().front();
        EXPECT_EQ(request.Header("Cookie"), "who=ruoxi");
        EXPECT_EQ(request.Header("Accept-Language"), "zh-CN");
        std::vector<WebCookie> cookies;
        WebPage::GetCookies(page->store, server.Url("/"), [&](auto found) { cookies = std::move(found); });
        EXPECT_TRUE(Await([&] { return !cookies.empty(); }));
        EXPECT_EQ(cookies, (std::vector<WebCookie>{{"who", "ruoxi", "127.0.0.1", "/"}}));
    }
    void TearDown() override { EXPECT_THAT(log, Not(HasSubstr("secret"))); }

    /// The middles of the controls of Page.html.
    static constexpr Vector2 ClickButton{50, 25}, TextField{150, 25}, List{250, 25}, CloseLink{350, 25},
        DownloadLink{150, 75}, DialogButton{250, 75}, WindowsButton{350, 75}, LoginLink{50, 125},
        LocalFileLink{250, 125}, NextLink{350, 125}, CodeField{50, 175};

    WebPage* page = nullptr;
};

TEST_F(RealPageTest, UserOperatesThePageWithMouseKeyboardAndFinger) {
    // The page reports what happens on it.
    Press(ClickButton);
    AwaitReport("click");
    Press(TextField);
    EXPECT_TRUE(Await([] { return ui::EventSystem::IsTyping(); }));
    input.Type("你好!");
    AwaitReport("text 你好!");
    input.TypeKey(ui::KeyCode::Backspace);
    AwaitReport("text 你好");
    input.TypeKey(ui::KeyCode::Return);
    AwaitReport("enter");

    // While the user changes between two text fields, the client always knows that they are typing.
    for (int i = 0; i < 15; ++i) {
        Press(i % 2 == 0 ? CodeField : TextField);
        const auto end = std::chrono::steady_clock::now() + 50ms;
        while (std::chrono::steady_clock::now() < end) app->RunFrame();
        ASSERT_TRUE(ui::EventSystem::IsTyping()) << "after press " << i;
    }

    // The character code of "." is also the number of the key Delete.
    Press(CodeField);
    input.Type("7");
    AwaitReport("code 7");
    input.TypeKey(ui::KeyCode::Home);
    input.Type(".");
    AwaitReport("code .7");

    Press(List);
    AwaitReport("list");
    Press({250, 86});  // the second line of the list, which has opened below its control
    AwaitReport("chose 2");

    // The client answers "no" to the page's question.
    Press(DialogButton);
    AwaitReport("agreed false");

    input.Wheel({0, -2});
    AwaitReport("scrolled");

    // Phones have no mouse, so the user taps and drags with a finger.
    page->Load(server.Url("/page"));
    AwaitEvent("finished /page");
    Settings::Get().profile = "phone";
    Press(ClickButton);
    AwaitReport("click");
    Drag({350, 50}, {350, 70});
    AwaitReport("scrolled");
}

TEST_F(RealPageTest, LinksOpenWindowsAndPagesOrSendMessagesToTheClient) {
    // The button tries to open the red page "/second" in six windows. Reloading closes the one that appears,
    // without the event "closed".
    Press(WindowsButton);
    AwaitColour(Red);
    events.clear();
    page->Reload();
    AwaitColour(Yellow);
    EXPECT_EQ(AwaitEvent("finished /page?token=secret"), Lines{"finished /page?token=secret"});

    // The red page closes itself when it's pressed.
    Press(WindowsButton);
    AwaitColour(Red);
    Press({50, 75});
    AwaitEvent("closed");
    AwaitColour(Yellow);

    // These links do nothing.
    Press(DownloadLink);
    Press(LocalFileLink);
    Press(ClickButton);
    AwaitReport("click");
    // Of the twelve windows, only two have loaded their page.
    EXPECT_EQ(CountRequests("/second"), 2);

    EXPECT_FALSE(page->CanGoBack());
    Press(NextLink);
    AwaitEvent("finished /next");
    AwaitColour(Blue);
    EXPECT_TRUE(Await([&] { return page->CanGoBack(); }));
    page->GoBack();
    AwaitColour(Yellow);
    EXPECT_EQ(Path(page->Address()), "/page?token=secret");

    // Two links send messages, the second one by a redirect of the server.
    page->Load(server.Url("/page"));
    AwaitEvent("finished /page");
    Settings::Get().profile = "phone";
    Press(CloseLink);
    AwaitEvent("message close");
    Press(LoginLink);
    AwaitEvent("message orbix.login");

    // This page tries to send the message "close" without the user.
    page->Load(server.Url("/framed"));
    EXPECT_THAT(AwaitEvent("finished /framed"), Not(Contains("message close")));
}

TEST_F(BrowserTest, LastPictureOfAnAnimationArrivesAtASlowClient) {
    Open(server.Url("/moving"));
    AwaitEvent("finished /moving");

    // The page changes its colour for 0.6 seconds and ends with blue. Meanwhile, the client runs only five
    // frames a second.
    for (int frame = 0; frame < 5; ++frame) {
        app->RunFrame();
        std::this_thread::sleep_for(200ms);
    }

    AwaitColour(Blue);
}

TEST_F(BrowserTest, PageThatOpensManyWindowsDoesntDisturbOthers) {
    WebPage* earlier = Open(server.Url("/next"));
    AwaitEvent("finished /next");

    // This page tries to open "/second" in 40 new windows. Meanwhile, another page opens.
    Open(server.Url("/flood"));
    AwaitEvent("finished /flood");
    Open(server.Url("/page"));
    AwaitEvent("finished /page");
    AwaitReport("flooded");

    earlier->Load(server.Url("/page?again"));
    AwaitEvent("finished /page?again");

    // In the end, only the three pages have a window.
    size_t windows = 0;
    const auto countWindows = [&](const JsonData* all) { windows = all->At("targetInfos").Count(); };
    EXPECT_TRUE(Await([&] {
        static_cast<Chromium*>(Browser::Current())->Call({}, "Target.getTargets", {}, {}, countWindows);
        return windows == 3;
    })) << windows
        << " windows";
    EXPECT_EQ(CountRequests("/second"), 0);
    // A crash of the browser would have been logged.
    EXPECT_THAT(log, Not(testing::ContainsRegex("[Tt]he browser")));
}

TEST_F(BrowserTest, OnlyWebPagesAndShippedPagesLoad) {
    // Nobody listens at this port.
    WebPage* page = Open("http://127.0.0.1:9999/nobody?token=secret");
    AwaitEvent("failed http://127.0.0.1:9999/nobody?token=secret");

    // Other kinds of addresses, and shipped files that don't exist or are outside the shipped folder
    for (const char* address : {"file:///etc/passwd", "chrome://version", "javascript:1", "page", "",
                                "streaming-assets://../secret", "streaming-assets://a/%2e%2e/%2E%2e/secret",
                                "streaming-assets://HTML/absent.html", "streaming-assets://HTML"}) {
        page->Load(address);
        AwaitEvent("failed " + std::string(address));
    }
    // A download
    page->Load(server.Url("/file"));
    AwaitEvent("failed /file");

    // A shipped page may use other shipped files.
    Settings::Get().content = root + "/content";
    files::Write(root + "/content/HTML/a page.html", "<link rel=stylesheet href=style.css>");
    files::Write(root + "/content/HTML/style.css", "body {background: blue}");
    page->Load("streaming-assets://HTML/a page.html#about");
    AwaitEvent("finished streaming-assets://HTML/a%20page.html#about");
    AwaitColour(Blue);

    // Secrets in addresses aren't logged.
    EXPECT_THAT(log, Not(HasSubstr("token")));
}

TEST_F(BrowserTest, ReloadLoadsThePageThatIsMissing) {
    // The server answers the first request for each page half a second late. So the first page hasn't arrived
    // when the second one is loaded, and that one hasn't arrived when it's reloaded.
    for (const char* path : {"/next", "/page"}) server.AddFault(path, {.times = 1, .late = 500ms});
    WebPage* page = Open(server.Url("/next"));
    EXPECT_TRUE(Await([&] { return CountRequests("/next") > 0; }));
    page->Load(server.Url("/page"));
    EXPECT_TRUE(Await([&] { return CountRequests("/page") > 0; }));
    page->Reload();
    AwaitEvent("finished /page");

    // The client's error page has the address of the missing page after the "#".
    const std::string error = "streaming-assets://HTML/errorPage.html#" + EscapeValue(server.Url("/page"));
    page->Load(error);
    AwaitEvent("finished " + error);
    page->Reload();
    AwaitEvent("finished /page");

    static_cast<Chromium*>(Browser::Current())->Call({}, "Browser.crash");
    AwaitEvent("failed /page");
    page->Reload();
    AwaitEvent("finished /page");
    AwaitColour(Yellow);
}

TEST_F(BrowserTest, SecurePageLoadsOnlyIfTheSettingsNameItsAuthority) {
    // The server's certificate comes from an authority that no browser knows.
    WebPage* page = Open(server.SecureUrl("/next"));
    AwaitEvent("failed " + server.SecureUrl("/next"));
    page->Owner().Destroy();
    app->RunFrame();

    // The browser learns of this authority when it starts.
    web::Stop();
    Settings::Get().authority = server.AuthorityFile();
    web::Start(*app);
    Open(server.SecureUrl("/next"));
    AwaitEvent("finished " + server.SecureUrl("/next"));
}

TEST_F(BrowserTest, EveryLoadFailsWithoutABrowser) {
    // The program "true" ends at once.
    for (const char* program : {"no-such-browser", "true"}) {
        const auto browser = std::make_shared<Chromium>(program);
        Browser::SetCurrent(browser.get());
        WebPage* page = Open("https://town/");
        AwaitEvent("failed https://town/");
        EXPECT_TRUE(page->Initialised());

        // Not even the client's own error page can be shown.
        page->Load("streaming-assets://HTML/errorPage.html");
        AwaitEvent("failed streaming-assets://HTML/errorPage.html");
        page->Reload();
        AwaitEvent("failed streaming-assets://HTML/errorPage.html");

        page->Owner().Destroy();
        app->RunFrame();
        Browser::SetCurrent(nullptr);
    }
    EXPECT_THAT(log, HasSubstr("no-such-browser: "));
}

/// Not a test by itself: BrowserEndsWhenTheClientIsKilled runs this as the client.
TEST_F(BrowserTest, DISABLED_ShowsAPageUntilKilled) {
    Open(std::getenv("PAGE"));
    Await([] { return false; });
}

/// Returns the ids of all processes that `process` has started, directly or through its child processes.
std::vector<int> Descendants(int process) {
    std::vector<int> found;
    for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
        std::ifstream file(entry.path() / "stat");
        std::string line;
        if (!std::getline(file, line)) continue;
        std::istringstream rest(line.substr(line.rfind(')') + 2));
        char state = 0;
        int parent = 0;
        rest >> state >> parent;
        if (parent != process || state == 'Z') continue;
        found.push_back(std::stoi(entry.path().filename()));
        for (const int below : Descendants(found.back())) found.push_back(below);
    }
    return found;
}

TEST_F(BrowserTest, BrowserEndsWhenTheClientIsKilled) {
    // Start this program again as the client, with the test above. Its temporary files go into this test's
    // folder, which is deleted at the end.
    setenv("PAGE", server.Url("/page").c_str(), 1);
    for (const char* name : {"TMPDIR", "TEST_TMPDIR"}) setenv(name, (root + "/").c_str(), 1);
    const char* const arguments[] = {"client", "--gtest_also_run_disabled_tests",
                                     "--gtest_filter=*ShowsAPageUntilKilled", "--gtest_brief=1", nullptr};
    pid_t client = 0;
    ASSERT_EQ(posix_spawn(&client, "/proc/self/exe", nullptr, nullptr, const_cast<char* const*>(arguments),
                          environ),
              0);
    for (const char* name : {"TMPDIR", "TEST_TMPDIR"}) unsetenv(name);

    // Once the browser has requested the page, all its processes run.
    server.WaitForRequests(1);
    const std::vector<int> browser = Descendants(client);
    EXPECT_GE(browser.size(), 3u);
    kill(client, SIGKILL);
    waitpid(client, nullptr, 0);

    // Processes that have ended are missing, or have the state Z until their parent notices.
    const auto gone = [](int process) {
        std::ifstream file("/proc/" + std::to_string(process) + "/stat");
        std::string line;
        return !std::getline(file, line) || line[line.rfind(')') + 2] == 'Z';
    };
    EXPECT_TRUE(Await([&] { return std::all_of(browser.begin(), browser.end(), gone); }));
}

}  // namespace
