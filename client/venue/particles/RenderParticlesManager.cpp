#include "client/venue/particles/RenderParticlesManager.h"

#include <array>

#include "client/core/objects/NetworkObject.h"
#include "client/venue/particles/RenderParticles.h"
#include "client/venue/quads/BrightnessSaturationAndContrast.h"
#include "client/venue/seats/HeadCounts.h"
#include "engine/base/Log.h"
#include "engine/scene/MessageBus.h"
#include "engine/scene/Scenes.h"

namespace {

engine::Ref<RenderParticlesManager> g_instance;
constexpr size_t Regions = 48;

}  // namespace

engine::Maybe<RenderParticlesManager> RenderParticlesManager::instance() { return g_instance.Get(); }

void RenderParticlesManager::OnStarted() {
    working = true;
    Init();
}

void RenderParticlesManager::Init(const std::string& seatdatastring) {
    g_instance = this;
    renderParticlesList.clear();
    for (RenderParticles* block : engine::Scenes::Get().FindAll<RenderParticles>())
        renderParticlesList.emplace_back(block);
    regionproc.init(seatdatastring);
    StartTask(InitBlocks());
}

engine::Task<> RenderParticlesManager::InitBlocks() {
    for (size_t i = 0; i < renderParticlesList.size(); ++i) {
        if (renderParticlesList[i]) renderParticlesList[i]->Init(*this, regionproc);
        co_await engine::NextFrame();
    }
    ifInited = true;
}

void RenderParticlesManager::UpdateHeatMap(const std::vector<int32_t>& heatmap,
                                           const std::vector<int32_t>& actionmap) {
    regionproc.receiveHeatmap(heatmap, actionmap);
}

void RenderParticlesManager::StartWaveFront() {
    for (const auto& block : renderParticlesList) {
        if (block) block->StartWaveFront();
    }
}

void RenderParticlesManager::StopWaveFront() {
    for (const auto& block : renderParticlesList) {
        if (block) block->StopWaveFront();
    }
}

void RenderParticlesManager::StopRendering() {
    working = false;
    for (const auto& block : renderParticlesList) {
        if (block) block->StopRendering();
    }
}

void RenderParticlesManager::SetBs() {
    if (bs) bs->Set(brightness, saturation, contrast);
}

engine::Vector3 RenderParticlesManager::CameraPos() const {
    return m_mainCamera ? m_mainCamera->Transform().Position() : engine::Vector3();
}

void RenderParticlesManager::SetCameraPos(engine::Vector3 position) {
    if (m_mainCamera) m_mainCamera->Transform().SetPosition(position);
}

void RenderParticlesManager::TestHeatMap() {
    UpdateHeatMap(std::vector<int32_t>(Regions, test0 % 2 == 0 ? 500 : 200), std::vector<int32_t>(Regions));
    ++test0;
}

engine::Task<> RenderParticlesManager::TestProduction() {
    for (;;) {
        TestHeatMap();
        co_await engine::Seconds(5);
    }
}

// --- What the world says

void RenderParticlesManagerHandler::OnCreated() {
    // The one of the last visit would go on listening.
    static engine::Ref<RenderParticlesManagerHandler> s_last;
    if (s_last && s_last != this) s_last->Owner().Destroy();
    s_last = this;

    Owner().SurviveSceneLoads();
    if (const auto object = GetComponent<Telvo::VR::Vask::NetworkObject>())
        m_variables =
            object->OnReceiveVarPool.Subscribe({this, &RenderParticlesManagerHandler::OnReceiveVarPool});
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(PlayWave, {this, &RenderParticlesManagerHandler::NewConferencePlayWave}, true);
    bus.Subscribe(StopWave, {this, &RenderParticlesManagerHandler::NewConferenceStopWave}, true);
}

void RenderParticlesManagerHandler::OnDestroyed() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Unsubscribe(PlayWave, {this, &RenderParticlesManagerHandler::NewConferencePlayWave}, true);
    bus.Unsubscribe(StopWave, {this, &RenderParticlesManagerHandler::NewConferenceStopWave}, true);
    m_variables.End();
}

void RenderParticlesManagerHandler::OnReceiveVarPool(
    const Telvo::VR::Vask::NetworkObject::CoreObject::VarPoolRecord& data, uint64_t) {
    const auto manager = GetComponent<RenderParticlesManager>();
    if (!data || !manager || !data->AllVars.contains(HeatVariable)) return;
    std::vector<int32_t> heatmap;
    try {
        const auto* text = std::get_if<std::string>(&data->GetVar(HeatVariable));
        if (!text) throw engine::JsonError("it is no text");
        heatmap = ReadHeadCounts(*text, 0, static_cast<int32_t>(Regions));
    } catch (const engine::JsonError& error) {
        return engine::LogError("The head counts of the audience can't be read: {0}", error.what());
    }
    manager->UpdateHeatMap(heatmap, std::vector<int32_t>(Regions));
}

void RenderParticlesManagerHandler::NewConferencePlayWave() {
    if (const auto manager = GetComponent<RenderParticlesManager>()) manager->StartWaveFront();
}

void RenderParticlesManagerHandler::NewConferenceStopWave() {
    if (const auto manager = GetComponent<RenderParticlesManager>()) manager->StopWaveFront();
}
