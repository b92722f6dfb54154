#pragma once

#include "client/ui/list/ScrollViewPanel.h"
#include "engine/ui/widgets/Image.h"
#include "engine/ui/widgets/InputField.h"

/// Somebody who doesn't exist.
struct Friend {
    int number;
    std::string name, place;
    engine::Colour colour;
    bool online = false, chosen = false;
};

/// Shows a Friend in the lists of the scene "Windows".
class FriendItem : public Telvo::Zuzi::QEL::UI::DynamicInfinityItem, public engine::ui::ClickHandler {
public:
    engine::Ref<engine::ui::Image> portrait;
    engine::Ref<engine::ui::Label> initial, name, place, number;
    engine::Ref<engine::SceneObject> online, chosen;

    void OnRenderer() override;
    void OnPointerClick(engine::ui::PointerData&) override { OnSelectHandler(*this); }

    BOOST_DESCRIBE_CLASS(FriendItem, (DynamicInfinityItem),
                         (portrait, initial, name, place, number, online, chosen), (), ())
};

/// 10,000 friends, and a way to any of them by their number.
class FriendPage : public Telvo::Zuzi::QEL::UI::ScrollViewPanel<std::shared_ptr<Friend>> {
public:
    engine::Ref<engine::ui::InputField> wanted;
    engine::Ref<engine::ui::Button> jump;
    engine::Ref<engine::ui::Label> note;

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(FriendPage, (ScrollViewPanel), (wanted, jump, note), (), ())

private:
    void Jump();
    void Choose(const std::shared_ptr<Friend>& chosen);

    std::shared_ptr<Friend> m_chosen;
};
