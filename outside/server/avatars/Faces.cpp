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
    const std::string digits = Md5(seed);
    std::seed_seq numbers(digits.begin(), digits.end());
    std::mt19937 random(numbers);
    for (const looks::Control& control : m_controls) {
        // Prefer values far from the middle. Near the middle, all faces would look alike.
        const double way = looks::Chance::FarFromZero(double(random()) / double(random.max()));
        Apply(face, control, (1 + way) / 2);
    }
    return face;
}

void Faces::SetControl(Json& face, const std::string& name, double share) const {
    for (const looks::Control& control : m_controls) {
        if (NameOf(control) == name) Apply(face, control, std::clamp(share, 0.0, 1.0));
    }
}

void Faces::Apply(Json& face, const looks::Control& control, double share) {
    Json &names = face.at("m_name"), &points = face.at("m_faceNodeDatas");
    const size_t place = size_t(std::find(names.begin(), names.end(), control.bone) - names.begin());
    if (place == names.size()) {
        const Json none = {{"x", 0}, {"y", 0}, {"z", 0}};
        names.push_back(control.bone);
        points.push_back({none, none, none});
    }
    Json& values = points.at(place).at(control.kind);
    for (const auto& [axis, least, most] : control.limits)
        values[Axes[axis]] = std::round((least + (most - least) * share) * 1e5) / 1e5;
}

}  // namespace outside::avatars
