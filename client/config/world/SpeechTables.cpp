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
        const JsonData& place = point.At(2);
        const auto axis = [&place](size_t index) { return ParseNumber<float>(place.At(index).AsText()); };
        spaceNavWalkTos[ParseNumber<uint64_t>(point.At(size_t{0}).AsText())][point.At(1).AsText()] = {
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

void NolloTags::ParseJson(const std::string& jsonStr) {
    items.clear();
    ForEachRow<NolloTags>(JsonData::Parse(jsonStr), [](const JsonData& json) {
        const auto item = std::make_shared<NolloTagItem>();
        ReadField(json, "tag", item->tag);
        ReadField(json, "scene", item->scene);
        if (item->tag.empty() || item->scene.empty()) return;
        ReadField(json, "priority", item->priority);
        const std::string shape = json.GetValue("shape", "");
        if (shape == "circle") item->shape = NolloTagShape::ShapeCircle;
        if (shape == "square") item->shape = NolloTagShape::ShapeSquare;
        const JsonData* center = json.GetValue("center");
        if (center && item->shape != NolloTagShape::ShapeAll) {
            item->center = {center->GetValue("x", 0.0f), center->GetValue("y", 0.0f),
                            center->GetValue("z", 0.0f)};
            ReadField(json, "size", item->size);
        }
        items.push_back(item);
    });
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::SpeechAssistant
