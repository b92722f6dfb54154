// Makes the models, materials and scenes that the client ships: people, the square they meet in, and what
// they hold. All of it comes from the descriptions in these folders, and the same bytes come out each time.
// With "sheets" it only puts pictures of spectators together, for tools/spectators.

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

int main(int count, char** arguments) {
    const bool sheets = count == 4 && arguments[1] == std::string("sheets");
    if ((count != 2 && !sheets) || arguments[1][0] == '-') {
        std::fprintf(stderr, "usage: %s FOLDER\n       %s sheets PICTURES RESOURCES\n", arguments[0],
                     arguments[0]);
        return 2;
    }
    const std::string folder = arguments[1], assets = folder + "/assets", scenes = folder + "/scenes",
                      theatre = folder + "/theatre";
    try {
        if (sheets) {
            content::WriteSheets(arguments[2], arguments[3]);
            return 0;
        }
        content::WriteMaterials(assets);
        const std::vector<content::Icon> worn = content::WriteWardrobe(assets);
        outside::looks::Composer looks({assets, SHIPPED});
        content::WriteResidents(assets, folder + "/portraits", looks);
        content::WriteIcons(assets, worn);
        content::WriteSign(folder + "/ui");
        content::WriteController(assets);
        content::WriteBoneIndex(assets);
        content::WriteSquare(assets, scenes, looks);
        content::WriteSpectators(assets, looks);
        content::WriteTheatre(theatre, folder);
        content::WriteMarket(folder + "/market");
        content::WriteTeleportMarks(assets);
        content::WriteTeleportSounds(assets);
        content::WriteCallSounds(assets);
        content::WriteApplause(assets, theatre + "/assets");
        content::WritePlaceSounds(assets);
        content::WriteRoomSounds(folder + "/rooms");
    } catch (const std::exception& error) {
        std::fprintf(stderr, "The content can't be made: %s\n", error.what());
        return 1;
    }
    return 0;
}
