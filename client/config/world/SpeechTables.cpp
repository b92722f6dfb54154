#include "client/config/world/SpeechTables.h"

#include "client/config/Rows.h"
#include "client/config/StrictReaders.h"

namespace Telvo::Zuzi::QEL::Config::Define::SpeechAssistant {

using engine::JsonData;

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
        spaceNavWalkTos[ParseNumber<uint64_t>(point.At(SpaceId).AsText())][point.At(Name).AsText()] = {
            {axis(0), axis(1), axis(2)}};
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

/// Reads the shape of the place that a tag stands for. Only a circle or a square has a centre and a size.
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
