#pragma once

#include "client/ui/remind/CommonRemindWindow.h"

namespace Telvo::Vask::Internal::UI {

/// Templates can contain this component instead of the real CommonRemindWindow (client/ui/remind/). It adds
/// the real component to the same object, because other code looks for it there, and forwards all calls to
/// it.
class CommonRemindWindow : public engine::Component, public Zuzi::QEL::UI::RemindWindowParts {
    using Real = Zuzi::QEL::UI::CommonRemindWindow;

public:
    engine::Ref<Real> impl;

    void Init(const std::string& titleText, const std::string& contentText,
              Zuzi::QEL::UI::RemindWindowType type, const std::string& cancelTxt = "",
              const std::string& confirmTxt = "",
              Zuzi::QEL::UI::RemindWindowColor remindWindowColor = Zuzi::QEL::UI::RemindWindowColor::red) {
        impl->Init(titleText, contentText, type, cancelTxt, confirmTxt, remindWindowColor);
    }
    void SetTimer(uint64_t myTime) { impl->SetTimer(myTime); }
    engine::Event<>& onCancelClick() { return impl->onCancelClick(); }
    engine::Event<>& onConfirmClick() { return impl->onConfirmClick(); }
    engine::Maybe<engine::ui::RichLabel> ContentTxtPro() const { return impl->ContentTxtPro(); }
    void SetContentTxtPro(engine::ui::RichLabel* label) { impl->SetContentTxtPro(label); }
    bool IsToggleOn() const { return impl->IsToggleOn(); }

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(CommonRemindWindow, (engine::Component, Zuzi::QEL::UI::RemindWindowParts), (), (),
                         ())
};

}  // namespace Telvo::Vask::Internal::UI
