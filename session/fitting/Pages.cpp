#include <algorithm>

#include "client/avatar/clothes/AvatarClothingPropsManager.h"
#include "client/config/IConfigManager.h"
#include "client/config/avatar/ControlTables.h"
#include "client/config/items/BackpackTypeConfig.h"
#include "client/core/GlobalData.h"
#include "client/core/Localization.h"
#include "client/core/assets/AtlasManager.h"
#include "engine/ui/text/Markup.h"
#include "engine/ui/widgets/Label.h"
#include "session/TextField.h"
#include "session/fitting/FittingRoom.h"

// The pages of the fitting room, filled from the configuration tables.

namespace Hotfix {

using engine::SceneObject;
using namespace Telvo::Zuzi::QEL;
using namespace Config::Define::Avatar;
using namespace Config::Define::BackPack;
using Avatar::Protocol::AvatarClothingPropsManager;
using MetaCore::AtlasManager;
using MetaCore::Localization;

namespace {

template <typename T>
std::shared_ptr<T> Table() {
    return MetaCore::GlobalData::Instance().MainConfig->GetConfig<T>();
}

std::shared_ptr<ControlItem> FindControl(int32_t id) {
    const auto table = Table<CustomizationAvatarControlData>();
    for (const auto& [group, controls] : table->controlData) {
        if (const auto found = controls.find(id); found != controls.end()) return found->second;
    }
    return nullptr;
}

/// Returns the camera view for a kind of clothes, or null if there is none. `camera` is the view's number in
/// the table of clothes, from 1.
const CameraData* ViewOf(int32_t camera) {
    static const CameraData Views[] = {{1, {0, 0.10f, 0.8f}, "head", 30, {}},
                                       {1, {0, 0, 1.5f}, "chest", 30, {}},
                                       {1, {0, -0.2f, 1.6f}, "hips", 30, {}},
                                       {1, {0, 0.2f, 1.1f}, "left_foot", 30, {}}};
    const auto place = static_cast<size_t>(camera) - 1;
    return place < std::size(Views) ? &Views[place] : nullptr;
}

/// Returns how a colour looks on these materials. Colours for skin are greys that darken the skin.
engine::Colour PreviewColour(engine::Colour dye, const std::vector<std::string>& materials) {
    constexpr engine::Colour Skin{0.98f, 0.80f, 0.68f, 1};
    const auto isSkin = [](const std::string& material) { return material.ends_with("_Body_Mat"); };
    return std::ranges::any_of(materials, isSkin) ? dye * Skin : dye;
}

}  // namespace

std::shared_ptr<FittingRoom::EditorData> FittingRoom::Editor() const {
    const auto editors = Table<CustomizationAvatarHandlerData>();
    return editors ? editors->GetEditorData(m_body->staticId) : nullptr;
}

// --- Pages and tabs

void FittingRoom::AddPages() {
    static constexpr std::pair<Page, const char*> Pages[] = {
        {Page::Clothes, "Clothes"}, {Page::Face, "Face"}, {Page::Body, "Body"}, {Page::Ideas, "Ideas"}};
    ListFiller::Clear(*pages);
    for (const auto& [page, name] : Pages) {
        m_listFiller->Add(
            "Page", *pages,
            {name, Localization::Get("fitting_" + engine::ToLower(name)), nullptr,
             [this, page = page] { return m_page == page; }, [this, page = page] { ShowPage(page); }});
    }
}

void FittingRoom::ShowPage(Page page) {
    m_page = page;
    ListFiller::Clear(*tabs);
    if (page == Page::Clothes) {
        for (const auto& category : Table<ClothingPropsConfigZData>()->configs)
            AddTab("Kind" + engine::ToText(category->code), category->name, category->iconUrl,
                   [this, category] { ShowClothes(*category); });
    } else if (page == Page::Face) {
        AddTabs(EditorType::FacialFeatures, 1);
        AddTabs(EditorType::Makeup, -1);
    } else if (page == Page::Body) {
        AddTabs(EditorType::Bodytype, 0);
    }
    tabs->SetActive(page != Page::Ideas);
    SceneObject& reset = *footer->Find("Reset");
    reset.SetActive(page == Page::Face || page == Page::Body);
    reset.Find("Text")->GetComponent<engine::ui::TextGraphic>()->SetText(
        Localization::Get(page == Page::Face ? "fitting_reset_face" : "fitting_reset_body"));
    // Stop the animation on the page for the face, because a moving face is hard to shape.
    mirror->FreezeFigure(page == Page::Face);
    if (tabs->ChildCount() > 0)
        tabs->Child(0).GetComponent<engine::ui::Button>()->onClick.Raise();
    else
        ShowTab("", [this] { ShowGeneratorPage(); });
}

void FittingRoom::AddTab(const std::string& name, const std::string& text, const std::string& icon,
                         const std::function<void()>& show) {
    m_listFiller->Add("Tab", *tabs,
                      {name, text, AtlasManager::Instance()->GetIconSprite(icon),
                       [this, name] { return m_tab == name; }, [this, name, show] { ShowTab(name, show); }});
}

void FittingRoom::AddTabs(EditorType type, int32_t shapes) {
    const auto editor = Editor();
    const auto* found = editor ? editor->secondLevelTabs.Find(type) : nullptr;
    if (!found) return;
    for (const auto& tab : *found) {
        // Only the first tab shows the ready-made shapes.
        const int32_t own = tab == found->front() ? shapes : -1;
        if (HasControls(*tab))
            AddTab(tab->group, tab->name, tab->icon, [this, tab, own] { ShowEditor(*tab, own); });
    }
}

void FittingRoom::ShowTab(const std::string& name, const std::function<void()>& show) {
    m_tab = name;
    if (const auto field = list->Find("Ideas/Sentence/Field")) {
        CommitComposition(*field);
        m_sentence = TextIn(*field);
    }
    ListFiller::Clear(*list);
    engine::RectangleTransform& sheet = *engine::RectangleTransform::Of(*list);
    sheet.SetAnchoredPosition({sheet.AnchoredPosition().x, 0});
    show();
    m_listFiller->Refresh();
}

// --- Clothes

void FittingRoom::ShowClothes(const ClothingPropsConfig& category) {
    const CameraData* view = nullptr;
    std::vector<std::shared_ptr<ClothingPropsDetailConfig>> kinds;
    for (const auto& kind : category.detailList) {
        constexpr int32_t Everything = 10001;
        if (kind->code != Everything) kinds.push_back(kind);
    }
    for (const auto& kind : kinds) {
        if (!view) view = ViewOf(kind->camera);
        if (kinds.size() > 1) m_listFiller->Add("Heading", *list, kind->name);
        ShowClothesGrid(kind->code);
    }
    mirror->SetView(view);
}

void FittingRoom::ShowClothesGrid(int32_t part) {
    const auto& clothes = AvatarClothingPropsManager::Instance();
    const auto table = Table<BackpackTypeConfig>();
    SceneObject& grid = m_listFiller->Add("Things", *list);
    for (const auto& [id, models] : clothes.staticIDInfoDict) {
        const auto* thing = table->Items.Find(engine::ToText(id));
        if (models.equipType != part || !thing) continue;
        if (m_draft->ModelOf(clothes.CreateAvatarItemByStaticID(id)).empty()) continue;
        const auto choose = [this, id = id, part] {
            if (m_draft->IsWearing(id) ? m_draft->TakeOff(part) : m_draft->PutOn(id)) OnClothesChanged();
        };
        m_listFiller->Add("Thing", grid,
                          {"Thing" + engine::ToText(id), (*thing)->ItemName,
                           AtlasManager::Instance()->GetIconSprite((*thing)->ItemIconBig),
                           [this, id = id] { return m_draft->IsWearing(id); }, choose});
    }
    const auto materials = [this, part]() -> std::vector<std::string> {
        const LookDraft::Item* worn = m_draft->WornItems().Find(part);
        return worn ? DyeableMaterials(*worn) : std::vector<std::string>();
    };
    if (ModelEquipmentPartEnum{part} != ModelEquipmentPartEnum::头发)
        return ShowPalette(Localization::Get("fitting_colour"), clothColours, materials);
    const auto editor = Editor();
    const auto* hair = editor ? editor->secondLevelTabs.Find(EditorType::Hair) : nullptr;
    if (!hair) return;
    for (const auto& tab : *hair) ShowControls(tab->group, "");
}

// --- The avatar editor

bool FittingRoom::HasControls(const TabData& tab) const {
    const auto* items = Editor()->items.Find(tab.group);
    if (!items) return Editor()->thirdLevelTabs.Has(tab.group);
    return std::ranges::any_of(*items, [this](const auto& item) {
        return item->type == ItemType::Slider || !FilterMaterials(*item->materials).empty();
    });
}

void FittingRoom::ShowEditor(const TabData& tab, int32_t shapes) {
    mirror->SetView(tab.camera.get());
    if (shapes >= 0) ShowShapes(shapes);
    ShowControls(tab.group, "");
    const auto editor = Editor();
    const auto* thirds = editor->thirdLevelTabs.Find(tab.group);
    if (!thirds) return;
    for (const auto& third : *thirds) {
        m_listFiller->Add("Heading", *list, third->name);
        ShowControls(third->group, "");
        const auto* fourths = editor->fourthLevelTabs.Find(third->group);
        if (!fourths) continue;
        for (const auto& fourth : *fourths) ShowControls(fourth->group, fourth->name);
    }
}

void FittingRoom::ShowShapes(int32_t type) {
    const auto table = Table<TemplateAvatarHandlerData>();
    const auto* ofGender =
        table ? table->AllTemplateData.Find(static_cast<int32_t>(m_draft->gender)) : nullptr;
    const auto* shapes = ofGender ? ofGender->Find(type) : nullptr;
    if (!shapes) return;
    SceneObject& grid = m_listFiller->Add("Shapes", *list);
    for (const auto& shape : *shapes) {
        m_listFiller->Add("Shape", grid,
                          {"Shape" + engine::ToText(shape->id), "",
                           AtlasManager::Instance()->GetHeadIconSprite(shape->icon), [] { return false; },
                           [this, shape] {
                               m_draft->shape.Apply(*shape);
                               OnShapeChanged();
                               m_listFiller->Refresh();
                           }});
    }
}

void FittingRoom::ShowControls(const std::string& group, const std::string& part) {
    const auto* items = Editor()->items.Find(group);
    if (!items) return;
    for (const auto& item : *items) {
        if (item->type == ItemType::Palette) {
            if (item->sections)
                ShowPalette(item->name, *item->sections,
                            [this, item] { return FilterMaterials(*item->materials); });
            continue;
        }
        const auto control = item->type == ItemType::Slider ? FindControl(item->modelDataID) : nullptr;
        if (!control) continue;
        const std::string text = part.empty() || part == item->name ? item->name : part + " · " + item->name;
        m_listFiller->Add(*list, {"Slider" + engine::ToText(item->modelDataID), text, item->infoMin,
                                  item->infoMax, [this, control] { return m_draft->shape.ValueOf(*control); },
                                  [this, control](float share) {
                                      m_draft->shape.Set(*control, share);
                                      OnShapeChanged();
                                  }});
    }
}

// --- Colours

std::vector<std::string> FittingRoom::FilterMaterials(const std::vector<std::string>& materials) const {
    std::vector<std::string> found;
    for (const std::string& material : materials) {
        const auto has = [&](const FigurePiece::Area& area) { return area.material == material; };
        const bool ofBody = (m_body->face && std::ranges::count(m_body->face->materials, material) > 0) ||
                            std::ranges::any_of(*m_body->skin, [&](const FigurePiece& piece) {
                                return std::ranges::any_of(piece.areas, has);
                            });
        const bool worn = std::ranges::any_of(m_draft->WornItems(), [&](const auto& entry) {
            const auto known = m_materials.find(m_draft->ModelOf(entry.second));
            return known != m_materials.end() && known->second.contains(material);
        });
        if (ofBody || worn) found.push_back(material);
    }
    return found;
}

void FittingRoom::ShowPalette(const std::string& title, const std::vector<std::string>& hexColours,
                              const std::function<std::vector<std::string>()>& materials) {
    SceneObject& palette = m_listFiller->Add("Palette", *list, title);
    m_listFiller->ShowWhile(palette, [materials] { return !materials().empty(); });
    SceneObject& row = *palette.Find("Colours");
    // The first button restores the original colour.
    m_listFiller->Add(
        "OwnColour", row,
        {"Colour0", "", nullptr, [this, materials] { return !m_draft->ChosenColour(materials()); },
         [this, materials] {
             for (const std::string& material : materials()) m_draft->colours.erase(material);
             OnColoursChanged();
         }});
    int number = 0;
    for (const std::string& text : hexColours) {
        engine::Colour colour;
        if (!engine::ui::ReadHexColour(text, colour)) continue;
        SceneObject& made = m_listFiller->Add("Colour", row,
                                              {"Colour" + engine::ToText(++number), "", nullptr,
                                               [this, materials, colour] {
                                                   const auto chosen = m_draft->ChosenColour(materials());
                                                   return chosen && ToHex(*chosen) == ToHex(colour);
                                               },
                                               [this, materials, colour] {
                                                   for (const std::string& material : materials())
                                                       m_draft->colours[material] = colour;
                                                   OnColoursChanged();
                                               }});
        made.GetComponent<engine::ui::Image>()->SetColour(PreviewColour(colour, materials()));
    }
}

}  // namespace Hotfix
