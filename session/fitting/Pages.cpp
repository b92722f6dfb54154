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

/// The types of ready-made shapes in the configuration tables. `NoShapes` stands for none.
constexpr int32_t BodyShapes = 0, FaceShapes = 1, NoShapes = -1;

template <typename T>
std::shared_ptr<T> Table() {
    return MetaCore::GlobalData::Instance().MainConfig->GetConfig<T>();
}

/// Returns the control of the avatar editor with this id, or null if there is none.
std::shared_ptr<ControlItem> FindControl(int32_t id) {
    const auto table = Table<CustomizationAvatarControlData>();
    for (const auto& [group, controls] : table->controlData) {
        if (const auto found = controls.find(id); found != controls.end()) return found->second;
    }
    return nullptr;
}

/// Returns the camera view for a kind of clothes, or null if there is none. `camera` is the view's number in
/// the table of clothes, from 1. The mirror ignores the members `view` and `rotation`.
const CameraData* ViewOf(int32_t camera) {
    static const CameraData Views[] = {
        {.scale = 1, .position = {0, 0.10f, 0.8f}, .bones = "head", .view = 30, .rotation = {}},
        {.scale = 1, .position = {0, 0, 1.5f}, .bones = "chest", .view = 30, .rotation = {}},
        {.scale = 1, .position = {0, -0.2f, 1.6f}, .bones = "hips", .view = 30, .rotation = {}},
        {.scale = 1, .position = {0, 0.2f, 1.1f}, .bones = "left_foot", .view = 30, .rotation = {}}};
    const bool exists = camera >= 1 && camera <= static_cast<int32_t>(std::size(Views));
    return exists ? &Views[camera - 1] : nullptr;
}

/// Returns how a colour looks on these materials. Colours for skin are greys that darken the skin.
engine::Colour PreviewColour(engine::Colour dye, const std::vector<std::string>& materials) {
    constexpr engine::Colour Skin{0.98f, 0.80f, 0.68f, 1};
    const auto isSkin = [](const std::string& material) { return material.ends_with("_Body_Mat"); };
    return std::ranges::any_of(materials, isSkin) ? dye * Skin : dye;
}

}  // namespace

/// Returns the tabs, sliders and palettes of the avatar editor for the draft's gender, or null.
std::shared_ptr<FittingRoom::EditorData> FittingRoom::Editor() const {
    const auto editors = Table<CustomizationAvatarHandlerData>();
    return editors ? editors->GetEditorData(m_body->staticId) : nullptr;
}

// --- Pages and tabs

/// Fills the list of pages. Each entry opens its page.
void FittingRoom::AddPages() {
    static constexpr std::pair<Page, const char*> Pages[] = {
        {Page::Clothes, "Clothes"}, {Page::Face, "Face"}, {Page::Body, "Body"}, {Page::Ideas, "Ideas"}};
    ListFiller::Clear(*pages);
    for (const auto& [page, name] : Pages) {
        m_listFiller->Add("Page", *pages,
                          {.name = name,
                           .text = Localization::Get("fitting_" + engine::ToLower(name)),
                           .icon = nullptr,
                           .isChosen = [this, page = page] { return m_page == page; },
                           .choose = [this, page = page] { ShowPage(page); }});
    }
}

/// Shows a page: fills the list of its tabs, and opens the first one.
void FittingRoom::ShowPage(Page page) {
    m_page = page;
    ListFiller::Clear(*tabs);
    AddTabsOf(page);
    tabs->SetActive(page != Page::Ideas);

    const bool isFace = page == Page::Face;
    SceneObject& reset = *footer->Find("Reset");
    reset.SetActive(isFace || page == Page::Body);
    reset.Find("Text")->GetComponent<engine::ui::TextGraphic>()->SetText(
        Localization::Get(isFace ? "fitting_reset_face" : "fitting_reset_body"));
    // Stop the animation on the page for the face, because a moving face is hard to shape.
    mirror->FreezeFigure(isFace);

    // Open the first tab. The page for ideas has no tabs, only a view that generates looks.
    if (tabs->ChildCount() > 0)
        tabs->Child(0).GetComponent<engine::ui::Button>()->onClick.Raise();
    else
        ShowTab("", [this] { ShowGeneratorPage(); });
}

