#pragma once

#include "client/framework/Singleton.h"

namespace FlutterOrbix {

/// The way between the client and the application that shows it inside its own window.
///
/// A message is JSON text: {"mtd":"onUserId","args":{"userId":"123"}}. Whoever has one for the host posts it
/// as PostMsgToFlutter. The host calls PostMsgToOrbix of this object by name; everybody in the client hears
/// it as the core event MsgFromFlutter. What messages carry stands in no log.
class NativeAPI : public Telvo::VR::Singleton2<NativeAPI> {
public:
    /// The preference with what the host said last.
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

/// What a message of the host asks for, for scripts that read one.
struct MsgFromFlutter {
    std::string mtd;
};
BOOST_DESCRIBE_STRUCT(MsgFromFlutter, (), (mtd))

}  // namespace FlutterOrbix
