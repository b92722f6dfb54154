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

}  // namespace

void Audience::OnCreated() {
    m_pool = GetComponent<SeatsPool>();
    // Find inactive objects too: networked objects are hidden until the server reports them.
    m_highStands = engine::Scenes::Get().FindFirst<RenderParticlesManager>(/*withInactive=*/true);
    m_ringStands = engine::Scenes::Get().FindFirst<RenderQuadsManager>(/*withInactive=*/true);
    if (m_highStands && m_ringStands) StartTask(FollowHeadCounts());
}

/// Fills the ring stands as soon as they are ready, and each time new head counts arrive. The high stands are
/// filled without this.
engine::Task<> Audience::FollowHeadCounts() {
    co_await engine::Until([this] { return m_ringStands->ifInited; });
    // The first head counts may have arrived before the ring stands were ready.
    FillRingStands();
    if (const auto receiver = m_highStands->GetComponent<RenderParticlesManagerHandler>())
        receiver->onHeadCounts += {this, &Audience::FillRingStands};
}

/// Gives the ring stands the number of people that the server has sent for them.
void Audience::FillRingStands() {
    // `receiver` gets the head counts of all stands from the server, but passes on only those of the high
    // stands.
    const auto receiver = m_highStands->GetComponent<RenderParticlesManagerHandler>();
    if (!receiver || receiver->HeadCounts().empty()) return;
    RegionMapProcessor::RegionMapProcessor& regions = m_ringStands->regionproc;
    // The regions of the ring stands are numbered after those of the high stands.
    constexpr int32_t FirstRegion = HighStands;
    const std::vector<int32_t> heads = ReadHeadCounts(receiver->HeadCounts(), FirstRegion, regions.length);
    const std::vector<int32_t> nobodyClaps(heads.size());
    regions.receiveHeatmap(heads, nobodyClaps);
}

void Audience::Applaud() {
    if (!m_applause.Running()) m_applause = StartTask(ClapForAWhile());
}

/// Makes all spectators clap, and ends when the wave around the stands has ended, too.
engine::Task<> Audience::ClapForAWhile() {
    LetStandsClapOnce();
    engine::MessageBus::Get().Post(RenderParticlesManagerHandler::PlayWave);

    constexpr double ClappingSeconds = 6;
    co_await AnimateAll(Clapping);
    co_await engine::Seconds(ClappingSeconds);
    co_await AnimateAll(Sitting);

    // The wave goes on for a while after the people around the user have stopped clapping.
    constexpr double MoreWaveSeconds = 6;
    co_await engine::Seconds(MoreWaveSeconds);
    engine::MessageBus::Get().Post(RenderParticlesManagerHandler::StopWave);
}

/// Lets each person in the stands clap once. Skips stands that aren't ready: a song may end before they have
/// loaded.
void Audience::LetStandsClapOnce() {
    // The first argument of both calls is the number of people in each region, and the second tells how many
    // of them clap. Pass the current number (`heatmap1`) as both: with a lower number, people would leave.
    if (m_highStands && m_highStands->regionproc.inited) {
        const std::vector<int32_t> heads = m_highStands->regionproc.heatmap1;
        m_highStands->UpdateHeatMap(heads, heads);
    }
    if (m_ringStands && m_ringStands->regionproc.inited) {
        const std::vector<int32_t> heads = m_ringStands->regionproc.heatmap1;
        m_ringStands->regionproc.receiveHeatmap(heads, heads);
    }
}

/// Changes the animation of all spectators on the seats around the user, one after another in random order.
/// This way, they don't clap in step, and the work is spread over several frames.
engine::Task<> Audience::AnimateAll(int32_t animation) {
    // The indices of all seats whose spectators still have their old animation, in random order.
    std::vector<int32_t> seats(static_cast<size_t>(m_pool->SeatCount()));
    std::iota(seats.begin(), seats.end(), 0);
    engine::Random::Shuffle(seats);

    // Time until all spectators have the new animation.
    constexpr float ChangeSeconds = 1.2f;
    // How many spectators have to get the new animation in this frame.
    float due = 0;
    while (!seats.empty()) {
        due += engine::FrameTime() / ChangeSeconds * static_cast<float>(m_pool->SeatCount());
        while (due > 0 && !seats.empty()) {
            m_pool->SetUserState(SeatId(seats.back()), animation);
            seats.pop_back();
            --due;
        }
        co_await engine::NextFrame();
    }
}

}  // namespace Hotfix::Custom
