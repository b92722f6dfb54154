#pragma once

#include "client/entrance/notices/NoticeDetailItem.h"
#include "engine/ui/widgets/Toggle.h"

namespace Telvo::Zuzi::QEL::Notice {

/// Shows the titles of all current announcements, and the content of the selected one. Requests the
/// announcements from the back end each time the window is shown. If there are none, shows a message.
class NoticeWindow : public MetaCore::BaseXRBehaviour {
public:
    /// Called after Close() has closed the window, also when the user has pressed the close button.
    std::function<void()> onCloseEvent;

    /// Returns whether the current time is between the announcement's begin and end.
    static bool IsCurrent(const engine::JsonData& notice);
    void Close();
    /// Returns the current time in milliseconds since 1970.
    static int64_t GetCurrentTimestamp();

    void OnCreated() override { Init(); }
    void OnEnabled() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(NoticeWindow, (MetaCore::BaseXRBehaviour), (), (), ())

private:
    using Toggle = engine::ui::Toggle;
    using Titles = ComponentPool<engine::RectangleTransform>;

    void Init();
    void ClearNotices();
    void OnSuccess(const std::string& text);
    void ShowMessage(const std::string& text);
    void OnError(const std::string& text);
    void AddAll(const std::string& text);
    void Add(const engine::JsonData& notice);
    static void HighlightTitle(const Toggle& toggle, bool selected);
    void SwitchNotice(bool selected, size_t index, Toggle& toggle);

    bool isInit = false;
    /// Shows the content of the selected announcement.
    engine::Ref<NoticeDetailItem> m_content;
    engine::Ref<engine::ui::ToggleGroup> m_titleGroup;
    /// The scrolled area that contains `m_content`.
    engine::Ref<engine::RectangleTransform> m_scrolledArea;
    std::unique_ptr<Titles> m_titlePool;
    /// The announcements in the list, in the order of their titles.
    std::vector<NoticeDetailData> m_notices;
    /// The message that is shown if there are no announcements.
    std::string m_emptyText;
    /// Counts how often the window has been shown or hidden. If this has changed since a request was sent,
    /// the response is ignored.
    int m_visibilityChanges = 0;
};

/// Component on the template for the titles in a NoticeWindow's list.
class NoticeLeftTitleItem : public MetaCore::BaseXRBehaviour {
public:
    engine::Ref<engine::ui::Toggle> toggle;

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(NoticeLeftTitleItem, (MetaCore::BaseXRBehaviour), (), (), ())
};

/// Registers the component types of the window for announcements.
void RegisterNoticeTypes();

}  // namespace Telvo::Zuzi::QEL::Notice
