#include <cstdio>
#include <exception>

#include "outside/publish/Publish.h"

int main(int count, char** arguments) {
    if (count != 3 && count != 4) {
        std::fputs(
            "ostrel-publish FOLDER TARGET [VERSION]\n"
            "Makes a content package of a folder, such as: ostrel-publish home "
            "build/dev/packages/home/Android 1.0.0.2\n"
            "Without a version it takes the next one, if a file has changed.\n",
            stderr);
        return 2;
    }
    try {
        outside::Publish(arguments[1], arguments[2], count == 4 ? arguments[3] : "");
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
