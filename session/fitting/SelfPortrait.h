#pragma once

#include "session/figure/Figure.h"

namespace Hotfix {

/// Creates the user's portrait, which other players see on name tags, on cards and in calls. When the local
/// player's figure puts on a look that has no portrait yet, takes a picture of the figure and uploads it.
///
/// Add this component to the local player's figure. The portrait's address ends with a hash of the look,
/// which tells whether the portrait is up to date.
class SelfPortrait : public engine::Component {
public:
    void OnCreated() override;
    void OnEnabled() override { RenewIfOutdated(); }
    void OnDisabled() override { RemoveStudio(); }

    BOOST_DESCRIBE_CLASS(SelfPortrait, (engine::Component), (), (), ())

private:
    void RenewIfOutdated();
    engine::Task<> Renew(std::string lookHash);
    engine::Task<std::string> TakePicture();
    static engine::Task<std::string> UploadPicture(std::string png);
    void RemoveStudio();

    engine::Ref<Figure> m_figure;
    /// The place with lamps and a camera where the picture is being taken (see Studio.h); null at other
    /// times.
    engine::Ref<engine::SceneObject> m_studio;
    /// Runs Renew().
    engine::TaskHandle m_renewal;
};

}  // namespace Hotfix
