#include "outside/server/File.h"
#include "outside/server/LiveFile.h"
#include "outside/server/routes/Routes.h"

namespace outside {

/// Adds the product's web pages for the system's browser, the announcements, and the check for a newer
/// version of the application.
///
/// The address of a document has the document's name after a "#", which browsers don't send. So a single page
/// contains all documents, and shows the requested one.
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
        reply.Send(server.InsertAddress(news->Read().dump()), "application/json");
    };
    server.Route("POST", "/ostrel/api/v2/vr/client/announcement/closable/query", announce);
}

}  // namespace outside
