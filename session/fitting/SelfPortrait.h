#pragma once

#include "session/figure/Figure.h"

namespace Hotfix {

/// Lets others see on tags, cards and in calls what the user looks like: once the own figure wears a look of
/// which there is no portrait, it takes one and sends it to the servers.
///
/// On the own figure. A portrait's address ends with the look that it shows, so each is taken once.
class SelfPortrait : public engine::Component {
public:
    void OnCreated() override;
    void OnEnabled() override { Check(); }
    void OnDisabled() override { Clear(); }

    BOOST_DESCRIBE_CLASS(SelfPortrait, (engine::Component), (), (), ())

private:
    void Check();
    engine::Task<> Renew(std::string look);
    /// As a PNG; empty when there is none.
    engine::Task<std::string> Take();
    /// The picture's address at the servers; empty when they don't take it.
    static engine::Task<std::string> Send(std::string png);
    void Clear();

    engine::Ref<Figure> m_figure;
    /// Stands there while the picture is taken.
    engine::Ref<engine::SceneObject> m_studio;
    engine::TaskHandle m_work;
};

}  // namespace Hotfix
