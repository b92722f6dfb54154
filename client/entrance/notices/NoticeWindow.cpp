#include "client/entrance/notices/NoticeWindow.h"

#include "client/core/Lang.h"
#include "client/core/Utils.h"
#include "client/entrance/notices/NoticeMessage.h"
#include "client/framework/LoggerUtils.h"
#include "client/ui/UIManager.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::Notice {

using APPFramework::Utility::LoggerUtils;
using engine::JsonData;
using engine::ui::TextGraphic;
using MetaCore::Utils;

namespace {
/// Indices of the window's parts, which its template lists.
enum WindowPart { DetailPart, TitlePart, TitleListPart, ClosePart, ContentAreaPart, MessagePart };

/// Maximum number of announcements. Nobody reads more, and each title takes time to create.
constexpr size_t MaxNotices = 100;
/// Maximum length of a title in bytes. Longer titles don't fit into the list anyway.
constexpr size_t MaxTitleBytes = 200;

/// Returns the announcement's title, and cuts it off if it's too long.
std::string TitleOf(const JsonData& notice) {
    std::string title = notice.GetValue("title", "");
    if (title.size() <= MaxTitleBytes) return title;

    // Don't cut through a character that has several bytes: all but its first byte begin with the bits 10.
    size_t end = MaxTitleBytes;
    while (end > 0 && (title[end] & 0xC0) == 0x80) --end;
    return title.substr(0, end) + "…";
}
}  // namespace

/// Finds the window's parts. Does nothing if that has already been done.
void NoticeWindow::Init() {
    if (isInit) return;
    const auto part = [this](WindowPart index) -> engine::SceneObject& { return *Utils::Get(index, this); };
    m_content = part(DetailPart).GetComponent<NoticeDetailItem>().Get();
    engine::SceneObject& titleList = part(TitleListPart);
    m_titleGroup = titleList.GetComponent<engine::ui::ToggleGroup>().Get();
    m_titlePool =
        std::make_unique<Titles>(*part(TitlePart).GetComponent<engine::RectangleTransform>(), titleList);
    part(ClosePart).GetComponent<engine::ui::Button>()->onClick += {this, &NoticeWindow::Close};
    m_scrolledArea = part(ContentAreaPart).GetComponent<engine::RectangleTransform>().Get();
    // Until there is a message to show, its label contains the text for an empty list.
    if (const auto message = Utils::Get(MessagePart, this))
        m_emptyText = message->GetComponent<TextGraphic>()->Text();
    isInit = true;
}

/// Requests the announcements each time the window is shown.
void NoticeWindow::OnEnabled() {
    Init();
    m_titlePool->ReleaseAll();

    // Ignore the response if the window has been destroyed or hidden meanwhile.
    ++m_visibilityChanges;
    const auto isStillShown = [self = engine::Ref(this), visibilityChanges = m_visibilityChanges] {
        return self && self->m_visibilityChanges == visibilityChanges;
    };
    const auto onSuccess = [this, isStillShown](const std::string& text) {
        if (isStillShown()) OnSuccess(text);
    };
    const auto onError = [this, isStillShown](const std::string& text) {
        if (isStillShown()) OnError(text);
    };
    NoticeMessage::GetNotice(onSuccess, onError);
}

void NoticeWindow::OnDisabled() {
    if (!isInit) return;
    // Ignore the response to a running request.
    ++m_visibilityChanges;
    ShowMessage("");
    ClearNotices();
}

void NoticeWindow::ClearNotices() {
    m_titlePool->ReleaseAll();
    m_notices.clear();
}

int64_t NoticeWindow::GetCurrentTimestamp() { return engine::Application::Get().clock.UtcMilliseconds(); }

/// Shows the announcements from the server's response `text`, and selects the first one.
void NoticeWindow::OnSuccess(const std::string& text) {
    ClearNotices();
    LoggerUtils::Log("公告信息拉取成功  " + text);
    AddAll(text);

    const auto& titles = m_titlePool->ActiveComponents();
    ShowMessage(titles.empty() ? m_emptyText : "");
    if (titles.empty()) return;

    Toggle& first = *titles.front()->Owner().GetComponentBelow<Toggle>();
    SwitchNotice(/*selected=*/true, /*index=*/0, first);
    // Don't notify, because that would call SwitchNotice() again.
    first.SetIsOnWithoutNotify(true);
}

