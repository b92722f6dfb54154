#pragma once

#include "client/venue/particles/RenderParticlesManager.h"
#include "client/venue/pool/SeatsPool.h"
#include "client/venue/quads/RenderQuadsManager.h"

namespace Hotfix::Custom {

/// Controls all spectators of a theatre: the figures and pictures around the user's seat, and the people in
/// the ring stands and the high stands. The server decides how many there are. This component is on the
/// object with the SeatsPool.
class Audience : public engine::Component {
public:
    /// Makes all spectators clap for a while, and a wave run around the stands. Does nothing while the
    /// previous applause or its wave still goes on.
    void Applaud();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Audience, (engine::Component), (), (), ())

private:
    engine::Task<> FollowHeadCounts();
    void FillRingStands();
    engine::Task<> ClapForAWhile();
    void LetStandsClapOnce();
    engine::Task<> AnimateAll(int32_t animation);

    engine::Ref<SeatsPool> m_pool;
    engine::Ref<RenderParticlesManager> m_highStands;
    engine::Ref<RenderQuadsManager> m_ringStands;
    engine::TaskHandle m_applause;
};

}  // namespace Hotfix::Custom
