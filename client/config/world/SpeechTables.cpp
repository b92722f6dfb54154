#include "client/config/world/SpeechTables.h"

#include "client/config/Rows.h"
#include "client/config/StrictReaders.h"

namespace Telvo::Zuzi::QEL::Config::Define::SpeechAssistant {

using engine::JsonData;

/// Reads the points to which the voice assistant can lead the user.
void IntentConf::ParseJson(const std::string& jsonStr) {
    spaceNavWalkTos.clear();
    const JsonData json = JsonData::Parse(jsonStr);
    const JsonData* points = json.GetValue("NavWalkTo");
    if (!points) return;
    for (const JsonData& point : points->Elements()) {
        // Each point is an array: ["space id", "name of the point", ["x", "y", "z"]].
        constexpr size_t SpaceId = 0, Name = 1, Position = 2;
        const JsonData& axes = point.At(Position);
        const auto axis = [&axes](size_t index) { return ParseNumber<float>(axes.At(index).AsText()); };
        const engine::Vector3 position{axis(0), axis(1), axis(2)};
        const auto spaceId = ParseNumber<uint64_t>(point.At(SpaceId).AsText());
        spaceNavWalkTos[spaceId][point.At(Name).AsText()] = {.position = position};
    }
}

bool IntentConf::TryGetNavWalkPosition(uint64_t spaceId, const std::string& name,
                                       engine::Vector3& position) const {
    position = {};
    const auto space = spaceNavWalkTos.find(spaceId);
    if (space == spaceNavWalkTos.end()) return false;
    const auto point = space->second.find(name);
    if (point == space->second.end()) return false;
    position = point->second.position;
    return true;
}

namespace {

/// Reads which part of its scene a tag stands for: a circle, a square, or by default the whole scene, which
/// needs no centre and no size.
void ReadShape(const JsonData& json, NolloTagItem& item) {
    const std::string shape = json.GetValue("shape", "");
    if (shape == "circle") item.shape = NolloTagShape::ShapeCircle;
    if (shape == "square") item.shape = NolloTagShape::ShapeSquare;

    const JsonData* center = json.GetValue("center");
    if (!center || item.shape == NolloTagShape::ShapeAll) return;
    item.center = {center->GetValue("x", 0.0f), center->GetValue("y", 0.0f), center->GetValue("z", 0.0f)};
    ReadField(json, "size", item.size);
}

}  // namespace

/// Reads the tags: names that the voice assistant uses for parts of scenes.
void NolloTags::ParseJson(const std::string& jsonStr) {
    items.clear();
    ForEachRow<NolloTags>(JsonData::Parse(jsonStr), [](const JsonData& json) {
        const auto item = std::make_shared<NolloTagItem>();
        ReadField(json, "tag", item->tag);
        ReadField(json, "scene", item->scene);
        const bool isComplete = !item->tag.empty() && !item->scene.empty();
        if (!isComplete) return;

        ReadField(json, "priority", item->priority);
        ReadShape(json, *item);
        items.push_back(item);
    });
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::SpeechAssistant
