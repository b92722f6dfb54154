#include "outside/server/avatars/Faces.h"

#include <algorithm>
#include <cmath>
#include <random>

#include "outside/looks/Chance.h"
#include "outside/server/Encoding.h"

namespace outside::avatars {

namespace {

constexpr const char* Kinds[] = {" position", " rotation", " scale"};
constexpr const char* Axes[] = {"x", "y", "z"};

/// Returns the control's name, such as "chin position y". If the control changes several axes, the name has
/// no axis.
std::string NameOf(const looks::Control& control) {
    std::string name = control.bone + Kinds[control.kind];
    if (control.limits.size() == 1) name += std::string(" ") + Axes[control.limits[0].axis];
    return name;
}

}  // namespace

Faces::Faces(const std::filesystem::path& content) {
    for (looks::Control& control :
         looks::ReadControls(content / "assets" / "cfg" / "CustomizationAvatarControlData.json")) {
        if (control.isFace) m_controls.push_back(std::move(control));
    }
}

Json Faces::RandomFace(const std::string& seed) const {
    Json face = {
        {"m_id", 1}, {"m_type", "face"}, {"m_name", Json::array()}, {"m_faceNodeDatas", Json::array()}};
    const std::string hash = Md5(seed);
    std::seed_seq sequence(hash.begin(), hash.end());
    std::mt19937 random(sequence);

    for (const looks::Control& control : m_controls) {
        // Prefer values far from the middle. Near the middle, all faces would look alike.
        const double fromMiddle = looks::Chance::FarFromZero(double(random()) / double(random.max()));
        const double share = (1 + fromMiddle) / 2;  // from -1..1 to 0..1
        ApplyControl(face, control, share);
    }
    return face;
}

void Faces::SetControl(Json& face, const std::string& name, double share) const {
    for (const looks::Control& control : m_controls) {
        if (NameOf(control) == name) ApplyControl(face, control, std::clamp(share, 0.0, 1.0));
    }
}

/// Sets one control of the avatar editor in `face`. `share`: 0 for the control's lower limit, 1 for the upper
/// one.
void Faces::ApplyControl(Json& face, const looks::Control& control, double share) {
    // Both arrays have an element for each bone, in the same order.
    Json &bones = face.at("m_name"), &changes = face.at("m_faceNodeDatas");
    const size_t index = size_t(std::find(bones.begin(), bones.end(), control.bone) - bones.begin());
    const bool isNewBone = index == bones.size();
    if (isNewBone) {
        const Json unchanged = {{"x", 0}, {"y", 0}, {"z", 0}};
        bones.push_back(control.bone);
        changes.push_back({unchanged, unchanged, unchanged});
    }

    // A bone's element contains its position, rotation and scale, in the order of `control.kind`.
    Json& values = changes.at(index).at(control.kind);
    for (const auto& [axis, least, most] : control.limits) {
        const double value = least + (most - least) * share;
        values[Axes[axis]] = std::round(value * 1e5) / 1e5;  // five decimal places
    }
}

}  // namespace outside::avatars
