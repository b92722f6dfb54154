#pragma once

#include <functional>
#include <string>

namespace Telvo::Zuzi::QEL::Notice {

/// Requests the announcements for this device and for this version of the client from the back end.
class NoticeMessage {
public:
    using HttpCallBack = std::function<void(const std::string& text)>;

    static constexpr const char *ANDROID_GROUP = "0010", *IOS_GROUP = "0001", *WINDOWS_GROUP = "1000",
                                *VR_GROUP = "0100";

    static std::string NOTICECONFIG();
    /// Calls `onSuccess` with the response, or `onError` with the reason.
    static void GetNotice(HttpCallBack onSuccess, HttpCallBack onError);
    /// Returns the client's version in the form that announcements use, for example "2.5.1".
    static std::string GetAppVersion();
};

}  // namespace Telvo::Zuzi::QEL::Notice
