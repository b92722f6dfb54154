#include "outside/server/avatars/Faces.h"

#include <algorithm>
#include <cmath>
#include <random>

#include "outside/server/Codes.h"
#include "outside/server/File.h"

namespace outside::avatars {

namespace {

using Json = Faces::Json;

constexpr struct {
    const char *factor, *name, *key;
} Kinds[] = {{"CONTROL_FACTOR_POSITION", " position", "Position"},
             {"CONTROL_FACTOR_ROTATION", " rotation", "Rotation"},
             {"CONTROL_FACTOR_SCALE", " scale", "Scale"}};
constexpr size_t Scale = 2;

constexpr struct { const char *key, *name; } Axes[] = {{"X", "x"}, {"Y", "y"}, {"Z", "z"}};

}  // namespace

Faces::Faces(const std::filesystem::path& content) {
    const Json table = Json::parse(
        ReadFile(content / "assets" / "cfg" / "CustomizationAvatarControlData.json"), nullptr, false);
    // The body's stand below "0".
    if (!table.is_object() || !table.contains("1")) return;
    for (const Json& row : table["1"]) {
        Control control;
        control.point = row.at("controllerName1");
        const std::string factor = row.at("controlFactor");
        while (control.kind < std::size(Kinds) && factor != Kinds[control.kind].factor) ++control.kind;
        if (control.kind == std::size(Kinds)) continue;
        const double start = control.kind == Scale ? 1 : 0;
        for (const auto& axis : Axes) {
            const std::string key = std::string(Kinds[control.kind].key) + axis.key;
            if (!row.contains(key + "min1") || !row.contains(key + "max1")) continue;
            control.limits.push_back({axis.name, row[key + "min1"].get<double>() - start,
                                      row[key + "max1"].get<double>() - start});
        }
        control.name = control.point + Kinds[control.kind].name;
        if (control.limits.size() == 1) control.name += std::string(" ") + control.limits[0].axis;
        m_controls.push_back(std::move(control));
    }
}

Json Faces::Make(const std::string& seed) const {
    Json face = {
        {"m_id", 1}, {"m_type", "face"}, {"m_name", Json::array()}, {"m_faceNodeDatas", Json::array()}};
    const std::string digits = Md5(seed);
    std::seed_seq numbers(digits.begin(), digits.end());
    std::mt19937 random(numbers);
    for (const Control& control : m_controls) Apply(face, control, double(random()) / double(random.max()));
    return face;
}

void Faces::Shape(Json& face, const std::string& name, double share) const {
    for (const Control& control : m_controls) {
        if (control.name == name) Apply(face, control, std::clamp(share, 0.0, 1.0));
    }
}

void Faces::Apply(Json& face, const Control& control, double share) {
    Json &names = face.at("m_name"), &points = face.at("m_faceNodeDatas");
    const size_t place = size_t(std::find(names.begin(), names.end(), control.point) - names.begin());
    if (place == names.size()) {
        const Json none = {{"x", 0}, {"y", 0}, {"z", 0}};
        names.push_back(control.point);
        points.push_back({none, none, none});
    }
    Json& values = points.at(place).at(control.kind);
    for (const auto& [axis, least, most] : control.limits)
        values[axis] = std::round((least + (most - least) * share) * 1e5) / 1e5;
}

}  // namespace outside::avatars
