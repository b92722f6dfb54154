#pragma once

#include "client/core/BaseXRBehaviour.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::Zuzi::QEL::UI {

/// A button with a red dot, which shows that something waits behind it.
///
/// The dot is the first of ExtralDatas. A subclass says which topic tells of news, and whether there are any:
///
///     class MailButton : public RedBtnBase {
///         void SetMsgStr() override { _redMsgStr = "MailChanged"; }
///         void SetNew() override { _redDot->SetActive(mails > 0); }
///     };
class RedBtnBase : public MetaCore::BaseXRBehaviour {
public:
    // A subclass that overrides one of these calls it.
    void OnCreated() override { Refresh(); }
    void OnEnabled() override { Refresh(); }
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(RedBtnBase, (MetaCore::BaseXRBehaviour), (), (), ())

protected:
    virtual void SetMsgStr() = 0;
    /// Runs when the button is created, whenever it is enabled, and for every message on the topic.
    virtual void SetNew() = 0;

    engine::Ref<engine::SceneObject> _redDot;
    std::string _redMsgStr;

private:
    void Refresh();
    void _OnReadMsg(const engine::Message&) { SetNew(); }
    /// False, with a log line that names the caller, while there is no topic.
    bool HasTopic(const char* caller) const;

    bool _initialized = false;
};

}  // namespace Telvo::Zuzi::QEL::UI
