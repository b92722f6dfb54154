// Generates the models, materials, sounds and scenes that the client ships: people, the town square on which
// they meet, and the things that they hold. The code in these folders describes them. Each run writes exactly
// the same bytes. With the argument "sheets", the program only joins pictures of spectators into sprite
// sheets; tools/spectators runs it that way.

#include <cstdio>
#include <exception>

#include "content/generators/BoneIndex.h"
#include "content/generators/Controller.h"
#include "content/generators/Icons.h"
#include "content/generators/Materials.h"
#include "content/generators/Residents.h"
#include "content/generators/Wardrobe.h"
#include "content/generators/market/MarketFiles.h"
#include "content/generators/plaza/SquareFiles.h"
#include "content/generators/sounds/Applause.h"
#include "content/generators/sounds/Calls.h"
#include "content/generators/sounds/Places.h"
#include "content/generators/sounds/Rooms.h"
#include "content/generators/teleport/Marks.h"
#include "content/generators/teleport/Sounds.h"
#include "content/generators/theatre/Sheets.h"
#include "content/generators/theatre/Spectators.h"
#include "content/generators/theatre/TheatreFiles.h"

namespace {

/// Generates all content. `folder`: the folder into which it is written.
void GenerateContent(const std::string& folder) {
    const std::string assets = folder + "/assets", scenes = folder + "/scenes", theatre = folder + "/theatre";

    // People. The generator of looks reads the models that have just been written, and the assets that aren't
    // generated. SHIPPED is the folder of these; the build defines it.
    content::WriteMaterials(assets);
    const std::vector<content::Icon> worn = content::WriteWardrobe(assets);
    outside::looks::LookGenerator looks({assets, SHIPPED});
    content::WriteResidents(assets, folder + "/portraits", looks);

    content::WriteIcons(assets, worn);
    content::WriteWindowIcon(folder + "/ui");
    content::WriteController(assets);
    content::WriteBoneIndex(assets);

    // Spaces, and what stands in them.
    content::WriteSquare(assets, scenes, looks);
    content::WriteSpectators(assets, looks);
    content::WriteTheatre(theatre, folder);
    content::WriteMarket(folder + "/market");
    content::WriteTeleportMarks(assets);

    // Sounds.
    content::WriteTeleportSounds(assets);
    content::WriteCallSounds(assets);
    content::WriteApplause(assets, theatre + "/assets");
    content::WritePlaceSounds(assets);
    content::WriteRoomSounds(folder + "/rooms");
}

}  // namespace

int main(int count, char** arguments) {
    // The program either joins pictures of spectators into sprite sheets, or generates all content.
    const bool joinsSheets = count == 4 && arguments[1] == std::string("sheets");
    const bool generates = count == 2 && arguments[1][0] != '-';  // options such as "--help" aren't folders
    if (!joinsSheets && !generates) {
        std::fprintf(stderr, "usage: %s FOLDER\n       %s sheets PICTURES RESOURCES\n", arguments[0],
                     arguments[0]);
        return 2;
    }

    try {
        if (joinsSheets)
            content::WriteSheets(arguments[2], arguments[3]);
        else
            GenerateContent(arguments[1]);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "Can't generate the content: %s\n", error.what());
        return 1;
    }
    return 0;
}
