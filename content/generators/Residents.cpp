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

/// A person as LookGenerator numbers them.
struct NumberedPerson {
    uint64_t number;
    bool isWoman;
};

std::vector<NumberedPerson> PeopleWithPortraits() {
    std::vector<NumberedPerson> people;
    for (uint64_t i = 0; i < PortraitsPerGender; ++i) {
        people.push_back({.number = i, .isWoman = false});
        people.push_back({.number = i, .isWoman = true});
    }
    people.push_back({.number = LookGenerator::Guide, .isWoman = true});
    people.push_back({.number = LookGenerator::TownGuide, .isWoman = false});
    return people;
}

/// Draws the people's portraits. Writes each one into a file, and the first ones also into an atlas.
void WritePortraits(const std::string& assets, const std::string& portraits, LookGenerator& generator) {
    const std::vector<NumberedPerson> people = PeopleWithPortraits();
    std::vector<Person> looks;
    for (const auto& [number, isWoman] : people) looks.push_back(generator.MakePerson(number, isWoman));

    const Studio studio(assets);
    std::vector<Icon> heads(people.size());
    ParallelFor(static_cast<int>(people.size()), [&](int number) {
        const auto i = static_cast<size_t>(number);
        std::vector<MeshPart> meshes = studio.MakeMeshes(looks[i], studio.PoseBones(looks[i]));
        const Colour background = Backgrounds[i % std::size(Backgrounds)];
        heads[i] = {.name = "head_" + std::to_string(number + 1),
                    .pixels = DrawPortrait(std::move(meshes), background, Icon::Side)};

        const std::string name = LookGenerator::PictureName(people[i].number, people[i].isWoman);
        engine::files::Write(portraits + "/" + name + ".png", EncodePortrait(heads[i]));
    });

    // The atlas contains only the first portraits.
    heads.resize(IconCount);
    WriteAtlas(assets, "HeadIcons", heads);
}

/// Writes the template with the figure of the man who shows visitors around. His main template,
/// "TownGuide.prefab", has it as a child.
void WriteTownGuideTemplate(const std::string& assets, LookGenerator& generator) {
    const Person guide = generator.MakePerson(LookGenerator::TownGuide, /*isWoman=*/false);
    JsonData figure = MakeObject("Figure");
    figure["components"].Add(FigureComponent(guide, "idle"));
    engine::files::Write(assets + "/mobile/Npc/TownGuideFigure.prefab", figure.Write());
}

/// Writes a template of the woman who answers visitors' questions.
void WriteGuideTemplate(const std::string& assets, const std::string& name, const Person& guide) {
    JsonData prefab = MakeObject("Guide");
    // She also exists on the world server.
    JsonData& object = AddComponent(prefab, "Telvo.Zuzi.QEL.MetaCore.NetworkObject");
    object["StaticId"] = 1;
    object["IsStatic"] = false;
    prefab["components"].Add(FigureComponent(guide, "idle"));
    engine::files::Write(assets + "/mobile/Npc/" + name + ".prefab", prefab.Write());
}

/// Writes two templates of that woman: in clothes for the day and for the evening.
void WriteGuideTemplates(const std::string& assets, LookGenerator& generator) {
    constexpr uint64_t Evening = 1011;  // the person whose clothes she wears in the evening
    Person guide = generator.MakePerson(LookGenerator::Guide, /*isWoman=*/true);
    WriteGuideTemplate(assets, "Guide", guide);
    generator.ChangeClothes(guide, Evening);
    WriteGuideTemplate(assets, "GuideEvening", guide);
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
