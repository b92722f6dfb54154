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
/// Maximum number of announcements. Nobody reads more, and each title takes time to create.
constexpr size_t MaxNotices = 100;
/// Maximum length of a title in bytes. Longer titles don't fit into the list anyway.
constexpr size_t MaxTitleBytes = 200;

std::string TitleOf(const JsonData& notice) {
    std::string title = notice.GetValue("title", "");
    if (title.size() <= MaxTitleBytes) return title;
    size_t end = MaxTitleBytes;
    // Don't cut through a character that has several bytes.
    while (end > 0 && (title[end] & 0xC0) == 0x80) --end;
    return title.substr(0, end) + "…";
}
}  // namespace

void NoticeWindow::Init() {
    if (isInit) return;
    const auto part = [this](int index) -> engine::SceneObject& { return *Utils::Get(index, this); };
    detailItem = part(0).GetComponent<NoticeDetailItem>().Get();
    engine::SceneObject& parent = part(2);
    leftGroup = parent.GetComponent<engine::ui::ToggleGroup>().Get();
    leftTitleObjPool = std::make_unique<Titles>(*part(1).GetComponent<engine::RectangleTransform>(), parent);
    part(3).GetComponent<engine::ui::Button>()->onClick += {this, &NoticeWindow::Close};
    rightContent = part(4).GetComponent<engine::RectangleTransform>().Get();
    if (const auto sign = Utils::Get(5, this)) m_emptyText = sign->GetComponent<TextGraphic>()->Text();
    isInit = true;
}

void NoticeWindow::OnEnabled() {
    Init();
    leftTitleObjPool->ReleaseAll();
    const auto current = [self = engine::Ref(this), showing = ++m_showCount](auto&& use) {
        return [self, showing, use](const std::string& text) {
            if (self && self->m_showCount == showing) use(*self, text);
        };
    };
    NoticeMessage::GetNotice(
        current([](NoticeWindow& self, const std::string& text) { self.OnSuccess(text); }),
        current([](NoticeWindow& self, const std::string& text) { self.OnError(text); }));
}

void NoticeWindow::OnDisabled() {
    if (!isInit) return;
    ++m_showCount;
    ShowMessage("");
    ClearNotices();
}

void NoticeWindow::ClearNotices() {
    leftTitleObjPool->ReleaseAll();
    datas.clear();
}

int64_t NoticeWindow::GetCurrentTimestamp() { return engine::Application::Get().clock.UtcMilliseconds(); }

void NoticeWindow::OnSuccess(const std::string& text) {
    ClearNotices();
    LoggerUtils::Log("公告信息拉取成功  " + text);
    JsonData answer;
    engine::CatchAndLog("Announcements", [&] { answer = JsonData::Parse(text); });
    const JsonData* notices = answer.GetValue("data");
    if (notices) {
        for (const JsonData& notice : notices->Elements()) {
            if (datas.size() < MaxNotices)
                engine::CatchAndLog("Ignoring an invalid announcement", [&] { Add(notice); });
        }
    }
    const auto& titles = leftTitleObjPool->ActiveComponents();
    ShowMessage(titles.empty() ? m_emptyText : "");
    if (titles.empty()) return;
    Toggle& first = *titles.front()->Owner().GetComponentBelow<Toggle>();
    SwitchNotice(true, 0, first);
    first.SetIsOnWithoutNotify(true);
}

void NoticeWindow::OnError(const std::string& text) {
    LoggerUtils::LogError("公告信息拉取失败  " + text);
    ShowMessage(MetaCore::Lang::Instance().FormatString("network_exception"));
}

void NoticeWindow::ShowMessage(const std::string& text) {
    const auto sign = Utils::Get(5, this);
    if (!sign) return;
    sign->GetComponent<TextGraphic>()->SetText(text);
    sign->SetActive(!text.empty());
}

bool NoticeWindow::IsCurrent(const JsonData& notice) {
    const int64_t now = GetCurrentTimestamp();
    return now >= notice.GetValue("begin_time", int64_t{0}) && now <= notice.GetValue("end_time", int64_t{0});
}

void NoticeWindow::Add(const JsonData& notice) {
    if (!IsCurrent(notice)) return;
    const JsonData* content = notice.GetValue("content_to_json");
    datas.emplace_back(content ? content->Write() : "{}");
    const size_t position = datas.size() - 1;

    engine::SceneObject& title = leftTitleObjPool->Spawn(true).Owner();
    if (const auto label = title.GetComponentBelow<TextGraphic>())
        label->SetText(TitleOf(notice));
    Toggle& toggle = *title.GetComponentBelow<Toggle>();
    toggle.onValueChanged.Clear();
    toggle.SetGroup(leftGroup.Get());
    toggle.SetIsOnWithoutNotify(false);
    toggle.onValueChanged +=
        {this, [this, position, &toggle](bool on) { SwitchNotice(on, position, toggle); }};
    SwitchNotice(false, position, toggle);
}

void NoticeWindow::SwitchNotice(bool selected, size_t i, Toggle& toggle) {
    if (const auto label = toggle.Owner().Find("Label")) {
        const auto text = label->GetComponent<TextGraphic>();
        const float grey = (selected ? 233.0f : 147.0f) / 255;
        text->SetBold(selected);
        text->SetColour({grey, grey, grey, 1});
        text->SetOutline(selected ? 2 : 0, engine::Colour::Clear());
    }
    if (!selected || !toggle.Owner().ActiveInHierarchy()) return;
    detailItem->Refresh(datas.at(i));
    const engine::Vector3 position = rightContent->LocalPosition();
    rightContent->SetLocalPosition({position.x, 0, 0});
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
