#include "outside/looks/LookGenerator.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <functional>
#include <nlohmann/json.hpp>
#include <span>

#include "outside/looks/Chance.h"
#include "outside/looks/Colours.h"

namespace outside::looks {

namespace {

using Json = nlohmann::ordered_json;

Json ReadTable(const std::filesystem::path& path) {
    std::ifstream file(path);
    Json table = Json::parse(file, nullptr, false);
    return table.is_array() ? table : Json::array();
}

/// Returns how many people wear an item on this part of the body, as a share from 0 to 1. The default is for
/// all other parts in the table of items.
double WearProbability(int part) {
    switch (part) {
        case Hair:
        case Top:
        case Bottom:
        case Shoes:
            return 1;
        case Coat:
            return 0.3;
        case Beard:
        case Glasses:
            return 0.2;
        case Hat:
        case Bag:
            return 0.12;
        default:
            return 0.06;
    }
}

/// Returns whether the items of this part are only for special occasions: whole costumes, and things held in
/// the hands. Generated people don't wear them.
bool IsForOccasions(int part) { return part >= 3000; }

const char* PathOfBody(bool isWoman) {
    return isWoman ? "Models/Avatar/Female.glb" : "Models/Avatar/Male.glb";
}

/// Returns the height of the lowest foot bone while the body stands. `changed` contains the bones that differ
/// from the model.
double FootHeight(const ModelFile& model, const std::map<std::string, Person::Bone>& changed) {
    struct Stand {
        double height, size;
    };
    std::vector<Stand> stands;
    double lowest = 1;
    for (const ModelFile::Bone& bone : model.bones) {
        const Stand parent = bone.parent < 0 ? Stand{0, 1} : stands[static_cast<size_t>(bone.parent)];
        const auto own = changed.find(bone.name);
        const double place = own == changed.end() ? bone.place[1] : own->second.place[1];
        stands.push_back({parent.height + parent.size * place,
                          parent.size * (own == changed.end() ? 1 : own->second.size[1])});
        // Check only the feet, since some of the other bones aren't part of the body.
        if (bone.name.find("foot") != bone.name.npos || bone.name.find("toes") != bone.name.npos)
            lowest = std::min(lowest, stands.back().height);
    }
    return lowest;
}

/// Returns the controls whose bones are in the model, each with the index of its bone. The controls of a
/// parent bone come before those of its children.
std::vector<std::pair<size_t, const Control*>> ParentsFirst(const ModelFile& model,
                                                            const std::vector<Control>& controls) {
    std::vector<std::pair<size_t, const Control*>> order;
    for (const Control& control : controls) {
        const auto bone = std::ranges::find(model.bones, control.bone, &ModelFile::Bone::name);
        if (bone != model.bones.end())
            order.emplace_back(static_cast<size_t>(bone - model.bones.begin()), &control);
    }
    std::ranges::stable_sort(order, {}, &std::pair<size_t, const Control*>::first);
    return order;
}

/// Returns the scale that a bone inherits from its ancestors along an axis.
double InheritedScale(const ModelFile& model, const Person& person, const ModelFile::Bone& bone,
                      size_t axis) {
    double factor = 1;
    for (int above = bone.parent; above >= 0; above = model.bones[static_cast<size_t>(above)].parent) {
        const auto own = person.bones.find(model.bones[static_cast<size_t>(above)].name);
        if (own != person.bones.end()) factor *= own->second.size[axis];
    }
    return factor;
}

/// The values of a face control that look pleasant: `middle` plus or minus `reach`, on the control's scale
/// from -1 to 1.
struct PleasantRange {
    std::string_view bone;
    Control::Kind kind;
    int axis;
    double middle, reach;
};
/// Ranges for women. They exclude what looks unpleasant: eyes that are large, far apart or far from the
/// mouth, and a heavy jaw.
constexpr PleasantRange Women[] = {{"left_whole_eye", Control::Size, 0, -0.05, 0.4},
                                   {"left_whole_eye", Control::Place, 0, 0.4, 0.35},
                                   {"left_whole_eye", Control::Place, 1, -0.1, 0.4},
                                   {"whole_nose", Control::Size, 1, -0.2, 0.4},
                                   {"whole_mouth", Control::Place, 1, 0.3, 0.4},
                                   {"whole_mouth", Control::Size, 0, 0.3, 0.4},
                                   {"left_mouth_corner", Control::Place, 1, 0.4, 0.4},
                                   {"head01", Control::Size, 1, 0, 0.5},
                                   {"left_jaw", Control::Place, 0, 0.6, 0.4},
                                   {"left_lower_jaw", Control::Place, 0, 0.6, 0.4},
                                   {"chin", Control::Size, 0, -0.5, 0.4}};
/// Ranges for men. They exclude small eyes, which look hard, broad heads and noses, which look heavy, and
/// narrow mouths, which look sulky.
constexpr PleasantRange Men[] = {
    {"left_whole_eye", Control::Size, 0, 0.25, 0.4},    {"left_whole_eye", Control::Place, 0, 0.25, 0.4},
    {"whole_nose", Control::Size, 0, -0.2, 0.5},        {"whole_mouth", Control::Size, 0, 0.4, 0.4},
    {"left_mouth_corner", Control::Place, 1, 0.5, 0.4}, {"head01", Control::Size, 0, -0.2, 0.5},
    {"left_jaw", Control::Place, 0, 0.3, 0.5},          {"left_lower_jaw", Control::Place, 0, 0.3, 0.5},
    {"left_lower_cheek", Control::Place, 0, 0.2, 0.5}};

double ToPleasantRange(const Control& control, double way, bool isWoman) {
    for (const PleasantRange& one :
         isWoman ? std::span<const PleasantRange>(Women) : std::span<const PleasantRange>(Men)) {
        if (one.bone == control.bone && one.kind == control.kind && one.axis == control.limits.front().axis)
            return one.middle + one.reach * way;
    }
    return way;
}

/// Returns the bone's mirror image, for the other side of the body.
Person::Bone Mirrored(Person::Bone bone) {
    for (double* value : {&bone.place[0], &bone.turn[1], &bone.turn[2]}) *value = 0 - *value;
    return bone;
}

}  // namespace

LookGenerator::LookGenerator(std::vector<std::filesystem::path> assets)
    : m_assets(std::move(assets)), m_controls(ReadControls(Find("cfg/CustomizationAvatarControlData.json"))) {
    // The table is an array of arrays of rows.
    for (const Json& list : ReadTable(Find("cfg/ClothingPropsModelsZData.json"))) {
        for (const Json& row : list) {
            const Item item{row.at("staticID"),
                            row.at("equipType"),
                            {row.value("resModel2", ""), row.value("resModel1", "")}};
            if (!IsForOccasions(item.part)) m_items[item.part].push_back(item);
        }
    }
    for (const Json& row : ReadTable(Find("ModelInfo.json")))
        m_paths[row.at("id")] = row.at("addressablePath");
}

std::filesystem::path LookGenerator::Find(const std::string& key) const {
    const auto has = [&](const std::filesystem::path& folder) {
        return std::filesystem::exists(folder / key);
    };
    const auto folder = std::ranges::find_if(m_assets, has);
    return folder == m_assets.end() ? std::filesystem::path() : *folder / key;
}

std::string LookGenerator::PictureName(uint64_t number, bool isWoman) {
    return (isWoman ? "woman_" : "man_") + std::to_string(number);
}

const ModelFile& LookGenerator::LoadModel(const std::string& path) {
    const auto [model, isNew] = m_models.try_emplace(path);
    if (isNew) model->second = ModelFile::Read(Find(path));
    return model->second;
}

Person LookGenerator::MakePerson(uint64_t number, bool isWoman) {
    Chance chance(number * 2 + isWoman);
    Person person;
    person.isWoman = isWoman;
    Dress(person, chance);
    ChooseColours(person, chance);
    ShapeBody(person, chance);
    return person;
}

void LookGenerator::ChangeClothes(Person& person, uint64_t number) {
    const Person other = MakePerson(number, person.isWoman);
    const auto isHair = [](const Person::Item& item) { return item.part == Hair || item.part == Beard; };
    std::erase_if(person.items, std::not_fn(isHair));
    std::ranges::copy_if(other.items, std::back_inserter(person.items), std::not_fn(isHair));
    for (const auto& [material, colour] : other.colours) {
        if (material.starts_with(Colours::ClothesPrefix)) person.colours[material] = colour;
    }
}

void LookGenerator::Dress(Person& person, Chance& chance) const {
    for (const auto& [part, items] : m_items) {
        std::vector<const Item*> fitting;
        for (const Item& item : items) {
            if (!item.models[person.isWoman].empty()) fitting.push_back(&item);
        }
        // Shift the person's value for `Extras` by a different amount for each part. Otherwise, everybody
        // with a bag would also wear a hat.
        const double wears = std::fmod(chance.TraitValue(Chance::Extras) + 0.618 * part, 1.0),
                     any = chance.Next();
        if (fitting.empty() || wears >= WearProbability(part)) continue;
        const double which = part == Hair     ? chance.TraitValue(Chance::HairStyle)
                             : part == Top    ? chance.TraitValue(Chance::TopItem)
                             : part == Bottom ? chance.TraitValue(Chance::BottomItem)
                                              : any;
        const Item& item = *fitting[static_cast<size_t>(which * static_cast<double>(fitting.size()))];
        person.items.push_back({item.id, part, item.models[person.isWoman]});
    }
    // Don't combine shorts with a long coat, which hides them: the legs would look bare.
    const auto wearsModel = [&](std::string_view name) {
        return std::ranges::any_of(person.items,
                                   [&](const Person::Item& item) { return item.model.ends_with(name); });
    };
    if (wearsModel("_shorts") && wearsModel("_coat"))
        std::erase_if(person.items, [](const Person::Item& item) { return item.part == Coat; });
}

void LookGenerator::ChooseColours(Person& person, Chance& chance) {
    const Colours colours(chance);
    const auto dye = [&](const std::string& path, int part) {
        for (const std::string& material : LoadModel(path).materials) {
            const std::string colour = colours.MaterialColour(material, part);
            if (!colour.empty()) person.colours[material] = colour;
        }
    };
    dye(PathOfBody(person.isWoman), 0);
    for (const Person::Item& item : person.items) {
        if (const auto path = m_paths.find(item.model); path != m_paths.end()) dye(path->second, item.part);
    }
}

void LookGenerator::ShapeBody(Person& person, Chance& chance) {
    const ModelFile& model = LoadModel(PathOfBody(person.isWoman));
    // All bones of the body share these two values, so that the body is tall or broad as a whole.
    const double tall = chance.NearZero(), broad = 2 * chance.TraitValue(Chance::Build) - 1;
    for (const auto& [at, control] : ParentsFirst(model, m_controls)) {
        const ModelFile::Bone& rest = model.bones[at];
        Person::Bone changed{.place = rest.place};
        if (const auto known = person.bones.find(control->bone); known != person.bones.end())
            changed = known->second;
        const double own = ToPleasantRange(
            *control, control->isFace ? chance.FarFromZero() : chance.NearZero(), person.isWoman);
        for (const auto& [axis, least, most] : control->limits) {
            const double way = control->isFace ? own : 0.5 * (axis == 1 ? tall : broad) + 0.2 * own;
            double value = way < 0 ? -way * least : way * most;
            const auto i = static_cast<size_t>(axis);
            switch (control->kind) {
                case Control::Place:
                    changed.place[i] = rest.place[i] + value;
                    break;
                case Control::Turn:
                    changed.turn[i] = value;
                    break;
                case Control::Size:
                    // Divide by the inherited scale, or scales would multiply along the bones: broad hips
                    // would also make the head broad.
                    if (!control->isFace)
                        value =
                            std::clamp((1 + value) / InheritedScale(model, person, rest, i) - 1, least, most);
                    changed.size[i] = 1 + value;
                    break;
            }
        }
        person.bones[control->bone] = changed;
        if (control->isPair) person.bones["right_" + control->bone.substr(5)] = Mirrored(changed);
    }
    person.lift = FootHeight(model, {}) - FootHeight(model, person.bones);
}

}  // namespace outside::looks
