#pragma once

#include "client/venue/particles/RenderParticlesManager.h"
#include "client/venue/pool/SeatsPool.h"
#include "client/venue/quads/RenderQuadsManager.h"

namespace Hotfix::Custom {

/// The spectators of a theatre, whoever draws them: figures and pictures around the user's seat, people in
/// the ring stands and on the high ones. As many come as the world says. Stands beside the seats.
class Audience : public engine::Component {
public:
    /// Everybody claps for a while, and a wave runs around the stands.
    void Applaud();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Audience, (engine::Component), (), (), ())

private:
    engine::Task<> FollowWorld();
    void FillRings();
    engine::Task<> ClapForAWhile();
    engine::Task<> HaveAll(int32_t state);

    engine::Ref<SeatsPool> m_pool;
    engine::Ref<RenderParticlesManager> m_stands;
    engine::Ref<RenderQuadsManager> m_rings;
    engine::TaskHandle m_applause;
};

}  // namespace Hotfix::Custom