/// Adds the tabs of a page. Each tab shows its own list when it's chosen.
void FittingRoom::AddTabsOf(Page page) {
    switch (page) {
        case Page::Clothes:
            for (const auto& category : Table<ClothingPropsConfigZData>()->configs)
                AddTab("Kind" + engine::ToText(category->code), category->name, category->iconUrl,
                       [this, category] { ShowClothes(*category); });
            break;
        case Page::Face:
            // The first tab also shows ready-made faces. There's no ready-made makeup.
            AddTabs(EditorType::FacialFeatures, FaceShapes);
            AddTabs(EditorType::Makeup, NoShapes);
            break;
        case Page::Body:
            AddTabs(EditorType::Bodytype, BodyShapes);
            break;
        case Page::Ideas:
            break;
    }
}

/// Adds a tab. When the user chooses it, `show` fills the list.
void FittingRoom::AddTab(const std::string& name, const std::string& text, const std::string& icon,
                         const std::function<void()>& show) {
    m_listFiller->Add("Tab", *tabs,
                      {.name = name,
                       .text = text,
                       .icon = AtlasManager::Instance()->GetIconSprite(icon),
                       .isChosen = [this, name] { return m_tab == name; },
                       .choose = [this, name, show] { ShowTab(name, show); }});
}

/// Adds the avatar editor's tabs of this type, such as makeup. The first tab also shows ready-made shapes of
/// the type `shapeType`, unless that's NoShapes.
void FittingRoom::AddTabs(EditorType type, int32_t shapeType) {
    const auto editor = Editor();
    const auto* found = editor ? editor->secondLevelTabs.Find(type) : nullptr;
    if (!found) return;
    for (const auto& tab : *found) {
        const bool isFirst = tab == found->front();
        const int32_t shownType = isFirst ? shapeType : NoShapes;
        if (!HasControls(*tab)) continue;
        AddTab(tab->group, tab->name, tab->icon, [this, tab, shownType] { ShowEditor(*tab, shownType); });
    }
}

/// Makes `name` the current tab, empties the list, and calls `show` to fill it again.
void FittingRoom::ShowTab(const std::string& name, const std::function<void()>& show) {
    m_tab = name;
    // If the ideas page is shown at the moment, keep the text that the user has entered there.
    if (const auto field = list->Find("Ideas/Sentence/Field")) {
        CommitComposition(*field);
        m_sentence = TextIn(*field);
    }

    // Begin at the top of the list, even if the user has scrolled.
    ListFiller::Clear(*list);
    engine::RectangleTransform& rectangle = *engine::RectangleTransform::Of(*list);
    rectangle.SetAnchoredPosition({rectangle.AnchoredPosition().x, 0});
    show();
    m_listFiller->Refresh();
}

// --- Clothes

/// Shows all clothes of a category, such as shoes, and moves the camera to where they are worn.
void FittingRoom::ShowClothes(const ClothingPropsConfig& category) {
    // Leave out the kind that contains all others.
    constexpr int32_t Everything = 10001;
    std::vector<std::shared_ptr<ClothingPropsDetailConfig>> kinds;
    for (const auto& kind : category.detailList) {
        if (kind->code != Everything) kinds.push_back(kind);
    }

    // The first kind with a camera view decides what the mirror shows.
    const CameraData* view = nullptr;
    for (const auto& kind : kinds) {
        if (!view) view = ViewOf(kind->camera);
        if (kinds.size() > 1) m_listFiller->Add("Heading", *list, kind->name);
        ShowClothesGrid(kind->code);
    }
    mirror->SetView(view);
}

/// Shows all items for a part of the body, and the colours of the worn one.
void FittingRoom::ShowClothesGrid(int32_t part) {
    const auto& clothes = AvatarClothingPropsManager::Instance();
    const auto table = Table<BackpackTypeConfig>();
    SceneObject& grid = m_listFiller->Add("Things", *list);
    for (const auto& [id, item] : clothes.staticIDInfoDict) {
        const auto* description = table->Items.Find(engine::ToText(id));
        if (item.equipType != part || !description) continue;
        // Some items exist only for the other gender.
        const bool hasModel = !m_draft->ModelOf(clothes.CreateAvatarItemByStaticID(id)).empty();
        if (hasModel) AddClothesButton(grid, id, part, (*description)->ItemName, (*description)->ItemIconBig);
    }

    const bool isHair = ModelEquipmentPartEnum{part} == ModelEquipmentPartEnum::头发;
    if (!isHair) {
        const auto materials = [this, part] {
            const LookDraft::Item* worn = m_draft->WornItems().Find(part);
            return worn ? DyeableMaterials(*worn) : Materials();
        };
        ShowPalette(Localization::Get("fitting_colour"), clothColours, materials);
        return;
    }
    // The avatar editor has its own colours for hair.
    const auto editor = Editor();
    const auto* hairTabs = editor ? editor->secondLevelTabs.Find(EditorType::Hair) : nullptr;
    if (!hairTabs) return;
    for (const auto& tab : *hairTabs) ShowControls(tab->group, /*part=*/"");
}

