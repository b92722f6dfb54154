#pragma once

#include "client/framework/Singleton.h"

namespace FlutterOrbix {

/// Exchanges messages with the host application, which shows the client inside its own window.
///
/// A message is JSON text: {"mtd":"onUserId","args":{"userId":"123"}}. To send one to the host application,
/// post it on the message bus as PostMsgToFlutter. To send one to the client, the host application calls
/// PostMsgToOrbix() on this object by name. The client then posts a CoreEvent of the type MsgFromFlutter with
/// the message. The log never contains a message's text.
class NativeAPI : public Telvo::VR::Singleton2<NativeAPI> {
public:
    /// Key of the preference that stores the last message from the host application.
    static constexpr const char* LastMessage = "PostMsgToOrbix";

    static void PostMsgToFlutter(const std::string& message);
    void PostMsgToOrbix(const std::string& message);

    void AddListener();
    void RemoveListener();
    void OnPostMsgToFlutter(const std::string& message);

    void OnStarted() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(NativeAPI, (Telvo::VR::Singleton2<NativeAPI>), (PostMsgToOrbix), (), ())
};

/// A message from the host application, for scripts that parse it. `mtd` is the kind of message, such as
/// "onUserId".
struct MsgFromFlutter {
    std::string mtd;
};
BOOST_DESCRIBE_STRUCT(MsgFromFlutter, (), (mtd))

}  // namespace FlutterOrbix
