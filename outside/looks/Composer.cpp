#include "outside/looks/Composer.h"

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

/// How many wear something there. The table may know more parts than these.
double ShareOf(int part) {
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

/// Whole costumes, and what is held in hands.
bool IsForOccasions(int part) { return part >= 3000; }

const char* PathOfBody(bool isWoman) {
    return isWoman ? "Models/Avatar/Female.glb" : "Models/Avatar/Male.glb";
}

/// The height of the lowest bone while the body stands.
double LowestOf(const ModelFile& model, const std::map<std::string, Person::Bone>& changed) {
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
        // Others are no part of the body.
        if (bone.name.find("foot") != bone.name.npos || bone.name.find("toes") != bone.name.npos)
            lowest = std::min(lowest, stands.back().height);
    }
    return lowest;
}

/// Controls of bones that there are, parents first, with each bone's place in the model.
std::vector<std::pair<size_t, const Control*>> InOrder(const ModelFile& model,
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

/// The factor that a bone has from those above it.
double Inherited(const ModelFile& model, const Person& person, const ModelFile::Bone& bone, size_t axis) {
    double factor = 1;
    for (int above = bone.parent; above >= 0; above = model.bones[static_cast<size_t>(above)].parent) {
        const auto own = person.bones.find(model.bones[static_cast<size_t>(above)].name);
        if (own != person.bones.end()) factor *= own->second.size[axis];
    }
    return factor;
}

/// Where a face has to stay within a control's way, from -1 to 1.
struct Pleasing {
    std::string_view bone;
    Control::Kind kind;
    int axis;
    double middle, reach;
};
/// Eyes that are large or stand far apart, a long way from them to the mouth, and a heavy jaw please nobody.
constexpr Pleasing Women[] = {{"left_whole_eye", Control::Size, 0, -0.05, 0.4},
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
/// On men, small eyes look hard, broad heads and noses heavy, and narrow mouths sulky.
constexpr Pleasing Men[] = {
    {"left_whole_eye", Control::Size, 0, 0.25, 0.4},    {"left_whole_eye", Control::Place, 0, 0.25, 0.4},
    {"whole_nose", Control::Size, 0, -0.2, 0.5},        {"whole_mouth", Control::Size, 0, 0.4, 0.4},
    {"left_mouth_corner", Control::Place, 1, 0.5, 0.4}, {"head01", Control::Size, 0, -0.2, 0.5},
    {"left_jaw", Control::Place, 0, 0.3, 0.5},          {"left_lower_jaw", Control::Place, 0, 0.3, 0.5},
    {"left_lower_cheek", Control::Place, 0, 0.2, 0.5}};

double PleasingWay(const Control& control, double way, bool isWoman) {
    for (const Pleasing& one : isWoman ? std::span<const Pleasing>(Women) : std::span<const Pleasing>(Men)) {
        if (one.bone == control.bone && one.kind == control.kind && one.axis == control.limits.front().axis)
            return one.middle + one.reach * way;
    }
    return way;
}

/// On the other side of the figure's middle.
Person::Bone Mirrored(Person::Bone bone) {
    for (double* value : {&bone.place[0], &bone.turn[1], &bone.turn[2]}) *value = 0 - *value;
    return bone;
}

}  // namespace

Composer::Composer(std::vector<std::filesystem::path> assets)
    : m_assets(std::move(assets)), m_controls(ReadControls(Find("cfg/CustomizationAvatarControlData.json"))) {
    // The table stands in a list of its own.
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

std::filesystem::path Composer::Find(const std::string& key) const {
    const auto has = [&](const std::filesystem::path& folder) {
        return std::filesystem::exists(folder / key);
    };
    const auto folder = std::ranges::find_if(m_assets, has);
    return folder == m_assets.end() ? std::filesystem::path() : *folder / key;
}

std::string Composer::NameOf(uint64_t number, bool isWoman) {
    return (isWoman ? "woman_" : "man_") + std::to_string(number);
}

const ModelFile& Composer::Model(const std::string& path) {
    const auto [model, isNew] = m_models.try_emplace(path);
    if (isNew) model->second = ModelFile::Read(Find(path));
    return model->second;
}

Person Composer::Make(uint64_t number, bool isWoman) {
    Chance chance(number * 2 + isWoman);
    Person person;
    person.isWoman = isWoman;
    Dress(person, chance);
    Dye(person, chance);
    Shape(person, chance);
    return person;
}

void Composer::Redress(Person& person, uint64_t number) {
    const Person other = Make(number, person.isWoman);
    const auto isHair = [](const Person::Item& item) { return item.part == Hair || item.part == Beard; };
    std::erase_if(person.items, std::not_fn(isHair));
    std::ranges::copy_if(other.items, std::back_inserter(person.items), std::not_fn(isHair));
    for (const auto& [material, colour] : other.colours) {
        if (material.starts_with(Colours::OfClothes)) person.colours[material] = colour;
    }
}

void Composer::Dress(Person& person, Chance& chance) const {
    for (const auto& [part, items] : m_items) {
        std::vector<const Item*> fitting;
        for (const Item& item : items) {
            if (!item.models[person.isWoman].empty()) fitting.push_back(&item);
        }
        // Each part has its own turn, or hats and bags would always go together.
        const double wears = std::fmod(chance.Spread(Chance::Extras) + 0.618 * part, 1.0),
                     any = chance.Next();
        if (fitting.empty() || wears >= ShareOf(part)) continue;
        const double which = part == Hair     ? chance.Spread(Chance::HairStyle)
                             : part == Top    ? chance.Spread(Chance::TopItem)
                             : part == Bottom ? chance.Spread(Chance::BottomItem)
                                              : any;
        const Item& item = *fitting[static_cast<size_t>(which * static_cast<double>(fitting.size()))];
        person.items.push_back({item.id, part, item.models[person.isWoman]});
    }
    // Below a long coat one would see nothing but bare legs.
    const auto wearsModel = [&](std::string_view name) {
        return std::ranges::any_of(person.items,
                                   [&](const Person::Item& item) { return item.model.ends_with(name); });
    };
    if (wearsModel("_shorts") && wearsModel("_coat"))
        std::erase_if(person.items, [](const Person::Item& item) { return item.part == Coat; });
}

void Composer::Dye(Person& person, Chance& chance) {
    const Colours colours(chance);
    const auto dye = [&](const std::string& path, int part) {
        for (const std::string& material : Model(path).materials) {
            const std::string colour = colours.Of(material, part);
            if (!colour.empty()) person.colours[material] = colour;
        }
    };
    dye(PathOfBody(person.isWoman), 0);
    for (const Person::Item& item : person.items) {
        if (const auto path = m_paths.find(item.model); path != m_paths.end()) dye(path->second, item.part);
    }
}

void Composer::Shape(Person& person, Chance& chance) {
    const ModelFile& model = Model(PathOfBody(person.isWoman));
    // A body is tall or broad as a whole.
    const double tall = chance.Near(), broad = 2 * chance.Spread(Chance::Build) - 1;
    for (const auto& [at, control] : InOrder(model, m_controls)) {
        const ModelFile::Bone& rest = model.bones[at];
        Person::Bone changed{.place = rest.place};
        if (const auto known = person.bones.find(control->bone); known != person.bones.end())
            changed = known->second;
        const double own =
            PleasingWay(*control, control->isFace ? chance.Far() : chance.Near(), person.isWoman);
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
                    // What a body's bones hand down would add up: broad hips don't make a broad head.
                    if (!control->isFace)
                        value = std::clamp((1 + value) / Inherited(model, person, rest, i) - 1, least, most);
                    changed.size[i] = 1 + value;
                    break;
            }
        }
        person.bones[control->bone] = changed;
        if (control->isPair) person.bones["right_" + control->bone.substr(5)] = Mirrored(changed);
    }
    person.height = LowestOf(model, {}) - LowestOf(model, person.bones);
}

}  // namespace outside::looks
