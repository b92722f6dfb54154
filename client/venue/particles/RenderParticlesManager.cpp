#include "client/venue/particles/RenderParticlesManager.h"

#include <algorithm>

#include "client/core/objects/NetworkObject.h"
#include "client/effects/BrightnessSaturationAndContrast.h"
#include "client/venue/FrameBudget.h"
#include "client/venue/particles/RenderParticles.h"
#include "client/venue/seats/HeadCounts.h"
#include "engine/assets/Resources.h"
#include "engine/base/Log.h"
#include "engine/scene/Background.h"
#include "engine/scene/MessageBus.h"
#include "engine/scene/Scenes.h"

namespace {

engine::Ref<RenderParticlesManager> g_instance;

}  // namespace

engine::Maybe<RenderParticlesManager> RenderParticlesManager::instance() { return g_instance.Get(); }

void RenderParticlesManager::OnStarted() {
    working = true;
    Init();
}

void RenderParticlesManager::OnEnabled() {
    // Start the setup task again if deactivating this object has stopped it. Networked objects are inactive
    // until the server has sent their data.
    if (working && !ifInited) Init();
}

void RenderParticlesManager::Init(const std::string& seatList) {
    g_instance = this;
    m_setup.Stop();
    ifInited = false;
    m_blocks.clear();
    for (RenderParticles* block : engine::Scenes::Get().FindAll<RenderParticles>())
        m_blocks.emplace_back(block);
    // There may be no blocks: this object survives scene loads, so the user may have left the hall.
    if (m_blocks.empty()) return;
    m_setup = StartTask(InitBlocks(seatList));
}

/// Loads the sprite sheet, creates the seats if there are none, and fills all blocks.
engine::Task<> RenderParticlesManager::InitBlocks(std::string seatList) {
    // Load the sprite sheet while the seats are created.
    const auto sheet = engine::Resources::LoadAsync<engine::Texture>("colorSeatSpriteSheet2");
    if (!regionproc.inited) co_await CreateSeats(std::move(seatList));
    co_await sheet;
    m_sheet = sheet->Result();
    if (!m_sheet)
        engine::LogError(
            "Can't load the sprite sheet of the high stands, so their spectators aren't shown: {0}",
            sheet->Error());

    // Count with an index: RemoveBlock() may change the list while this task waits.
    for (size_t i = 0; i < m_blocks.size(); ++i) {
        m_blocks[i]->Init(*this, regionproc);
        if (FrameBudget::IsUsedUp()) co_await engine::NextFrame();
    }
    ifInited = true;
}

/// Creates the seats on a background thread. Then applies the head counts that have arrived in the meantime.
engine::Task<> RenderParticlesManager::CreateSeats(std::string seatList) {
    const auto seats = engine::RunInBackground([text = std::move(seatList)] {
        RegionMapProcessor::RegionMapProcessor regions;
        regions.init(text);
        return regions;
    });
    regionproc = co_await seats;

    const bool hasHeadCounts = !m_peoplePerRegion.empty();
    if (hasHeadCounts) regionproc.receiveHeatmap(m_peoplePerRegion, m_clappingPerRegion);
}

bool RenderParticlesManager::Filled() const {
    return ifInited && std::ranges::all_of(m_blocks, [](const auto& block) { return block->Filled(); });
}

void RenderParticlesManager::RemoveBlock(const RenderParticles& block) {
    std::erase(m_blocks, &block);
    if (!m_blocks.empty()) return;

    // The user has left the hall. This object may live on, so release what the hall needed.
    m_setup.Stop();
    ifInited = false;
    regionproc = {};
    m_sheet = nullptr;
}

void RenderParticlesManager::UpdateHeatMap(const std::vector<int32_t>& heatmap,
                                           const std::vector<int32_t>& actionmap) {
    m_peoplePerRegion = heatmap;
    m_clappingPerRegion = actionmap;
    // If the seats don't exist yet, CreateSeats() applies these numbers later.
    if (regionproc.inited) regionproc.receiveHeatmap(heatmap, actionmap);
}

