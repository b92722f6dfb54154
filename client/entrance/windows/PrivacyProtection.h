#pragma once

#include <string>

#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Vask::Internal::UI {

/// Asks a new user to agree to the terms and to the privacy policy. Whoever opened it hears the answer and
/// closes it.
class PrivacyProtection : public engine::Component {
public:
    engine::Ref<engine::ui::TextGraphic> content;
    engine::Ref<engine::ui::Button> agreeBtn, disagreeBtn;
    /// The same as to disagree. May be missing.
    engine::Ref<engine::ui::Button> closeBtn;
    // They show the terms, and the privacy policy: in the system's browser, or here where there is none. The
    // second one of those may be missing.
    engine::Ref<engine::ui::Button> protocolBtn, protectedBtn, protectedBtn2;
    std::string currentOpenUrl, protocolFilename;

    engine::Event<>& onAgreeClick() { return agreeBtn->onClick; }
    engine::Event<>& onDisagreeClick() { return disagreeBtn->onClick; }
    /// Shows what stands at `currentOpenUrl` in a window of its own, which leads back to this one.
    void OpenWebView();
    /// What the system's browser couldn't open. False when nobody is asked to agree.
    static bool ReplaceBrowser();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(PrivacyProtection, (engine::Component),
                         (content, agreeBtn, disagreeBtn, closeBtn, protocolBtn, protectedBtn, protectedBtn2,
                          currentOpenUrl, protocolFilename),
                         (), ())
};

}  // namespace Telvo::Vask::Internal::UI
