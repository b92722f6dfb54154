#pragma once

#include <string>

#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Vask::Internal::UI {

/// Asks a new user to agree to the terms of use and the privacy policy. The code that opens the window has to
/// handle the answer and close the window.
class PrivacyProtection : public engine::Component {
public:
    engine::Ref<engine::ui::TextGraphic> content;
    engine::Ref<engine::ui::Button> agreeBtn, disagreeBtn;
    /// Does the same as `disagreeBtn`. May be null.
    engine::Ref<engine::ui::Button> closeBtn;
    // `protocolBtn` opens the terms of use. `protectedBtn` and `protectedBtn2` open the privacy policy;
    // `protectedBtn2` may be null. The pages open in the system's browser or, if there is none, in a window
    // of the client.
    engine::Ref<engine::ui::Button> protocolBtn, protectedBtn, protectedBtn2;
    std::string currentOpenUrl, protocolFilename;

    engine::Event<>& onAgreeClick() { return agreeBtn->onClick; }
    engine::Event<>& onDisagreeClick() { return disagreeBtn->onClick; }
    /// Shows the page at `currentOpenUrl` in another window of the client. When the user closes that window,
    /// this one appears again.
    void OpenWebView();
    /// Shows the page at `currentOpenUrl` in a window of the client. Called if the device has no browser.
    /// Returns false if no PrivacyProtection window exists.
    static bool ShowPageInWebView();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(PrivacyProtection, (engine::Component),
                         (content, agreeBtn, disagreeBtn, closeBtn, protocolBtn, protectedBtn, protectedBtn2,
                          currentOpenUrl, protocolFilename),
                         (), ())

private:
    void OpenPage(const std::string& url);
};

}  // namespace Telvo::Vask::Internal::UI
