#pragma once

#include <any>
#include <string>

#include "client/ui/BaseUI.h"

namespace Telvo::Zuzi::QEL::UI {

/// The part of the wrist menu that shows panels.
class ISocketUI {
public:
    virtual ~ISocketUI() = default;
    virtual void OpenSocketPanel(engine::SceneObject* panel) = 0;
    virtual void BackSocketPanel() = 0;
    virtual void SetBracelteMainActive(bool active) = 0;
    virtual engine::SceneObject& Owner() const = 0;
};

}  // namespace Telvo::Zuzi::QEL::UI

namespace Telvo::Zuzi::QEL::UI::Protocol {

/// The menu on the user's wrist. The code that creates it registers it with UIManager::SetBraceletUI().
/// UIManager then passes it all panels that have `isSocketPanel` set.
class IBraceletUI {
public:
    virtual ~IBraceletUI() = default;
    virtual ISocketUI* SocketUITrans() const = 0;
    virtual void SetSocketUITrans(ISocketUI* value) = 0;
    virtual void ShowSocketUI(BaseUI& ui) = 0;
    virtual void BackSocketUI() = 0;
    virtual void AddMessage(const std::any& message) = 0;
};

/// A part of the UI that can be opened. Its type key identifies it. The client doesn't use this interface,
/// but other modules may.
class IUIEntry {
public:
    virtual ~IUIEntry() = default;
    virtual std::string UITypeKey() const = 0;
    virtual void SetUITypeKey(const std::string& value) = 0;
    virtual void Open() = 0;
};

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
