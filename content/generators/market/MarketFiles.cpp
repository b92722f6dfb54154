#include "content/generators/market/MarketFiles.h"

#include "content/generators/gltf/GltfFile.h"
#include "content/generators/market/Robot.h"
#include "content/generators/market/Stall.h"

namespace content {

void WriteMarket(const std::string& folder) {
    const auto write = [&](const char* component, const Prop& prop) {
        GltfFile::SaveMesh(prop.SeenParts(), prop.name,
                           folder + "/" + component + "/assets/Market/" + prop.name + ".glb");
    };
    for (const Prop& part : {StallFrame(), StallAwning(), StallStripes()}) write("market-stall", part);
    for (int ware = 0; ware < StallWares; ++ware) write("market-stall", StallGoods(ware));
    for (const Prop& part : {LanternPole(), MarketLantern()}) write("market-lantern", part);
    const Prop stage = Stage();
    for (const Prop& part : stage.separateParts) write("market-stage", part);
    for (const Prop& part : {stage, StageLamp()}) write("market-stage", part);
    WriteRobot(folder + "/assistant-robot/assets/Market/Robot.glb");
}

}  // namespace content
