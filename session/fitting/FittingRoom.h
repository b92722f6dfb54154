#pragma once

#include "client/avatar/clients/SentenceToAvatar.h"
#include "client/config/avatar/CustomizationAvatarEditorData.h"
#include "client/config/items/ClothingProps.h"
#include "client/entrance/windows/Question.h"
#include "client/player/control/PlayerJoystickController.h"
#include "client/player/teleport/MoveTeleport.h"
#include "session/fitting/Draft.h"
#include "session/fitting/Mirror.h"
#include "session/fitting/Shelf.h"

namespace Hotfix {

/// The window in which users choose how they look. Others see it once it's saved; whoever leaves keeps the
/// old look.
///
/// Its tabs, things, colours and sliders come from the tables. Pages.cpp lists them, Ideas.cpp asks the
/// generators for whole people.
class FittingRoom : public engine::Component {
public:
    static void Open();
    /// Without saving.
    static void Close();
    /// Asks before anything is lost.
    void GoBack();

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

    engine::Task<> Begin();
    /// Begins with a body and a look. Without the tables there is no draft afterwards.
    engine::Task<> Embody(bool woman, Look look);
    engine::Task<> Save();
    void LetWalk(bool walks);
    /// Of the face or the body, whichever is being shaped.
    void Reset();

    // --- After a change of the draft
    void ClothesChanged();
    void ShapeChanged();
    void ColoursChanged();
    engine::Task<> LearnMaterials();
    /// What can be dyed of something worn; nothing before its model is there.
    Materials Dyeable(const Draft::Item& item) const;

    // --- Pages.cpp
    void AddPages();
    void ShowPage(Page page);
    void AddTab(const std::string& name, const std::string& text, const std::string& icon,
                const std::function<void()>& show);
    /// Of the editor. `shapes` is the kind of its ready-made shapes, -1 for none.
    void AddTabs(EditorType type, int32_t shapes);
    void ShowTab(const std::string& name, const std::function<void()>& show);
    void ShowClothes(const Category& category);
    void ShowThings(int32_t part);
    void ShowEditor(const TabData& tab, int32_t shapes);
    void ShowShapes(int32_t type);
    void ShowItems(const std::string& group, const std::string& part);
    void ShowPalette(const std::string& title, const std::vector<std::string>& hexColours,
                     const std::function<Materials()>& materials);
    bool HasItems(const TabData& tab) const;
    std::shared_ptr<EditorData> Editor() const;
    /// Those of them that body and clothes have.
    Materials OnFigure(const Materials& materials) const;

    // --- Ideas.cpp
    void ShowIdeas();
    /// One at a time. An idea gives what to tell the user, or nothing when it failed.
    void Ask(engine::Task<std::string> idea);
    engine::Task<> Think(engine::Task<std::string> idea);
    engine::Task<std::string> MakeOfPhoto(std::string png);
    engine::Task<std::string> MakeOfFile(std::string path);
    /// With the desktop's own dialog.
    void ChooseFile();
    engine::Task<std::string> MakeOfSentence(std::string sentence, bool changes);
    Description DescribeClothes() const;
    /// What is the same in `before` keeps all its colours.
    engine::Task<> TakeClothes(Description clothes, Description before);
    void Answer(const std::string& text);

    engine::Ref<Mirror> mirror;
    engine::Ref<engine::SceneObject> pages, tabs, list, templates, footer;
    /// For clothes, as "#RRGGBB".
    std::vector<std::string> clothColours;
    /// The shipped photos, as names of head icons.
    std::vector<std::string> photos;

    std::shared_ptr<const Wardrobe::Body> m_body;
    std::unique_ptr<Draft> m_draft;
    /// What the user came with.
    Look m_kept;
    /// The world's record of the user when the room was last shown. Each login brings a new one.
    std::shared_ptr<Telvo::Zuzi::QEL::World::Protocol::Defines::PlayerInfo> m_role;
    Telvo::Vask::Internal::UI::Question m_question;
    std::unique_ptr<Shelf> m_shelf;
    /// Of models, by id.
    std::map<std::string, std::set<std::string>> m_materials;
    Page m_page = Page::Clothes;
    std::string m_tab;
    /// Of the ideas, while another page is shown.
    std::string m_sentence;
    bool m_onlyChanges = false;
    engine::TaskHandle m_idea;

    /// What brings the user about, on a screen and in a headset.
    engine::Ref<Telvo::Zuzi::QEL::MetaCore::PlayerJoystickController> m_walk;
    engine::Ref<Telvo::APPFramework::InputSDK::MoveTeleport> m_jumps;
};

}  // namespace Hotfix
