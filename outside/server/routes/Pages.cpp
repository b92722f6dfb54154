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
    const std::filesystem::path file = AnswersFolder(server.Options()) / "pages.html";
    const auto sendPage = [file](const Request&, Reply reply) {
        reply.Send(ReadFile(file), "text/html; charset=utf-8");
    };
    server.Route("GET", "/xr/", sendPage);
    server.Route("GET", "/ostrel/policies/*", sendPage);
    server.Route("GET", "/feedback", sendPage);

    const auto upgrade = std::make_shared<LiveFile>(server.Options(), "upgrade.json");
    server.Route("POST", "/ostrel/api/v2/client/app/android/upgrade", [upgrade](const Request&, Reply reply) {
        reply.Send(upgrade->Read().dump(), "application/json");
    });

    const auto announcements = std::make_shared<LiveFile>(server.Options(), "announcements.json");
    const auto sendAnnouncements = [announcements, &server](const Request&, Reply reply) {
        reply.Send(server.InsertServerAddress(announcements->Read().dump()), "application/json");
    };
    server.Route("POST", "/ostrel/api/v2/vr/client/announcement/closable/query", sendAnnouncements);
}

}  // namespace outside
