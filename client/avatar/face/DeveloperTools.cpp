#include "client/avatar/face/DeveloperTools.h"

#include <map>
#include <optional>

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

using PathsByName = std::map<std::string, std::string, std::less<>>;

/// Returns the path of a point's bone, or the paths of its two bones with a ";" between them. Returns
/// std::nullopt if the model lacks the point.
std::optional<std::string> PathOfPoint(const PathsByName& paths, std::string_view point) {
    const auto single = paths.find(point);
    if (single != paths.end()) return single->second;

    const auto left = paths.find("left" + std::string(point));
    const auto right = paths.find("right" + std::string(point));
    const bool isPair = left != paths.end() && right != paths.end();
    if (!isPair) return std::nullopt;
    return left->second + ";" + right->second;
}

}  // namespace

// Writes a draft of the node table, which lists the points of a face and the bones that they move.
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

// Writes the draft of the node table: a row for each face point, with the point's id and the paths of its
// bones.
void GetNodeInfoPath::Saves() {
    PathsByName paths;
    const auto addPath = [&](engine::SceneObject& node) { paths[node.Name()] = PathOf(node); };
    Owner().Walk(/*withInactive=*/true, addPath);

    NodeInfoContainer nodeInfos;
    // For a point that the model lacks, this keeps the path of the point before it, so that the ids have no
    // gaps.
    std::string pointPath;
    for (const std::string_view point : Points) {
        if (const auto found = PathOfPoint(paths, point)) pointPath = *found;
        const int32_t id = static_cast<int32_t>(nodeInfos.personList.size()) + 1;
        nodeInfos.personList.push_back({id, pointPath});
    }
    engine::files::Write(m_fileName, engine::ToJson(nodeInfos).Write());
}

void OnClickChangeColorComponent::Tint(engine::Colour colour) {
    if (!toChangeColorTarget) toChangeColorTarget = Owner().GetComponentBelow<engine::ui::Graphic>();
    if (toChangeColorTarget) toChangeColorTarget->SetColour(colour);
}
