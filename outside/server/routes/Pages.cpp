#include "outside/server/File.h"
#include "outside/server/LiveFile.h"
#include "outside/server/routes/Routes.h"

namespace outside {

/// The product's pages for the system's browser, its announcements, and the answer to who looks for a newer
/// application.
///
/// The documents' addresses have their names behind a "#", which no server sees: one page holds them all, and
/// shows the one that was asked for.
void AddPages(LocalServer& server) {
    const auto page = [file = AnswersFolder(server.Options()) / "pages.html"](const Request&, Reply reply) {
        reply.Send(ReadFile(file), "text/html; charset=utf-8");
    };
    server.Route("GET", "/xr/", page);
    server.Route("GET", "/ostrel/policies/*", page);
    server.Route("GET", "/feedback", page);
    const auto upgrade = std::make_shared<LiveFile>(server.Options(), "upgrade.json");
    server.Route("POST", "/ostrel/api/v2/client/app/android/upgrade", [upgrade](const Request&, Reply reply) {
        reply.Send(upgrade->Read().dump(), "application/json");
    });
    const auto news = std::make_shared<LiveFile>(server.Options(), "announcements.json");
    const auto announce = [news, &server](const Request&, Reply reply) {
        // Pictures and links may lead to this server, whose port is known only now.
        constexpr std::string_view Here = "{server}";
        std::string text = news->Read().dump();
        for (size_t at = 0; (at = text.find(Here, at)) != text.npos;)
            text.replace(at, Here.size(), server.Url(""));
        reply.Send(text, "application/json");
    };
    server.Route("POST", "/ostrel/api/v2/vr/client/announcement/closable/query", announce);
}

}  // namespace outside
