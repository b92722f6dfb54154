#include "client/avatar/face/DeveloperTools.h"

#include <map>

#include "client/framework/PathUtils.h"
#include "engine/base/JsonMapping.h"
#include "engine/device/Files.h"

namespace {

/// Names of a face's points. If a name begins with "_", the point is a pair of bones: "_jaw" stands for
/// "left_jaw" and "right_jaw".
constexpr std::string_view Points[] = {
    "forehead",       "chin",          "nose",           "whole_nose",     "nose_bridge",   "nose_tip",
    "nose_under",     "whole_mouth",   "upperlip_mid",   "lowerlip_mid",   "head",          "head_tip",
    "hips",           "head01",        "lower_forehead", "_cheek_bone",    "_upper_cheek",  "_jawline",
    "_lower_cheek",   "_lower_jaw",    "_jaw",           "_whole_eye",     "_inner_eyelid", "_outter_eyelid",
    "_lower_eyelid",  "_inner_eye",    "_outter_eye",    "_front_brow",    "_middle_brow",  "_end_brow",
    "_nose_nosewing", "_mouth_corner", "_upperlip_side", "_lowerlip_side", "_whole_ear",    "_ear_rota",
    "_eartip"};

/// Returns the path of `object` below the head, as in the node table: the path from the scene's root without
/// "/Head/female_head/".
std::string PathOf(const engine::SceneObject& object) {
    std::string path;
    for (const engine::SceneObject* above = &object; above; above = above->Parent())
        path = "/" + above->Name() + path;
    return engine::ReplaceAll(path, "/Head/female_head/", "");
}

}  // namespace

void GetNodeInfoPath::OnStarted() {
    // If writing fails, only log the error: in an installed client, shipped files are read-only.
    engine::CatchAndLog("GetNodeInfoPath", [this] {
        InitSavePathFile();
        Saves();
    });
}

void GetNodeInfoPath::InitSavePathFile() {
    m_fileName = Telvo::APPFramework::Utility::PathUtils::GetStreamingFilePath("Table/NodeInfo1.json");
    if (!engine::files::Exists(m_fileName)) engine::files::Write(m_fileName, "");
}

void GetNodeInfoPath::Saves() {
    std::map<std::string, std::string, std::less<>> paths;
    Owner().Walk(true, [&](engine::SceneObject& node) { paths[node.Name()] = PathOf(node); });

    NodeInfoContainer nodeInfos;
    std::string found;
    for (const std::string_view point : Points) {
        const auto centre = paths.find(point);
        const auto left = paths.find("left" + std::string(point));
        const auto right = paths.find("right" + std::string(point));
        // If the model lacks a point, repeat the path of the point before it, so that the ids have no gaps.
        if (centre != paths.end())
            found = centre->second;
        else if (left != paths.end() && right != paths.end())
            found = left->second + ";" + right->second;
        nodeInfos.personList.push_back({static_cast<int32_t>(nodeInfos.personList.size()) + 1, found});
    }
    engine::files::Write(m_fileName, engine::ToJson(nodeInfos).Write());
}

void OnClickChangeColorComponent::Tint(engine::Colour colour) {
    if (!toChangeColorTarget) toChangeColorTarget = Owner().GetComponentBelow<engine::ui::Graphic>();
    if (toChangeColorTarget) toChangeColorTarget->SetColour(colour);
}
