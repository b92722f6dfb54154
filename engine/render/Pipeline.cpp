#include "engine/render/Pipeline.h"

#include <map>

#include "engine/base/Log.h"
#include "engine/render/FeatureTypes.h"
#include "engine/render/frame/LivePipeline.h"

namespace engine {

namespace {

/// All registered types of render features, by name.
std::map<std::string, FeatureType>& Types() {
    static std::map<std::string, FeatureType>& types = *new std::map<std::string, FeatureType>;
    return types;
}

/// `requested`: the settings from SetCurrent(), or null. `live`: those whose features are in use. They stay
/// the same during a frame, even if `requested` changes.
struct PipelineChoice {
    Asset<PipelineSettings> requested, live;
    const Asset<PipelineSettings> builtIn = Asset<PipelineSettings>::Make();
};
PipelineChoice& Pipelines() {
    static PipelineChoice& choice = *new PipelineChoice;
    return choice;
}

/// Creates a render feature, such as fog, from its entry in the pipeline settings. Returns null and logs a
/// warning if its type is unknown. `settingsName` is only for the log.
std::unique_ptr<RenderFeature> LoadFeature(const JsonData& entry, const std::string& settingsName) {
    const std::string& typeName = entry.At("type").AsText();
    const FeatureType* type = FeatureType::Find(typeName);
    if (!type) {
        LogWarning("Pipeline settings {0}: there is no render feature {1}", settingsName, typeName);
        return nullptr;
    }

    std::unique_ptr<RenderFeature> feature = type->make();
    feature->name = entry.GetValue("name", "");
    feature->active = entry.GetValue("active", true);
    if (const JsonData* fields = entry.GetValue("fields")) {
        // Pass the address of the whole object, which can differ from that of the RenderFeature in it.
        void* object = dynamic_cast<void*>(feature.get());
        // Each problem begins with the name of the member.
        for (const std::string& problem : FieldReader().ReadFields(object, type->members, *fields))
            LogWarning("Pipeline settings {0}: {1}.{2}", settingsName, typeName, problem);
    }
    return feature;
}

}  // namespace

void FeatureType::Add(const std::string& name, FeatureType type) { Types()[name] = type; }

const FeatureType* FeatureType::Find(const std::string& name) {
    const auto found = Types().find(name);
    return found == Types().end() ? nullptr : &found->second;
}

PipelineSettings::PipelineSettings() = default;
PipelineSettings::~PipelineSettings() = default;

Asset<PipelineSettings> PipelineSettings::Load(std::string_view json) {
    const JsonData data = JsonData::Parse(json);
    Asset<PipelineSettings> settings = Asset<PipelineSettings>::Make();
    settings->name = data.GetValue("name", "");
    settings->renderScale = data.GetValue("renderScale", settings->renderScale);
    settings->samples = data.GetValue("samples", settings->samples);
    settings->shadowDistance = data.GetValue("shadowDistance", settings->shadowDistance);
    settings->shadowSize = data.GetValue("shadowSize", settings->shadowSize);

    if (const JsonData* features = data.GetValue("features")) {
        for (const JsonData& entry : features->Elements()) {
            std::unique_ptr<RenderFeature> feature = LoadFeature(entry, settings->name);
            if (feature) settings->features.push_back(std::move(feature));
        }
    }
    return settings;
}

void PipelineSettings::SetCurrent(Asset<PipelineSettings> settings) {
    Pipelines().requested = std::move(settings);
}

const Asset<PipelineSettings>& PipelineSettings::Current() {
    return Pipelines().requested ? Pipelines().requested : Pipelines().builtIn;
}

bool PipelineSettings::HasCustom() { return static_cast<bool>(Pipelines().requested); }

const PipelineSettings& LivePipeline() { return Pipelines().live ? *Pipelines().live : *Pipelines().builtIn; }

/// Ends the render features of the old settings and creates those of the new ones, if the settings have
/// changed.
void ApplyPipelineSettings() {
    const Asset<PipelineSettings>& next = PipelineSettings::Current();
    if (Pipelines().live == next) return;

    // There are no previous settings at the first call.
    if (Pipelines().live) {
        for (const std::unique_ptr<RenderFeature>& feature : Pipelines().live->features)
            CatchAndLog("Render feature " + feature->name, [&] { feature->Release(); });
    }
    Pipelines().live = next;
    for (const std::unique_ptr<RenderFeature>& feature : next->features)
        CatchAndLog("Render feature " + feature->name, [&] { feature->Create(); });
}

}  // namespace engine
