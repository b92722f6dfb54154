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
    Json table = Json::parse(file, /*callback=*/nullptr, /*allow_exceptions=*/false);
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
bool IsForSpecialOccasions(int part) { return part >= 3000; }

const char* PathOfBody(bool isWoman) {
    return isWoman ? "Models/Avatar/Female.glb" : "Models/Avatar/Male.glb";
}

/// Returns the height of the lowest foot bone while the body stands. `changed` contains the bones that differ
/// from the model.
double FootHeight(const ModelFile& model, const std::map<std::string, Person::Bone>& changed) {
    // The height of a bone above the ground, and its vertical scale with that of its ancestors.
    struct BoneHeight {
        double height, scale;
    };
    std::vector<BoneHeight> heights;
    double lowest = 1;  // higher than any foot
    for (const ModelFile::Bone& bone : model.bones) {
        double offset = bone.place[1], scale = 1;
        if (const auto change = changed.find(bone.name); change != changed.end()) {
            offset = change->second.place[1];
            scale = change->second.size[1];
        }
        const BoneHeight parent =
            bone.parent < 0 ? BoneHeight{0, 1} : heights[static_cast<size_t>(bone.parent)];
        heights.push_back({parent.height + parent.scale * offset, parent.scale * scale});

        // Check only the feet, since some of the other bones aren't part of the body.
        const bool isFoot =
            bone.name.find("foot") != bone.name.npos || bone.name.find("toes") != bone.name.npos;
        if (isFoot) lowest = std::min(lowest, heights.back().height);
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
    double scale = 1;
    int index = bone.parent;
    while (index >= 0) {
        const ModelFile::Bone& ancestor = model.bones[static_cast<size_t>(index)];
        const auto changed = person.bones.find(ancestor.name);
        if (changed != person.bones.end()) scale *= changed->second.size[axis];
        index = ancestor.parent;
    }
    return scale;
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

/// Returns the size that a bone of the body needs so that it has `size` together with the scale that it
/// inherits. Both are differences from the bone at rest. Without this, scales would multiply along the bones:
/// broad hips would also make the head broad.
double WithoutInheritedScale(const ModelFile& model, const Person& person, const ModelFile::Bone& bone,
                             const Control::Limit& limit, double size) {
    const double inherited = InheritedScale(model, person, bone, static_cast<size_t>(limit.axis));
    return std::clamp((1 + size) / inherited - 1, limit.least, limit.most);
}

/// Maps the position of a control of the avatar editor, from -1 to 1, to the range in which the face looks
/// pleasant. Controls without such a range keep their position.
double ToPleasantRange(const Control& control, double position, bool isWoman) {
    const std::span<const PleasantRange> ranges =
        isWoman ? std::span<const PleasantRange>(Women) : std::span<const PleasantRange>(Men);
    for (const PleasantRange& range : ranges) {
        const bool isForControl = range.bone == control.bone && range.kind == control.kind &&
                                  range.axis == control.limits.front().axis;
        if (isForControl) return range.middle + range.reach * position;
    }
    return position;
}

/// Returns the bone's mirror image, for the other side of the body.
Person::Bone Mirrored(Person::Bone bone) {
    // Subtract from 0, so that 0 doesn't become -0.
    for (double* value : {&bone.place[0], &bone.turn[1], &bone.turn[2]}) *value = 0 - *value;
    return bone;
}

/// Returns the value from 0 to 1 that decides which item a person wears on this part. The most noticeable
/// parts have traits of their own (see Chance). For all others, returns `random`.
double ItemChoice(int part, const Chance& chance, double random) {
    switch (part) {
        case Hair:
            return chance.TraitValue(Chance::HairStyle);
        case Top:
            return chance.TraitValue(Chance::TopItem);
        case Bottom:
            return chance.TraitValue(Chance::BottomItem);
        default:
            return random;
    }
}

}  // namespace

LookGenerator::LookGenerator(std::vector<std::filesystem::path> assets)
    : m_assets(std::move(assets)),
      m_controls(ReadControls(FindAsset("cfg/CustomizationAvatarControlData.json"))) {
    // The table is an array of arrays of rows.
    for (const Json& list : ReadTable(FindAsset("cfg/ClothingPropsModelsZData.json"))) {
        for (const Json& row : list) {
            // "resModel1" is the women's model, "resModel2" the men's.
            const Item item{row.at("staticID"),
                            row.at("equipType"),
                            {row.value("resModel2", ""), row.value("resModel1", "")}};
            if (!IsForSpecialOccasions(item.part)) m_items[item.part].push_back(item);
        }
    }
    for (const Json& row : ReadTable(FindAsset("ModelInfo.json")))
        m_paths[row.at("id")] = row.at("addressablePath");
}

// Returns an empty path if none of the folders has the asset.
std::filesystem::path LookGenerator::FindAsset(const std::string& name) const {
    const auto has = [&](const std::filesystem::path& folder) {
        return std::filesystem::exists(folder / name);
    };
    const auto folder = std::ranges::find_if(m_assets, has);
    return folder == m_assets.end() ? std::filesystem::path() : *folder / name;
}

std::string LookGenerator::PictureName(uint64_t number, bool isWoman) {
    return (isWoman ? "woman_" : "man_") + std::to_string(number);
}

const ModelFile& LookGenerator::LoadModel(const std::string& path) {
    const auto [model, isNew] = m_models.try_emplace(path);
    if (isNew) model->second = ModelFile::Read(FindAsset(path));
    return model->second;
}

Person LookGenerator::MakePerson(uint64_t number, bool isWoman) {
    // Men and women with the same number get different random numbers.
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
        const double shiftedExtras = std::fmod(chance.TraitValue(Chance::Extras) + 0.618 * part, 1.0);
        // Take this number even if nothing is worn, so that the later random numbers stay the same.
        const double random = chance.Next();
        const bool wearsItem = shiftedExtras < WearProbability(part);
        if (fitting.empty() || !wearsItem) continue;

        const double choice = ItemChoice(part, chance, random);
        const Item& item = *fitting[static_cast<size_t>(choice * static_cast<double>(fitting.size()))];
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
    // Chooses the colours of all materials of a model, which is worn on `part`.
    const auto colourModel = [&](const std::string& path, int part) {
        for (const std::string& material : LoadModel(path).materials) {
            const std::string colour = colours.MaterialColour(material, part);
            if (!colour.empty()) person.colours[material] = colour;
        }
    };
    constexpr int BodyItself = 0;
    colourModel(PathOfBody(person.isWoman), BodyItself);
    for (const Person::Item& item : person.items) {
        const auto path = m_paths.find(item.model);
        if (path != m_paths.end()) colourModel(path->second, item.part);
    }
}

void LookGenerator::ShapeBody(Person& person, Chance& chance) {
    const ModelFile& model = LoadModel(PathOfBody(person.isWoman));
    // Two values from -1 to 1 that all bones of the body share, so that it's tall or broad as a whole.
    const double tall = chance.NearZero(), broad = 2 * chance.TraitValue(Chance::Build) - 1;
    for (const auto& [index, control] : ParentsFirst(model, m_controls)) {
        // Start with what an earlier control has made of the same bone.
        const ModelFile::Bone& rest = model.bones[index];
        Person::Bone changed{.place = rest.place};
        const auto earlier = person.bones.find(control->bone);
        if (earlier != person.bones.end()) changed = earlier->second;

        // People are told apart by their faces, so make these differ more than bodies.
        const double random = control->isFace ? chance.FarFromZero() : chance.NearZero();
        const double ownPosition = ToPleasantRange(*control, random, person.isWoman);
        for (const Control::Limit& limit : control->limits) {
            // Position of the control between its limits, from -1 (`least`) to 1 (`most`). The controls of
            // the body mostly follow the value that they share.
            constexpr int Up = 1;
            const double sharedPosition = limit.axis == Up ? tall : broad;
            const double position = control->isFace ? ownPosition : 0.5 * sharedPosition + 0.2 * ownPosition;
            const double value = position < 0 ? -position * limit.least : position * limit.most;

            const auto axis = static_cast<size_t>(limit.axis);
            switch (control->kind) {
                case Control::Place:
                    changed.place[axis] = rest.place[axis] + value;
                    break;
                case Control::Turn:
                    changed.turn[axis] = value;
                    break;
                case Control::Size: {
                    const double ownSize =
                        control->isFace ? value : WithoutInheritedScale(model, person, rest, limit, value);
                    changed.size[axis] = 1 + ownSize;
                    break;
                }
            }
        }
        person.bones[control->bone] = changed;
        if (control->isPair) {
            // The bone's name begins with "left_".
            const std::string name = control->bone.substr(5);
            person.bones["right_" + name] = Mirrored(changed);
        }
    }

    // Put the feet on the same height as those of the unchanged body.
    person.lift = FootHeight(model, {}) - FootHeight(model, person.bones);
}

}  // namespace outside::looks
