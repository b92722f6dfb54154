#pragma once

#include <functional>
#include <string>

#include "client/framework/Singleton.h"

namespace Telvo::VR::Vask {

/// How scenes reach the back end: through a function of whoever loads them, since that one knows the login.
class SCHttpManager : public Singleton<SCHttpManager> {
public:
    using OnComplete = std::function<void(bool success, const std::string& text)>;
    using HttpDelegate = std::function<void(const std::string& url, const std::string& method,
                                            const std::string& param, const OnComplete& onComplete)>;

    void SetHttpDelegate(HttpDelegate value) { httpDelegate = std::move(value); }
    /// Without such a function it fails at once.
    void Http(const std::string& url, const std::string& method, const std::string& param,
              const OnComplete& onComplete) const {
        if (httpDelegate)
            httpDelegate(url, method, param, onComplete);
        else
            onComplete(false, "");
    }

private:
    HttpDelegate httpDelegate;
};

}  // namespace Telvo::VR::Vask