/// Adds the announcements from the server's response `text` to the list.
void NoticeWindow::AddAll(const std::string& text) {
    JsonData response;
    engine::CatchAndLog("Announcements", [&] { response = JsonData::Parse(text); });
    const JsonData* notices = response.GetValue("data");
    if (!notices) return;

    for (const JsonData& notice : notices->Elements()) {
        if (m_notices.size() >= MaxNotices) return;
        engine::CatchAndLog("Ignoring an invalid announcement", [&] { Add(notice); });
    }
}

void NoticeWindow::OnError(const std::string& text) {
    LoggerUtils::LogError("公告信息拉取失败  " + text);
    ShowMessage(MetaCore::Lang::Instance().FormatString("network_exception"));
}

/// Shows a message in place of announcements, or hides it if `text` is empty.
void NoticeWindow::ShowMessage(const std::string& text) {
    const auto message = Utils::Get(MessagePart, this);
    if (!message) return;
    message->GetComponent<TextGraphic>()->SetText(text);
    message->SetActive(!text.empty());
}

bool NoticeWindow::IsCurrent(const JsonData& notice) {
    const int64_t now = GetCurrentTimestamp();
    return now >= notice.GetValue("begin_time", int64_t{0}) && now <= notice.GetValue("end_time", int64_t{0});
}

/// Adds an announcement to the list, unless its time is over or hasn't come yet.
void NoticeWindow::Add(const JsonData& notice) {
    if (!IsCurrent(notice)) return;
    const JsonData* content = notice.GetValue("content_to_json");
    m_notices.emplace_back(content ? content->Write() : "{}");
    const size_t position = m_notices.size() - 1;

    engine::SceneObject& title = m_titlePool->Spawn(/*needResetScale=*/true).Owner();
    if (const auto label = title.GetComponentBelow<TextGraphic>()) label->SetText(TitleOf(notice));

    // The title may have belonged to another announcement before.
    Toggle& toggle = *title.GetComponentBelow<Toggle>();
    toggle.onValueChanged.Clear();
    toggle.SetGroup(m_titleGroup.Get());
    toggle.SetIsOnWithoutNotify(false);
    const auto onValueChanged = [this, position, &toggle](bool isOn) {
        SwitchNotice(isOn, position, toggle);
    };
    toggle.onValueChanged += {this, onValueChanged};
    HighlightTitle(toggle, /*selected=*/false);
}

/// Makes the title with this toggle look selected or not.
void NoticeWindow::HighlightTitle(const Toggle& toggle, bool selected) {
    const auto label = toggle.Owner().Find("Label");
    if (!label) return;
    const auto text = label->GetComponent<TextGraphic>();
    const float grey = (selected ? 233.0f : 147.0f) / 255;
    text->SetBold(selected);
    text->SetColour({grey, grey, grey, 1});
    text->SetOutline(selected ? 2 : 0, engine::Colour::Clear());
}

/// Called when the title with this toggle has been selected or deselected. If it's selected, shows its
/// announcement, which is `m_notices[index]`.
void NoticeWindow::SwitchNotice(bool selected, size_t index, Toggle& toggle) {
    HighlightTitle(toggle, selected);
    if (!selected || !toggle.Owner().ActiveInHierarchy()) return;

    m_content->Refresh(m_notices.at(index));
    // Scroll back to the top.
    const engine::Vector3 position = m_scrolledArea->LocalPosition();
    m_scrolledArea->SetLocalPosition({position.x, 0, 0});
}

void NoticeWindow::Close() {
    UI::UIManager::Instance()->Close(&Owner());
    if (onCloseEvent) onCloseEvent();
}

void NoticeLeftTitleItem::OnCreated() {
    toggle = Utils::Get(0, this)->GetComponent<engine::ui::Toggle>().Get();
}

void RegisterNoticeTypes() {
    using engine::ComponentType;
    ComponentType::Register<NoticeWindow>();
    ComponentType::Register<NoticeLeftTitleItem>();
    ComponentType::Register<NoticeDetailItem>();
    ComponentType::Register<HyperlinkText>();
}

}  // namespace Telvo::Zuzi::QEL::Notice
