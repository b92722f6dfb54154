#include <cstdio>
#include <exception>

#include "client/entrance/Client.h"
#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/scene/Application.h"

int main(int count, char** arguments) {
    using namespace engine;
    Settings& settings = Settings::Get();
    try {
        settings.ReadCommandLine({arguments + 1, arguments + count});
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 2;
    }
    if (settings.help) {
        std::fputs(Settings::Help().c_str(), stdout);
        return 0;
    }
    return 0;
}
