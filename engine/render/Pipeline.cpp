#include "engine/render/Pipeline.h"

#include <map>

#include "engine/base/Log.h"
#include "engine/render/FeatureTypes.h"
#include "engine/render/frame/LivePipeline.h"

namespace engine {

namespace {

std::map<std::string, FeatureType>& Types() {
    static std::map<std::string, FeatureType>& types = *new std::map<std::string, FeatureType>;
    return types;
}

struct PipelineChoice {
    Asset<PipelineSettings> wanted, live;
    const Asset<PipelineSettings> builtIn = Asset<PipelineSettings>::Make();
};
PipelineChoice& Pipelines() {
    static PipelineChoice& choice = *new PipelineChoice;
    return choice;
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
    const JsonData* features = data.GetValue("features");
    if (!features) return settings;
    for (const JsonData& entry : features->Elements()) {
        const std::string& type = entry.At("type").AsText();
        const FeatureType* known = FeatureType::Find(type);
        if (!known) {
            LogWarning("Pipeline settings {0}: there is no render feature {1}", settings->name, type);
            continue;
        }
        std::unique_ptr<RenderFeature> feature = known->make();
        feature->name = entry.GetValue("name", "");
        feature->active = entry.GetValue("active", true);
        if (const JsonData* fields = entry.GetValue("fields")) {
            void* whole = dynamic_cast<void*>(feature.get());
            for (const std::string& damage : FieldReader().ReadFields(whole, known->members, *fields))
                LogWarning("Pipeline settings {0}: {1}.{2}", settings->name, type, damage);
        }
        settings->features.push_back(std::move(feature));
    }
    return settings;
}

void PipelineSettings::SetCurrent(Asset<PipelineSettings> settings) {
    Pipelines().wanted = std::move(settings);
}

const Asset<PipelineSettings>& PipelineSettings::Current() {
    return Pipelines().wanted ? Pipelines().wanted : Pipelines().builtIn;
}

bool PipelineSettings::HasCustom() { return static_cast<bool>(Pipelines().wanted); }

const PipelineSettings& LivePipeline() { return Pipelines().live ? *Pipelines().live : *Pipelines().builtIn; }

void ApplyPipelineSettings() {
    const Asset<PipelineSettings>& next = PipelineSettings::Current();
    if (Pipelines().live == next) return;
    if (Pipelines().live) {
        for (const std::unique_ptr<RenderFeature>& feature : Pipelines().live->features)
            CatchAndLog("Render feature " + feature->name, [&] { feature->Release(); });
    }
    Pipelines().live = next;
    for (const std::unique_ptr<RenderFeature>& feature : next->features)
        CatchAndLog("Render feature " + feature->name, [&] { feature->Create(); });
}

}  // namespace engine
