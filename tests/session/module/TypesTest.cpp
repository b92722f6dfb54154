#include <gtest/gtest.h>

#include <regex>

#include "engine/device/Files.h"
#include "engine/scene/Application.h"
#include "engine/script/ScriptModule.h"

namespace Hotfix {

namespace files = engine::files;

/// Checks that the session's module, which clients download, has all types that the content refers to. A
/// missing type would be easy to overlook: the component is left out, and the log gets a single line.
TEST(Types, ModuleHasAllTypesThatContentNames) {
    const engine::Application app;
    const engine::ScriptModule& module =
        engine::ScriptModule::Load(files::Read(BUILD_FOLDER "/module/config/TLHotfix.dll"));
    // The module's types have names of two parts, such as "Square.TownGuide". Source files contain them, too,
    // because generators write scene data.
    const std::regex typeName(R"re("((Hotfix|Square)\.\w+)")re");
    int found = 0;
    for (const std::string folder : {SOURCE_FOLDER "/content/", SOURCE_FOLDER "/session/"}) {
        for (const std::string& file : files::List(folder)) {
            if (!file.ends_with(".json") && !file.ends_with(".prefab") && !file.ends_with(".cpp")) continue;
            const std::string text = files::Read(folder + file);
            for (std::sregex_iterator name(text.begin(), text.end(), typeName), end; name != end; ++name) {
                ++found;
                EXPECT_TRUE(module.FindType((*name)[1].str()))
                    << (*name)[1] << ", which " << file << " names, is missing in session/DllMain.cpp";
            }
        }
    }
    EXPECT_GT(found, 0);
}

}  // namespace Hotfix
