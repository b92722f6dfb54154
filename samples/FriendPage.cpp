#include "samples/FriendPage.h"

#include <array>

using engine::Colour;
using Telvo::Zuzi::QEL::UI::DynamicInfinityItem;

namespace {

constexpr int FriendCount = 10'000;

std::shared_ptr<Friend> MakeUp(int number) {
    static constexpr std::array Families = {"林", "周", "沈", "许", "顾", "叶", "苏",
                                            "程", "陆", "江", "白", "唐", "宋"};
    static constexpr std::array Names = {"小满", "知夏", "一诺", "清和", "云舟", "念安",
                                         "之恒", "若溪", "南星", "子墨", "晚晴"};
    static constexpr std::array Places = {"在湖边看日落", "在广场散步", "在咖啡馆聊天", "在屋顶花园拍照",
                                          "在听露天音乐会"};
    static constexpr std::array Colours = {Colour{0.20f, 0.42f, 0.99f}, Colour{0.11f, 0.54f, 0.34f},
                                           Colour{0.78f, 0.36f, 0.10f}, Colour{0.49f, 0.30f, 0.84f},
                                           Colour{0.05f, 0.49f, 0.60f}, Colour{0.76f, 0.22f, 0.45f}};
    const auto of = [number](const auto& list, int step) {
        return list[static_cast<size_t>(number * step) % list.size()];
    };
    const bool online = number % 3 != 0;
    return std::make_shared<Friend>(
        Friend{number, std::string(of(Families, 7)) + of(Names, 3),
               online ? of(Places, 2) : std::to_string(number * 7 % 58 + 2) + " 分钟前在线", of(Colours, 5),
               online});
}

}  // namespace

void FriendItem::OnRenderer() {
    const Friend& person = **GetData<std::shared_ptr<Friend>>();
    portrait->SetColour(person.colour);
    initial->SetText(engine::ToUtf8(engine::ToCodePoints(person.name).substr(0, 1)));
    name->SetText(person.name);
    place->SetText(person.place);
    number->SetText(engine::Format("{0}", person.number));
    online->SetActive(person.online);
    chosen->SetActive(person.chosen);
}

void FriendPage::OnCreated() {
    for (int i = 1; i <= FriendCount; ++i) m_dataList->entries.push_back(MakeUp(i));
    jump->onClick += {this, &FriendPage::Jump};
    wanted->onSubmit += {this, [this](const std::string&) { Jump(); }};
    InitRendererList(
        {this, [this](DynamicInfinityItem& item) { Choose(*item.GetData<std::shared_ptr<Friend>>()); }}, {},
        {this, &FriendPage::RefreshUI});
}

void FriendPage::Jump() {
    const auto number = engine::ParseInteger<int>(wanted->Text());
    if (!number || *number < 1 || *number > FriendCount) {
        note->SetText(engine::Format("请输入 1 到 {0}", FriendCount));
        return;
    }
    m_Dlist->LocateRenderItemAtIndex(*number - 1, 0.4f);
    Choose(m_dataList->entries[static_cast<size_t>(*number) - 1]);
}

void FriendPage::Choose(const std::shared_ptr<Friend>& chosen) {
    if (m_chosen) m_chosen->chosen = false;
    m_chosen = chosen;
    m_chosen->chosen = true;
    note->SetText(engine::Format("第 {0} 位：{1}", chosen->number, chosen->name));
    for (FriendItem* item : m_Dlist->Owner().GetComponentsBelow<FriendItem>()) item->OnRenderer();
}
