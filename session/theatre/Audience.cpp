#include "session/theatre/Audience.h"

#include <algorithm>
#include <numeric>

#include "client/venue/seats/HeadCounts.h"
#include "engine/base/Random.h"
#include "engine/scene/Application.h"

namespace Hotfix::Custom {

namespace {

/// What people do on the seats around the user.
constexpr int32_t Sitting = 0, Clapping = 4;
using World = RenderParticlesManagerHandler;

}  // namespace

void Audience::OnCreated() {
    m_pool = GetComponent<SeatsPool>();
    // What the world speaks of is hidden until it does.
    m_stands = engine::Scenes::Get().FindFirst<RenderParticlesManager>(true);
    m_rings = engine::Scenes::Get().FindFirst<RenderQuadsManager>(true);
    if (m_stands && m_rings) StartTask(FollowWorld());
}

engine::Task<> Audience::FollowWorld() {
    co_await engine::Until([this] { return m_rings->ifInited; });
    FillRings();
    if (const auto world = m_stands->GetComponent<World>())
        world->onHeadCounts += {this, &Audience::FillRings};
}

void Audience::FillRings() {
    const auto world = m_stands->GetComponent<World>();
    if (!world || world->HeadCounts().empty()) return;
    RegionMapProcessor::RegionMapProcessor& regions = m_rings->regionproc;
    const std::vector<int32_t> heads = ReadHeadCounts(world->HeadCounts(), HighStands, regions.length);
    regions.receiveHeatmap(heads, std::vector<int32_t>(heads.size()));
}

void Audience::Applaud() {
    if (!m_applause.Running()) m_applause = StartTask(ClapForAWhile());
}

engine::Task<> Audience::ClapForAWhile() {
    constexpr double Lasts = 6, WaveGoesOn = 6;
    // The wanted head counts go along, or everybody would leave. A song may end before there are seats.
    if (m_stands && m_stands->regionproc.inited) {
        const std::vector<int32_t> heads = m_stands->regionproc.heatmap1;
        m_stands->UpdateHeatMap(heads, heads);
    }
    if (m_rings && m_rings->regionproc.inited) {
        const std::vector<int32_t> heads = m_rings->regionproc.heatmap1;
        m_rings->regionproc.receiveHeatmap(heads, heads);
    }
    engine::MessageBus::Get().Post(World::PlayWave);
    co_await HaveAll(Clapping);
    co_await engine::Seconds(Lasts);
    co_await HaveAll(Sitting);
    co_await engine::Seconds(WaveGoesOn);
    engine::MessageBus::Get().Post(World::StopWave);
}

/// One after the other: nobody claps in step, and no frame has the work of all.
engine::Task<> Audience::HaveAll(int32_t state) {
    constexpr float Lasts = 1.2f;
    std::vector<int32_t> order(static_cast<size_t>(m_pool->SeatCount()));
    std::iota(order.begin(), order.end(), 0);
    engine::Random::Shuffle(order);
    for (float share = 0; !order.empty(); co_await engine::NextFrame()) {
        share += engine::FrameTime() / Lasts * static_cast<float>(m_pool->SeatCount());
        for (; share > 0 && !order.empty(); --share) {
            m_pool->SetUserState(SeatId(order.back()), state);
            order.pop_back();
        }
    }
}

}  // namespace Hotfix::Custom