/// Adds the button of an item. `id`: its static id. `part`: the part of the body on which it's worn.
void FittingRoom::AddClothesButton(SceneObject& grid, uint64_t id, int32_t part, const std::string& name,
                                   const std::string& icon) {
    // A tap on a worn item takes it off.
    const auto toggle = [this, id, part] {
        const bool hasChanged = m_draft->IsWearing(id) ? m_draft->TakeOff(part) : m_draft->PutOn(id);
        if (hasChanged) OnClothesChanged();
    };
    m_listFiller->Add("Thing", grid,
                      {.name = "Thing" + engine::ToText(id),
                       .text = name,
                       .icon = AtlasManager::Instance()->GetIconSprite(icon),
                       .isChosen = [this, id] { return m_draft->IsWearing(id); },
                       .choose = toggle});
}

// --- The avatar editor

/// Returns whether a tab of the avatar editor has anything to show for this figure.
bool FittingRoom::HasControls(const TabData& tab) const {
    const auto* items = Editor()->items.Find(tab.group);
    // A tab without controls of its own may have some in its third-level tabs.
    if (!items) return Editor()->thirdLevelTabs.Has(tab.group);
    // A palette is useless if the figure has none of its materials.
    return std::ranges::any_of(*items, [this](const auto& item) {
        return item->type == ItemType::Slider || !FilterMaterials(*item->materials).empty();
    });
}

/// Shows the controls of a tab of the avatar editor, and of all tabs below it.
void FittingRoom::ShowEditor(const TabData& tab, int32_t shapeType) {
    mirror->SetView(tab.camera.get());
    if (shapeType != NoShapes) ShowShapes(shapeType);
    ShowControls(tab.group, /*part=*/"");

    // Show the two levels of tabs below this one in the same list, with a heading for each third-level tab.
    const auto editor = Editor();
    const auto* thirdTabs = editor->thirdLevelTabs.Find(tab.group);
    if (!thirdTabs) return;
    for (const auto& thirdTab : *thirdTabs) {
        m_listFiller->Add("Heading", *list, thirdTab->name);
        ShowControls(thirdTab->group, /*part=*/"");
        const auto* fourthTabs = editor->fourthLevelTabs.Find(thirdTab->group);
        if (!fourthTabs) continue;
        for (const auto& fourthTab : *fourthTabs) ShowControls(fourthTab->group, fourthTab->name);
    }
}

/// Shows the ready-made faces or bodies. `type`: BodyShapes or FaceShapes.
void FittingRoom::ShowShapes(int32_t type) {
    const auto table = Table<TemplateAvatarHandlerData>();
    const auto* ofGender =
        table ? table->AllTemplateData.Find(static_cast<int32_t>(m_draft->gender)) : nullptr;
    const auto* shapes = ofGender ? ofGender->Find(type) : nullptr;
    if (!shapes) return;

    SceneObject& grid = m_listFiller->Add("Shapes", *list);
    // A ready-made shape only changes the sliders' values. The draft doesn't store which one the user has
    // chosen, so none is marked.
    const auto isChosen = [] { return false; };
    for (const auto& shape : *shapes) {
        const auto apply = [this, shape] {
            m_draft->shape.Apply(*shape);
            OnShapeChanged();
            // Show the new values of the sliders.
            m_listFiller->Refresh();
        };
        m_listFiller->Add("Shape", grid,
                          {.name = "Shape" + engine::ToText(shape->id),
                           .text = "",
                           .icon = AtlasManager::Instance()->GetHeadIconSprite(shape->icon),
                           .isChosen = isChosen,
                           .choose = apply});
    }
}

