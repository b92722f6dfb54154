#include "content/generators/market/MarketFiles.h"

#include "content/generators/gltf/GltfFile.h"
#include "content/generators/market/Robot.h"
#include "content/generators/market/Stall.h"

namespace content {

/// Writes the models of the things that the server can place in a space.
void WriteMarket(const std::string& folder) {
    // `component`: id of the component to which the model belongs.
    const auto writeModel = [&](const char* component, const Prop& prop) {
        GltfFile::SaveMesh(prop.VisibleParts(), prop.name,
                           folder + "/" + component + "/assets/Market/" + prop.name + ".glb");
    };

    for (const Prop& part : {StallFrame(), StallAwning(), StallStripes()}) writeModel("market-stall", part);
    for (int ware = 0; ware < StallWares; ++ware) writeModel("market-stall", StallGoods(ware));

    for (const Prop& part : {LanternPole(), MarketLantern()}) writeModel("market-lantern", part);

    // The curtain, the front posts and the beam of the stage are models of their own.
    const Prop stage = Stage();
    for (const Prop& part : stage.separateParts) writeModel("market-stage", part);
    for (const Prop& part : {stage, StageLamp()}) writeModel("market-stage", part);

    WriteRobot(folder + "/assistant-robot/assets/Market/Robot.glb");
}

}  // namespace content
