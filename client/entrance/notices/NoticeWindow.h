#pragma once

#include "client/entrance/notices/NoticeDetailItem.h"
#include "engine/ui/widgets/Toggle.h"

namespace Telvo::Zuzi::QEL::Notice {

/// The announcements of the day: their titles, and the one that is chosen. Asks for them each time it's
/// shown. Says so when there are none.
class NoticeWindow : public MetaCore::BaseXRBehaviour {
public:
    /// After the close button has closed it.
    std::function<void()> onCloseEvent;

    /// The present moment lies in its time.
    static bool IsCurrent(const engine::JsonData& notice);
    void Close();
    /// Milliseconds since 1970.
    static int64_t GetCurrentTimestamp();

    void OnCreated() override { Init(); }
    void OnEnabled() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(NoticeWindow, (MetaCore::BaseXRBehaviour), (), (), ())

private:
    using Toggle = engine::ui::Toggle;
    using Titles = ComponentPool<engine::RectangleTransform>;

    void Init();
    void Forget();
    void OnSuccess(const std::string& text);
    /// In place of announcements; nothing for the empty text.
    void TellInstead(const std::string& text);
    void OnError(const std::string& text);
    void Add(const engine::JsonData& notice);
    void SwitchNotice(bool selected, size_t i, Toggle& toggle);

    bool isInit = false;
    engine::Ref<NoticeDetailItem> detailItem;
    engine::Ref<engine::ui::ToggleGroup> leftGroup;
    engine::Ref<engine::RectangleTransform> rightContent;
    std::unique_ptr<Titles> leftTitleObjPool;
    std::vector<NoticeDetailData> datas;
    /// What the window says when there are none.
    std::string m_nothing;
    /// Which showing asked last: what an earlier one hears of comes too late.
    int m_showing = 0;
};

/// Stands on the template of a title.
class NoticeLeftTitleItem : public MetaCore::BaseXRBehaviour {
public:
    engine::Ref<engine::ui::Toggle> toggle;

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(NoticeLeftTitleItem, (MetaCore::BaseXRBehaviour), (), (), ())
};

/// The component types of this folder.
void RegisterNoticeTypes();

}  // namespace Telvo::Zuzi::QEL::Notice
