#include "client/core/GlobalData.h"

#include "engine/render/Pipeline.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

const std::shared_ptr<World>& GlobalData::GetCurWorld() {
    if (!currentWorld) currentWorld = std::make_shared<World>();
    currentWorld->id = curWorldId;
    return currentWorld;
}

const std::shared_ptr<Space>& GlobalData::GetCurSpace() {
    if (!currentSpace) currentSpace = std::make_shared<Space>();
    currentSpace->id = curSpaceId;
    return currentSpace;
}

void GlobalData::ResetDefaultPipline() {
    pipeline = "urp";
    engine::PipelineSettings::SetCurrent(urp);
}

int64_t GlobalData::GetCurrentTime() const { return engine::Application::Get().clock.UtcMilliseconds(); }

void GlobalData::SendCoreEvent(std::string_view type, engine::Payload data, bool global) {
    const auto event = std::make_shared<Message::CoreEvent>(std::string(type), std::move(data));
    const auto topic = global ? Message::Type::CoreEvent : Message::Type::InternalCoreEvent;
    engine::MessageBus::Get().Post(topic, event);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