/// Shows the sliders and palettes of a tab of the avatar editor. `group`: the tab's key. `part` is put in
/// front of the sliders' names, unless it's empty.
void FittingRoom::ShowControls(const std::string& group, const std::string& part) {
    const auto* items = Editor()->items.Find(group);
    if (!items) return;
    for (const auto& item : *items) {
        if (item->type == ItemType::Palette) {
            const auto materials = [this, item] { return FilterMaterials(*item->materials); };
            if (item->sections) ShowPalette(item->name, /*hexColours=*/*item->sections, materials);
            continue;
        }

        const auto control = item->type == ItemType::Slider ? FindControl(item->modelDataID) : nullptr;
        if (!control) continue;
        // Put the part in front of the slider's name, unless both are the same.
        const bool needsPart = !part.empty() && part != item->name;
        const auto change = [this, control](float share) {
            m_draft->shape.Set(*control, share);
            OnShapeChanged();
        };
        m_listFiller->Add(*list, {.name = "Slider" + engine::ToText(item->modelDataID),
                                  .text = needsPart ? part + " · " + item->name : item->name,
                                  .least = item->infoMin,
                                  .most = item->infoMax,
                                  .value = [this, control] { return m_draft->shape.ValueOf(*control); },
                                  .change = change});
    }
}

// --- Colours

/// Returns those of `materials` that exist on the body or on the worn clothes. The others can't be coloured.
FittingRoom::Materials FittingRoom::FilterMaterials(const Materials& materials) const {
    Materials found;
    for (const std::string& material : materials) {
        if (IsOnBody(material) || IsOnClothes(material)) found.push_back(material);
    }
    return found;
}

bool FittingRoom::IsOnBody(const std::string& material) const {
    const bool isOnFace = m_body->face && std::ranges::count(m_body->face->materials, material) > 0;
    if (isOnFace) return true;
    return std::ranges::any_of(*m_body->skin, [&](const FigurePiece& piece) {
        return std::ranges::count(piece.subMeshes, material, &FigurePiece::SubMesh::material) > 0;
    });
}

bool FittingRoom::IsOnClothes(const std::string& material) const {
    return std::ranges::any_of(m_draft->WornItems(), [&](const auto& entry) {
        const auto known = m_materials.find(m_draft->ModelOf(entry.second));
        return known != m_materials.end() && known->second.contains(material);
    });
}

/// Shows a row of colours, from which the user can choose one for the materials that `materials` returns. The
/// row is hidden while there are no such materials.
void FittingRoom::ShowPalette(const std::string& title, const std::vector<std::string>& hexColours,
                              const std::function<Materials()>& materials) {
    SceneObject& palette = m_listFiller->Add("Palette", *list, title);
    m_listFiller->ShowWhile(palette, [materials] { return !materials().empty(); });
    SceneObject& row = *palette.Find("Colours");

    // The first button restores the original colour.
    const auto restoreColour = [this, materials] {
        for (const std::string& material : materials()) m_draft->colours.erase(material);
        OnColoursChanged();
    };
    m_listFiller->Add("OwnColour", row,
                      {.name = "Colour0",
                       .text = "",
                       .icon = nullptr,
                       .isChosen = [this, materials] { return !m_draft->ChosenColour(materials()); },
                       .choose = restoreColour});

    int number = 0;
    for (const std::string& text : hexColours) {
        engine::Colour colour;
        const bool isValid = engine::ui::ReadHexColour(text, colour);
        if (!isValid) continue;
        ++number;

        const auto isChosen = [this, materials, colour] {
            const auto chosen = m_draft->ChosenColour(materials());
            return chosen && ToHex(*chosen) == ToHex(colour);
        };
        const auto choose = [this, materials, colour] {
            for (const std::string& material : materials()) m_draft->colours[material] = colour;
            OnColoursChanged();
        };
        SceneObject& button = m_listFiller->Add("Colour", row,
                                                {.name = "Colour" + engine::ToText(number),
                                                 .text = "",
                                                 .icon = nullptr,
                                                 .isChosen = isChosen,
                                                 .choose = choose});
        button.GetComponent<engine::ui::Image>()->SetColour(PreviewColour(colour, materials()));
    }
}

}  // namespace Hotfix