void RenderParticlesManager::StartWaveFront() {
    for (const auto& block : m_blocks) {
        if (block) block->StartWaveFront();
    }
}

void RenderParticlesManager::StopWaveFront() {
    for (const auto& block : m_blocks) {
        if (block) block->StopWaveFront();
    }
}

void RenderParticlesManager::StopRendering() {
    working = false;
    for (const auto& block : m_blocks) {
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
    const int32_t peoplePerRegion = m_testCalls % 2 == 0 ? 500 : 200;
    const std::vector<int32_t> nobodyClaps(HighStands);
    UpdateHeatMap(std::vector<int32_t>(HighStands, peoplePerRegion), nobodyClaps);
    ++m_testCalls;
}

engine::Task<> RenderParticlesManager::TestProduction() {
    for (;;) {
        TestHeatMap();
        co_await engine::Seconds(5);
    }
}

// --- Messages from the world server

/// Subscribes to the head counts from the world server, and to the messages that start and stop the wave.
/// This object survives scene changes, until the next venue creates another handler.
void RenderParticlesManagerHandler::OnCreated() {
    // Destroy the handler of the previous venue, or it keeps receiving messages.
    static engine::Ref<RenderParticlesManagerHandler> s_last;
    if (s_last && s_last != this) s_last->Owner().Destroy();
    s_last = this;

    Owner().SurviveSceneLoads();

    // The head counts are in a variable of the venue's NetworkObject.
    if (const auto object = GetComponent<Telvo::VR::Vask::NetworkObject>())
        m_variables =
            object->OnReceiveVarPool.Subscribe({this, &RenderParticlesManagerHandler::OnReceiveVarPool});
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(PlayWave, {this, &RenderParticlesManagerHandler::NewConferencePlayWave},
                  engine::Immediately);
    bus.Subscribe(StopWave, {this, &RenderParticlesManagerHandler::NewConferenceStopWave},
                  engine::Immediately);
}

void RenderParticlesManagerHandler::OnDestroyed() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Unsubscribe(PlayWave, {this, &RenderParticlesManagerHandler::NewConferencePlayWave},
                    engine::Immediately);
    bus.Unsubscribe(StopWave, {this, &RenderParticlesManagerHandler::NewConferenceStopWave},
                    engine::Immediately);
    m_variables.End();
}

/// Called when the server has changed variables of the venue's object. Passes new head counts of the high
/// stands on to the manager.
void RenderParticlesManagerHandler::OnReceiveVarPool(
    const Telvo::VR::Vask::NetworkObject::CoreObject::VarPoolRecord& data, uint64_t) {
    const auto manager = GetComponent<RenderParticlesManager>();
    if (!data || !manager || !data->AllVars.contains(HeatVariable)) return;

    constexpr auto UnreadableMessage = "The head counts of the audience can't be read: {0}";
    const auto* text = std::get_if<std::string>(&data->GetVar(HeatVariable));
    if (!text) return engine::LogError(UnreadableMessage, "it isn't a string");
    std::vector<int32_t> heatmap;
    try {
        heatmap = ReadHeadCounts(*text, /*first=*/0, /*parts=*/HighStands);
    } catch (const engine::JsonError& error) {
        return engine::LogError(UnreadableMessage, error.what());
    }

    const std::vector<int32_t> nobodyClaps(heatmap.size());
    manager->UpdateHeatMap(heatmap, nobodyClaps);
    // The text also has the head counts of the ring stands. Listeners read them with HeadCounts().
    m_headCounts = *text;
    onHeadCounts.Raise();
}

void RenderParticlesManagerHandler::NewConferencePlayWave() {
    if (const auto manager = GetComponent<RenderParticlesManager>()) manager->StartWaveFront();
}

void RenderParticlesManagerHandler::NewConferenceStopWave() {
    if (const auto manager = GetComponent<RenderParticlesManager>()) manager->StopWaveFront();
}
