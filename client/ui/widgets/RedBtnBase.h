#pragma once

#include "client/core/BaseXRBehaviour.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::Zuzi::QEL::UI {

/// A button with a red dot that tells the user that there is something new.
///
/// The dot is the first object in ExtralDatas, the list of objects that the template sets. A subclass sets
/// the topic of the messages that report changes, and shows or hides the dot:
///
///     class MailButton : public RedBtnBase {
///         void SetMsgStr() override { _redMsgStr = "MailChanged"; }
///         void SetNew() override { _redDot->SetActive(mails > 0); }
///     };
class RedBtnBase : public MetaCore::BaseXRBehaviour {
public:
    // A subclass that overrides one of the next three functions has to call the base version.
    void OnCreated() override { Refresh(); }
    void OnEnabled() override { Refresh(); }
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(RedBtnBase, (MetaCore::BaseXRBehaviour), (), (), ())

protected:
    /// Sets `_redMsgStr`, the topic of the messages that report changes.
    virtual void SetMsgStr() = 0;
    /// Shows or hides `_redDot`. Called when the button is created, whenever it's enabled, and for each
    /// message on the topic `_redMsgStr`.
    virtual void SetNew() = 0;

    engine::Ref<engine::SceneObject> _redDot;
    std::string _redMsgStr;

private:
    /// Updates the red dot. The first call also sets up the button.
    void Refresh();
    void SetUp();
    void _OnReadMsg(const engine::Message&) { SetNew(); }
    bool CheckTopic(const char* caller) const;

    bool _initialized = false;
};

}  // namespace Telvo::Zuzi::QEL::UI
