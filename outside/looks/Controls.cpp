#include "outside/looks/Controls.h"

#include <fstream>
#include <nlohmann/json.hpp>

namespace outside::looks {

namespace {

using Json = nlohmann::ordered_json;

/// How the table names the kinds of controls, in the order of Control::Kind. `factor`: value of the field
/// "controlFactor". `key`: start of the names of the fields with the limits, such as "PositionXmin1".
constexpr struct {
    const char *factor, *key;
} Kinds[] = {{"CONTROL_FACTOR_POSITION", "Position"},
             {"CONTROL_FACTOR_ROTATION", "Rotation"},
             {"CONTROL_FACTOR_SCALE", "Scale"}};

/// Reads a control of the avatar editor from a row of the client's table. Returns false if the control has no
/// limits, and so changes nothing.
bool ReadControl(const Json& row, Control& control) {
    control.bone = row.at("controllerName1");
    control.isPair = row.value("Mirroring1", 0) == 1 && control.bone.starts_with("left_");

    // The control's kind decides in which fields its limits are.
    const std::string factor = row.at("controlFactor");
    for (size_t kind = 0; kind < std::size(Kinds); ++kind) {
        if (factor != Kinds[kind].factor) continue;
        control.kind = static_cast<Control::Kind>(kind);
        // Limits are relative to the bone at rest. But the table has absolute sizes, which are 1 at rest.
        const double rest = control.kind == Control::Size ? 1 : 0;
        for (int axis = 0; axis < 3; ++axis) {
            const std::string key = std::string(Kinds[kind].key) + "XYZ"[axis];
            if (!row.contains(key + "min1") || !row.contains(key + "max1")) continue;
            control.limits.push_back(
                {axis, row[key + "min1"].get<double>() - rest, row[key + "max1"].get<double>() - rest});
        }
    }
    return !control.limits.empty();
}

}  // namespace

std::vector<Control> ReadControls(const std::filesystem::path& path) {
    std::ifstream file(path);
    const Json table = Json::parse(file, /*callback=*/nullptr, /*allow_exceptions=*/false);
    std::vector<Control> controls;
    if (!table.is_object()) return controls;
    for (const auto& [group, rows] : table.items()) {
        for (const Json& row : rows) {
            Control control;
            // Group "1" has the controls of the face, group "0" those of the body.
            control.isFace = group == "1";
            if (ReadControl(row, control)) controls.push_back(std::move(control));
        }
    }
    return controls;
}

}  // namespace outside::looks
