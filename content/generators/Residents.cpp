#include "content/generators/Residents.h"

#include "content/generators/Icons.h"
#include "content/generators/SceneObjects.h"
#include "content/generators/Studio.h"
#include "content/generators/figure/Portrait.h"
#include "content/generators/plaza/Textures.h"
#include "content/generators/shape/Parallel.h"
#include "engine/device/Files.h"
#include "outside/looks/LookGenerator.h"

namespace content {

using engine::JsonData;
using outside::looks::LookGenerator;
using outside::looks::Person;

namespace {

/// Number of men, and also of women, for whom a portrait is drawn: the residents (characters that the server
/// controls) with the lowest numbers.
constexpr uint64_t PortraitsPerGender = 12;
/// Number of portraits in the atlas "HeadIcons": those of the first men and women, in turn.
constexpr size_t IconCount = 8;

/// Background colours of the portraits, used in turn.
constexpr Colour Backgrounds[] = {
    {0.98f, 0.80f, 0.55f, 1}, {0.62f, 0.80f, 0.93f, 1}, {0.70f, 0.84f, 0.72f, 1}, {0.97f, 0.76f, 0.74f, 1},
    {0.68f, 0.78f, 0.95f, 1}, {0.66f, 0.86f, 0.84f, 1}, {0.97f, 0.84f, 0.58f, 1}, {0.83f, 0.76f, 0.93f, 1}};

/// Returns a portrait as an opaque, square PNG, like the photos that users upload.
std::string EncodePortrait(const Icon& head) {
    return PaintPng(Icon::Side, Icon::Side, [&](float u, float v) {
        const int x = static_cast<int>(u * Icon::Side), y = static_cast<int>(v * Icon::Side);
        Colour colour = head.pixels[static_cast<size_t>(y * Icon::Side + x)];
        colour.a = 1;
        return colour;
    });
}

void WritePortraits(const std::string& assets, const std::string& portraits, LookGenerator& generator) {
    std::vector<std::pair<uint64_t, bool>> people;
    for (uint64_t i = 0; i < PortraitsPerGender; ++i) people.insert(people.end(), {{i, false}, {i, true}});
    people.emplace_back(LookGenerator::Guide, true);
    people.emplace_back(LookGenerator::TownGuide, false);
    std::vector<Person> looks;
    for (const auto& [number, isWoman] : people) looks.push_back(generator.MakePerson(number, isWoman));
    const Studio studio(assets);
    std::vector<Icon> heads(people.size());
    ParallelFor(static_cast<int>(people.size()), [&](int i) {
        const auto at = static_cast<size_t>(i);
        heads[at] = {"head_" + std::to_string(i + 1),
                     DrawPortrait(studio.MakeMeshes(looks[at], studio.PoseBones(looks[at])),
                                  Backgrounds[at % std::size(Backgrounds)], Icon::Side)};
        const std::string name = LookGenerator::PictureName(people[at].first, people[at].second);
        engine::files::Write(portraits + "/" + name + ".png", EncodePortrait(heads[at]));
    });
    heads.resize(IconCount);
    WriteAtlas(assets, "HeadIcons", heads);
}

/// Writes the template with the figure of the man who shows visitors around. His main template,
/// "TownGuide.prefab", has it as a child.
void WriteTownGuideTemplate(const std::string& assets, LookGenerator& generator) {
    JsonData figure = MakeObject("Figure");
    figure["components"].Add(FigureComponent(generator.MakePerson(LookGenerator::TownGuide, false), "idle"));
    engine::files::Write(assets + "/mobile/Npc/TownGuideFigure.prefab", figure.Write());
}

/// Writes two templates of the woman who answers visitors' questions: in clothes for the day and for the
/// evening.
void WriteGuideTemplates(const std::string& assets, LookGenerator& generator) {
    constexpr uint64_t Evening = 1011;
    Person guide = generator.MakePerson(LookGenerator::Guide, true);
    for (const char* name : {"Guide", "GuideEvening"}) {
        JsonData prefab = MakeObject("Guide");
        JsonData& object = AddComponent(prefab, "Telvo.Zuzi.QEL.MetaCore.NetworkObject");
        object["StaticId"] = 1;
        object["IsStatic"] = false;
        prefab["components"].Add(FigureComponent(guide, "idle"));
        engine::files::Write(assets + "/mobile/Npc/" + name + ".prefab", prefab.Write());
        generator.ChangeClothes(guide, Evening);
    }
}

}  // namespace

JsonData FigureComponent(const Person& person, const std::string& clip) {
    JsonData figure;
    figure["type"] = "Hotfix.Figure";
    JsonData& fields = figure["fields"];
    fields["woman"] = person.isWoman;
    fields["equipment"] = person.Equipment();
    fields["surfaceEx"] = person.Surface();
    fields["clip"] = clip;
    return figure;
}

void WriteResidents(const std::string& assets, const std::string& portraits, LookGenerator& generator) {
    WritePortraits(assets, portraits, generator);
    WriteGuideTemplates(assets, generator);
    WriteTownGuideTemplate(assets, generator);
}

}  // namespace content
