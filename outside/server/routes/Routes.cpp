#include "outside/server/routes/Routes.h"

// Each name stands for a file in this folder and its function. For example, Echo.cpp has the function
// AddEcho().
#define ROUTE_FILES(ADD) \
    ADD(Assistant)       \
    ADD(Avatars)         \
    ADD(Business)        \
    ADD(Content)         \
    ADD(Echo)            \
    ADD(Faults)          \
    ADD(Health)          \
    ADD(LipSync)         \
    ADD(Live)            \
    ADD(Packages)        \
    ADD(Pages)           \
    ADD(Reports)         \
    ADD(Scenes)          \
    ADD(SignIn)          \
    ADD(Speech)          \
    ADD(Tables)          \
    ADD(Web)             \
    ADD(WebSignIn)       \
    ADD(World)

namespace outside {

#define DECLARE(name) void Add##name(LocalServer& server);
#define CALL(name) Add##name(server);

ROUTE_FILES(DECLARE)

void AddRoutes(LocalServer& server) { ROUTE_FILES(CALL) }

}  // namespace outside
