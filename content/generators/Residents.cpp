#include "content/generators/Residents.h"

#include "content/generators/Icons.h"
#include "content/generators/SceneObjects.h"
#include "content/generators/Studio.h"
#include "content/generators/figure/Portrait.h"
#include "content/generators/plaza/Pictures.h"
#include "content/generators/shape/Parallel.h"
#include "engine/device/Files.h"
#include "outside/looks/Composer.h"

namespace content {

using engine::JsonData;
using outside::looks::Composer;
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
    people.emplace_back(Composer::TownGuide, false);
    std::vector<Person> looks;
    for (const auto& [number, isWoman] : people) looks.push_back(composer.Make(number, isWoman));
    const Studio studio(assets);
    std::vector<Icon> heads(people.size());
    Parallel(static_cast<int>(people.size()), [&](int i) {
        const auto at = static_cast<size_t>(i);
        heads[at] = {"head_" + std::to_string(i + 1),
                     DrawPortrait(studio.Dress(looks[at], studio.Pose(looks[at])),
                                  Grounds[at % std::size(Grounds)], Icon::Side)};
        const std::string name = Composer::NameOf(people[at].first, people[at].second);
        engine::files::Write(portraits + "/" + name + ".png", PhotoOf(heads[at]));
    });
    heads.resize(Icons);
    WriteAtlas(assets, "HeadIcons", heads);
}

/// What the template of the man who shows visitors around hangs below itself.
void WriteTownGuide(const std::string& assets, Composer& composer) {
    JsonData figure = Object("Figure");
    figure["components"].Add(FigureOf(composer.Make(Composer::TownGuide, false), "idle"));
    engine::files::Write(assets + "/mobile/Npc/TownGuideFigure.prefab", figure.Write());
}

/// She has clothes for the day and for the evening.
void WriteGuide(const std::string& assets, Composer& composer) {
    constexpr uint64_t Evening = 1011;
    Person guide = composer.Make(Composer::Guide, true);
    for (const char* name : {"Guide", "GuideEvening"}) {
        JsonData prefab = Object("Guide");
        JsonData& object = AddComponent(prefab, "Telvo.Zuzi.QEL.MetaCore.NetworkObject");
        object["StaticId"] = 1;
        object["IsStatic"] = false;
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
    WriteTownGuide(assets, composer);
}

}  // namespace content
