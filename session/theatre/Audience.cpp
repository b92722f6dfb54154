#include "session/theatre/Audience.h"

#include <algorithm>
#include <numeric>

#include "client/venue/seats/HeadCounts.h"
#include "engine/base/Random.h"
#include "engine/scene/Application.h"

namespace Hotfix::Custom {

namespace {

/// Animations for SeatsPool::SetUserState().
constexpr int32_t Sitting = 0, Clapping = 4;
using World = RenderParticlesManagerHandler;

}  // namespace

void Audience::OnCreated() {
    m_pool = GetComponent<SeatsPool>();
    // Find inactive objects too: networked objects are hidden until the server reports them.
    m_stands = engine::Scenes::Get().FindFirst<RenderParticlesManager>(true);
    m_rings = engine::Scenes::Get().FindFirst<RenderQuadsManager>(true);
    if (m_stands && m_rings) StartTask(FollowHeadCounts());
}

engine::Task<> Audience::FollowHeadCounts() {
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
    // Let all people in the stands clap. The first argument is the number of people in each region, and the
    // second tells how many of them clap. Pass the current number as both; with a lower number, people would
    // leave. Skip stands that aren't ready: a song may end before they have loaded.
    if (m_stands && m_stands->regionproc.inited) {
        const std::vector<int32_t> heads = m_stands->regionproc.heatmap1;
        m_stands->UpdateHeatMap(heads, heads);
    }
    if (m_rings && m_rings->regionproc.inited) {
        const std::vector<int32_t> heads = m_rings->regionproc.heatmap1;
        m_rings->regionproc.receiveHeatmap(heads, heads);
    }
    engine::MessageBus::Get().Post(World::PlayWave);
    co_await AnimateAll(Clapping);
    co_await engine::Seconds(Lasts);
    co_await AnimateAll(Sitting);
    co_await engine::Seconds(WaveGoesOn);
    engine::MessageBus::Get().Post(World::StopWave);
}

/// Gives an animation to the spectators in `m_pool`, who sit around the user, one after another in random
/// order. This way, they don't clap in step, and the work is spread over several frames.
engine::Task<> Audience::AnimateAll(int32_t state) {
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
