#include "content/generators/Residents.h"

#include <algorithm>
#include <set>

#include "content/generators/Icons.h"
#include "content/generators/Materials.h"
#include "content/generators/figure/Portrait.h"
#include "content/generators/gltf/GltfModel.h"
#include "content/generators/plaza/Pictures.h"
#include "content/generators/shape/Parallel.h"
#include "engine/device/Files.h"
#include "outside/looks/Composer.h"

namespace content {

using engine::JsonData;
using outside::looks::Composer;
using outside::looks::ModelFile;
using outside::looks::Person;

namespace {

/// So many men and so many women, as the local server numbers them.
constexpr uint64_t Drawn = 12;
/// Of the first ones, men and women in turn.
constexpr size_t Icons = 8;

/// What stands behind the portraits, in turn.
constexpr Colour Grounds[] = {{0.98f, 0.80f, 0.55f, 1}, {0.62f, 0.80f, 0.93f, 1}, {0.70f, 0.84f, 0.72f, 1},
                              {0.97f, 0.76f, 0.74f, 1}, {0.68f, 0.78f, 0.95f, 1}, {0.66f, 0.86f, 0.84f, 1},
                              {0.97f, 0.84f, 0.58f, 1}, {0.83f, 0.76f, 0.93f, 1}};

Vector3 ToVector(const outside::looks::Vector& v) {
    return {static_cast<float>(v[0]), static_cast<float>(v[1]), static_cast<float>(v[2])};
}

/// Figures as clients put them together, from the files that they get.
class Studio {
public:
    explicit Studio(const std::string& assets) : m_assets(assets) {
        const JsonData models = JsonData::Parse(engine::files::Read(assets + "/ModelInfo.json"));
        for (const JsonData& model : models.Elements()) m_models[model.At("id").AsText()] = model;
    }

    /// The face first.
    std::vector<MeshPart> Dress(const Person& person) const {
        const std::string body = person.isWoman ? "Female" : "Male";
        const std::map<std::string, Matrix> bones =
            Pose(person, ModelFile::Read(m_assets + "/Models/Avatar/" + body + ".glb"));
        std::vector<MeshPart> parts;
        const auto add = [&](const std::string& path, auto&& shows) {
            for (GltfModel::Mesh& mesh : GltfModel::Read(m_assets + "/" + path).meshes) {
                if (!shows(mesh.name)) continue;
                for (MeshPart& part : mesh.parts)
                    parts.push_back(Shape(std::move(part), mesh, bones, person));
            }
        };
        // Each slot is held by what is worn on top; skin shows where there is nothing.
        std::map<std::string, bool> held;
        for (const Person::Item& item : person.items) {
            for (const JsonData& slot : m_models.at(item.model).At("partsList").Elements()) {
                bool& strong = held[slot.At("name").AsText()];
                strong = strong || !slot.At("lowPriority").AsBool();
            }
        }
        const std::string Slot = "NewStandard_";
        add("Models/Avatar/" + body + ".glb",
            [&](const std::string& mesh) { return !held.contains(Slot + mesh); });
        for (const Person::Item& item : person.items) {
            const JsonData& model = m_models.at(item.model);
            std::set<std::string> weak;
            for (const JsonData& slot : model.At("partsList").Elements()) {
                if (slot.At("lowPriority").AsBool()) weak.insert(slot.At("name").AsText());
            }
            add(model.At("addressablePath").AsText(), [&](const std::string& mesh) {
                return !weak.contains(Slot + mesh) || !held.at(Slot + mesh);
            });
        }
        return parts;
    }

private:
    /// Where each bone stands on the person's own body.
    static std::map<std::string, Matrix> Pose(const Person& person, const ModelFile& body) {
        std::vector<Matrix> all;
        std::map<std::string, Matrix> named;
        for (const ModelFile::Bone& bone : body.bones) {
            const auto own = person.bones.find(bone.name);
            const Person::Bone stand =
                own == person.bones.end() ? Person::Bone{.place = bone.place} : own->second;
            const Matrix local = Matrix::Place(ToVector(stand.place), Quaternion::Euler(ToVector(stand.turn)),
                                               ToVector(stand.size));
            all.push_back(bone.parent < 0 ? local : all[static_cast<size_t>(bone.parent)] * local);
            named.try_emplace(bone.name, all.back());
        }
        return named;
    }

