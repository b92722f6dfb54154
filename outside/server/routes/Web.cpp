#include "outside/server/File.h"
#include "outside/server/LiveFile.h"
#include "outside/server/routes/Routes.h"

namespace outside {

/// Serves the web pages that the client shows in its windows and on boards. The requests that these pages
/// send are handled in Shop.cpp and WebSignIn.cpp.
void AddWeb(LocalServer& server) {
    struct File {
        const char *path, *name, *type;
    };
    static constexpr const char* Html = "text/html; charset=utf-8";
    static constexpr File Files[] = {{"/shop", "shop.html", Html},
                                     {"/shop/help", "shop-help.html", Html},
                                     {"/news", "news.html", Html},
                                     {"/app/login", "login.html", Html},
                                     {"/web/style.css", "style.css", "text/css; charset=utf-8"},
                                     {"/web/qr.js", "qr.js", "text/javascript; charset=utf-8"}};
    const std::filesystem::path folder = AnswersFolder(server.Options()) / "web";
    for (const File& file : Files) {
        const auto sendFile = [path = folder / file.name, type = file.type](const Request&, Reply reply) {
            reply.Header("Cache-Control", "no-cache").Send(ReadFile(path), type);
        };
        server.Route("GET", file.path, sendFile);
    }
}

}  // namespace outside
