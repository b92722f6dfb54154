#pragma once

#include "client/avatar/clients/SentenceToAvatar.h"
#include "client/config/avatar/CustomizationAvatarEditorData.h"
#include "client/config/items/ClothingProps.h"
#include "client/entrance/windows/Question.h"
#include "client/player/control/PlayerJoystickController.h"
#include "client/player/teleport/MoveTeleport.h"
#include "session/fitting/ListFiller.h"
#include "session/fitting/LookDraft.h"
#include "session/fitting/Mirror.h"

namespace Hotfix {

/// The window in which users change the look of their avatar. Other players see the new look when it's saved.
/// If the user leaves without saving, the old look stays.
///
/// The tabs, items, colours and sliders come from the configuration tables; Pages.cpp lists them. Ideas.cpp
/// uses web services that create a look from a photo or a sentence.
class FittingRoom : public engine::Component {
public:
    static void Open();
    /// Closes the window without saving.
    static void Close();
    /// Closes the window. If there are unsaved changes, asks the user first.
    void AskToClose();

    void OnEnabled() override;
    void OnStarted() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(FittingRoom, (engine::Component), (), (),
                         (mirror, pages, tabs, list, templates, footer, clothColours, photos))

private:
    using EditorData = Telvo::Zuzi::QEL::Config::Define::Avatar::CustomizationAvatarEditorData;
    using TabData = Telvo::Zuzi::QEL::Config::Define::Avatar::TabData;
    using EditorType = Telvo::Zuzi::QEL::Config::Define::Avatar::EditorType;
    using Category = Telvo::Zuzi::QEL::Config::Define::BackPack::ClothingPropsConfig;
    using Description = LOM::Moxel::SentenceToAvatar::Parts;
    using Materials = std::vector<std::string>;
    enum class Page { Clothes, Face, Body, Ideas };

    engine::Task<> LoadLook();
    engine::Task<> StartDraft(bool woman, Look look);
    bool HasUnsavedChanges() const { return m_draft && m_draft->ToLook() != m_savedLook; }
    engine::Task<> Save();
    void SetCanMove(bool canMove);
    void Reset();

    // --- To be called after a change of the draft
    void OnClothesChanged();
    void OnShapeChanged();
    void OnColoursChanged();
    engine::Task<> LoadMaterials();
    Materials DyeableMaterials(const LookDraft::Item& item) const;

    // --- Pages.cpp
    void AddPages();
    void ShowPage(Page page);
    void AddTabsOf(Page page);
    void AddTab(const std::string& name, const std::string& text, const std::string& icon,
                const std::function<void()>& show);
    void AddTabs(EditorType type, int32_t shapeType);
    void ShowTab(const std::string& name, const std::function<void()>& show);
    void ShowClothes(const Category& category);
    void ShowClothesGrid(int32_t part);
    void AddClothesButton(engine::SceneObject& grid, uint64_t id, int32_t part, const std::string& name,
                          const std::string& icon);
    void ShowEditor(const TabData& tab, int32_t shapeType);
    void ShowShapes(int32_t type);
    void ShowControls(const std::string& group, const std::string& part);
    void ShowPalette(const std::string& title, const std::vector<std::string>& hexColours,
                     const std::function<Materials()>& materials);
    bool HasControls(const TabData& tab) const;
    std::shared_ptr<EditorData> Editor() const;
    Materials FilterMaterials(const Materials& materials) const;
    bool IsOnBody(const std::string& material) const;
    bool IsOnClothes(const std::string& material) const;

    // --- Ideas.cpp
    void ShowGeneratorPage();
    void AddPhotos(engine::SceneObject& row);
    void StartGenerator(engine::Task<std::string> idea);
    engine::Task<> RunGenerator(engine::Task<std::string> idea);
    engine::Task<std::string> GenerateFromPhoto(std::string png);
    engine::Task<std::string> GenerateFromFile(std::string path);
    void ChooseFile();
    engine::Task<std::string> GenerateFromSentence(std::string sentence, bool onlyChanges);
    engine::Task<> ChangeGender(bool woman);
    Description DescribeClothes() const;
    engine::Task<> PutOnClothes(Description clothes, Description before);
    void ShowMessage(const std::string& text);

    engine::Ref<Mirror> mirror;
    engine::Ref<engine::SceneObject> pages, tabs, list, templates, footer;
    /// The colours that the user can choose for clothes, as "#RRGGBB".
    std::vector<std::string> clothColours;
    /// Example photos from which the user can generate a face, as names of shipped head icons.
    std::vector<std::string> photos;

    std::shared_ptr<const Wardrobe::Body> m_body;
    std::unique_ptr<LookDraft> m_draft;
    /// The look that was saved last. If the draft differs from it, there are unsaved changes.
    Look m_savedLook;
    /// The server's data about the local player when the window was last shown. Each login creates a new
    /// object.
    std::shared_ptr<Telvo::Zuzi::QEL::World::Protocol::Defines::PlayerInfo> m_playerRecord;
    Telvo::Vask::Internal::UI::Question m_question;
    std::unique_ptr<ListFiller> m_listFiller;
    /// Names of each model's materials, by the model's id.
    std::map<std::string, std::set<std::string>> m_materials;
    Page m_page = Page::Clothes;
    /// Name of the current tab; empty on the ideas page.
    std::string m_tab;
    /// `m_sentence`: the text that the user has entered on the ideas page, kept while another page is shown.
    /// `m_onlyChanges`: whether this text describes changes to the current look, not a new look.
    std::string m_sentence;
    bool m_onlyChanges = false;
    /// Runs RunGenerator().
    engine::TaskHandle m_idea;

    /// `m_walkControl`: moves the player on phones and desktops. `m_teleportControl`: moves the player in a
    /// headset. Both are disabled while the window is open.
    engine::Ref<Telvo::Zuzi::QEL::MetaCore::PlayerJoystickController> m_walkControl;
    engine::Ref<Telvo::APPFramework::InputSDK::MoveTeleport> m_teleportControl;
};

}  // namespace Hotfix