    static MeshPart Shape(MeshPart part, const GltfModel::Mesh& mesh,
                          const std::map<std::string, Matrix>& bones, const Person& person) {
        Surface& surface = part.surface;
        for (size_t i = 0; i < surface.VertexCount(); ++i) {
            const BoneWeights& bound = surface.weights[i];
            const auto sum = [&](auto&& of) {
                Vector3 all;
                for (size_t j = 0; j < bound.bones.size(); ++j) {
                    if (bound.weights[j] <= 0) continue;
                    const GltfModel::Bone& bone = mesh.bones[bound.bones[j]];
                    all += of(bones.at(bone.name), bone) * bound.weights[j];
                }
                return all;
            };
            const auto turned = [&](Vector3 way) {
                return sum([&](const Matrix& m, const GltfModel::Bone&) { return m.Direction(way); });
            };
            const Vector3 place = surface.positions[i];
            surface.positions[i] = sum(
                [&](const Matrix& m, const GltfModel::Bone& bone) { return m.Point(place - bone.place); });
            surface.normals[i] = Unit(turned(surface.normals[i]));
            for (std::vector<Vector3>& moves : part.moves) {
                if (moves[i].SquaredLength() > 0) moves[i] = turned(moves[i]);
            }
        }
        part.normalMoves.assign(part.moves.size(), std::vector<Vector3>(surface.VertexCount()));
        const auto dye = person.colours.find(part.material);
        if (dye != person.colours.end()) {
            const unsigned long bytes = std::stoul(dye->second.substr(1), nullptr, 16);
            const auto share = [&](int shift) { return static_cast<float>(bytes >> shift & 255) / 255; };
            for (Colour& colour : surface.colours)
                colour = {colour.r * share(16), colour.g * share(8), colour.b * share(0), colour.a};
            // Both are white; eyes shine.
            part.material = part.material == "Iris" ? "Eyes" : "Smooth";
        }
        return part;
    }

    const std::string m_assets;
    std::map<std::string, JsonData> m_models;
};

/// Square, as people upload them.
std::string PhotoOf(const Icon& head) {
    return PaintPng(Icon::Side, Icon::Side, [&](float u, float v) {
        const int x = static_cast<int>(u * Icon::Side), y = static_cast<int>(v * Icon::Side);
        Colour colour = head.pixels[static_cast<size_t>(y * Icon::Side + x)];
        colour.a = 1;
        return colour;
    });
}

void WritePortraits(const std::string& assets, const std::string& portraits, Composer& composer) {
    std::vector<std::pair<uint64_t, bool>> people;
    for (uint64_t i = 0; i < Drawn; ++i) people.insert(people.end(), {{i, false}, {i, true}});
    people.emplace_back(Composer::Guide, true);
    std::vector<Person> looks;
    for (const auto& [number, isWoman] : people) looks.push_back(composer.Make(number, isWoman));
    const Studio studio(assets);
    std::vector<Icon> heads(people.size());
    Parallel(static_cast<int>(people.size()), [&](int i) {
        const auto at = static_cast<size_t>(i);
        heads[at] = {"head_" + std::to_string(i + 1),
                     DrawPortrait(studio.Dress(looks[at]), Grounds[at % std::size(Grounds)], Icon::Side)};
        const std::string name = Composer::NameOf(people[at].first, people[at].second);
        engine::files::Write(portraits + "/" + name + ".png", PhotoOf(heads[at]));
    });
    heads.resize(Icons);
    WriteAtlas(assets, "HeadIcons", heads);
}

/// She has clothes for the day and for the evening.
void WriteGuide(const std::string& assets, Composer& composer) {
    constexpr uint64_t Evening = 1011;
    Person guide = composer.Make(Composer::Guide, true);
    for (const char* name : {"Guide", "GuideEvening"}) {
        JsonData prefab;
        prefab["name"] = "Guide";
        JsonData object;
        object["type"] = "Telvo.Zuzi.QEL.MetaCore.NetworkObject";
        object["fields"]["StaticId"] = 1;
        object["fields"]["IsStatic"] = false;
        prefab["components"].Add(std::move(object));
        prefab["components"].Add(FigureOf(guide, "idle"));
        engine::files::Write(assets + "/mobile/Npc/" + name + ".prefab", prefab.Write());
        composer.Redress(guide, Evening);
    }
}

}  // namespace

JsonData FigureOf(const Person& person, const std::string& clip) {
    JsonData figure;
    figure["type"] = "Hotfix.Figure";
    JsonData& fields = figure["fields"];
    fields["woman"] = person.isWoman;
    fields["equipment"] = person.Equipment();
    fields["surfaceEx"] = person.Surface();
    fields["clip"] = clip;
    return figure;
}

void WriteResidents(const std::string& assets, const std::string& portraits, Composer& composer) {
    WritePortraits(assets, portraits, composer);
    WriteGuide(assets, composer);
}

}  // namespace content
