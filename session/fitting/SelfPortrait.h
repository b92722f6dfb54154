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
    /// Takes a picture and uploads it. `lookHash` is the end of the portrait's address.
    engine::Task<> Renew(std::string lookHash);
    /// Takes the picture. Returns it as a PNG, or an empty string if that isn't possible.
    engine::Task<std::string> TakePicture();
    /// Uploads the picture. Returns its address, or an empty string if the server doesn't accept it.
    static engine::Task<std::string> UploadPicture(std::string png);
    /// Removes the studio, with the figure that stands there.
    void RemoveStudio();

    engine::Ref<Figure> m_figure;
    /// The place with lamps and a camera where the picture is being taken (see Studio.h); null at other
    /// times.
    engine::Ref<engine::SceneObject> m_studio;
    /// Runs Renew().
    engine::TaskHandle m_renewal;
};

}  // namespace Hotfix
