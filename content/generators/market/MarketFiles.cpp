#include "content/generators/market/MarketFiles.h"

#include "content/generators/gltf/GltfFile.h"
#include "content/generators/market/Robot.h"
#include "content/generators/market/Stall.h"

namespace content {

void WriteMarket(const std::string& folder) {
    const auto writeModel = [&](const char* component, const Prop& prop) {
        GltfFile::SaveMesh(prop.SeenParts(), prop.name,
                           folder + "/" + component + "/assets/Market/" + prop.name + ".glb");
    };

    for (const Prop& part : {StallFrame(), StallAwning(), StallStripes()}) writeModel("market-stall", part);
    for (int ware = 0; ware < StallWares; ++ware) writeModel("market-stall", StallGoods(ware));

    for (const Prop& part : {LanternPole(), MarketLantern()}) writeModel("market-lantern", part);

    const Prop stage = Stage();
    for (const Prop& part : stage.separateParts) writeModel("market-stage", part);
    for (const Prop& part : {stage, StageLamp()}) writeModel("market-stage", part);

    WriteRobot(folder + "/assistant-robot/assets/Market/Robot.glb");
}

}  // namespace content
