#include "client/avatar/files/CsvDataManager.h"
#include "client/avatar/files/DataManager.h"
#include "client/avatar/files/LoadManager.h"
#include "client/avatar/files/ResourcesManager.h"
#include "client/framework/App.h"
#include "engine/assets/Content.h"
#include "engine/base/Errors.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/render/Texture.h"
#include "engine/scene/Application.h"
#include "tests/engine/device/OwnFolders.h"

namespace LOM::Ivra {

using engine::files::Read;
using engine::files::Write;
using testing::ElementsAre;

/// Fixture for the phone profile, in which the client saves a copy of each shipped file that it reads. The
/// folder of shipped files is empty at first.
class FilesTest : public engine::test::OwnFolders {
protected:
    FilesTest() {
        engine::Settings::Get().content = root + "/content";
        engine::files::CreateFolder(shipped);
        app.clock.SetManual();
    }

    engine::TaskHandle Start(engine::Task<> task) {
        return Telvo::APPFramework::Utility::App::Instance()->StartTask(std::move(task));
    }
    void Run(engine::Task<> task) {
        const auto handle = Start(std::move(task));
        while (handle.Running()) app.RunFrame(0);
    }

    const std::string shipped = root + "/content/config/";
    const std::string own = engine::folders::Persistent() + "/";
    engine::Application app;
};

/// Loads a file, and makes its content public.
struct Loader : BaseAssetsLoadManager {
    using BaseAssetsLoadManager::BaseAssetsLoadManager;
    using BaseAssetsLoadManager::m_bytes;
};

TEST_F(FilesTest, PhoneReadsItsCopyWhenShippedFileIsGone) {
    Write(shipped + "Icon/new/a%20.png", "picture");
    // The first run reads the shipped file and saves a copy. The second run finds only the copy.
    for (int run = 0; run < 2; ++run) {
        Loader loader("Icon");
        loader.SetFileName("new/a%20.png");
        Run(loader.Load());
        EXPECT_EQ(loader.m_bytes, "picture");
        engine::files::Remove(shipped + "Icon");
    }
    EXPECT_EQ(Read(own + "Icon/new/a%20.png"), "picture");
}

TEST_F(FilesTest, DesktopIgnoresCopyWhenShippedFileIsGone) {
    Write(own + "Icon/new/a%20.png", "picture");
    engine::Settings::Get().profile = "desktop";
    Loader loader("Icon");
    loader.SetFileName("new/a%20.png");
    Run(loader.Load());
    EXPECT_EQ(loader.m_bytes, "");
}

TEST_F(FilesTest, FileOutsideItsFolderIsNotRead) {
    Write(shipped + "secret", "x");
    // The client has saved a copy before, so its own folder "Icon" exists.
    Write(own + "Icon/new/a%20.png", "picture");
    for (const char* outside : {"../secret", "/etc/passwd", "a/../../secret"}) {
        Loader loader("Icon");
        loader.SetFileName(outside);
        Run(loader.Load());
        EXPECT_EQ(loader.m_bytes, "") << outside;
    }
}

/// Returns a picture that the tests recognise by its width.
std::string PictureOfWidth(int width) { return engine::Texture(width, 1).EncodePng(); }

TEST_F(FilesTest, SpritesLoadedAtOnceEachGetTheirOwnPicture) {
    Write(shipped + "Icon/1.png", PictureOfWidth(1));
    Write(shipped + "Icon/2.png", PictureOfWidth(2));
    Write(shipped + "Icon/damaged.png", "no picture");
    LoadSpriteManager& sprites = LoadSpriteManager::GetInstance();
    // The width of each loaded sprite, or -1 if loading has failed.
    std::vector<float> widths;
    const auto addWidth = [&](const SpriteAsset& sprite) {
        widths.push_back(sprite ? sprite->part.width : -1);
    };

    std::vector<engine::TaskHandle> loads;
    for (const char* name : {"2.png", "absent.png", "1.png", "damaged.png", "2.png"})
        loads.push_back(Start(sprites.Load(name, addWidth)));
    for (const auto& load : loads) {
        while (load.Running()) app.RunFrame(0);
    }
    EXPECT_THAT(widths, ElementsAre(2, -1, 1, -1, 2));
    // No copy of the damaged file is saved.
    EXPECT_FALSE(engine::files::Exists(own + "Icon/damaged.png"));
}

TEST_F(FilesTest, MissingSpriteIsNotReadAgain) {
    LoadSpriteManager& sprites = LoadSpriteManager::GetInstance();
    Run(sprites.Load("late.png"));
    Write(shipped + "Icon/late.png", PictureOfWidth(3));
    Run(sprites.Load("late.png"));
    EXPECT_FALSE(sprites.Get("late.png"));
}

TEST_F(FilesTest, DownloadedSpriteDoesNotReplaceLoadedOne) {
    LoadSpriteManager& sprites = LoadSpriteManager::GetInstance();
    Write(shipped + "Icon/2.png", PictureOfWidth(2));
    Run(sprites.Load("2.png"));

    sprites.AddOnlineSprite("2.png", engine::Asset<engine::Texture>::Make(4, 4));
    sprites.AddOnlineSprite("4.png", engine::Asset<engine::Texture>::Make(4, 4));
    EXPECT_EQ(sprites.Get("2.png")->part.width, 2);
    EXPECT_EQ(sprites.Get("4.png")->part.width, 4);
}

/// A table that never changes in the client.
class Names : public DataManager<Names> {
public:
    const std::string& Text() const { return m_content; }

private:
    friend InnerClassSingleton;
    Names() : DataManager("Table/Public/Names.json") {}
};

struct Volume {
    int32_t level = 0;
};
BOOST_DESCRIBE_STRUCT(Volume, (), (level))

/// A table that the client may change.
class Volumes : public QuorvelDataManager<Volume, Volumes> {
    friend InnerClassSingleton;
    Volumes() : QuorvelDataManager("Volume.json") {}
};

TEST_F(FilesTest, UnchangeableTableIsReadFromShippedFileEachTime) {
    Write(own + "Table/Public/Other.json", "kept");
    for (const char* text : {"[1]", "[2]"}) {
        Write(shipped + "Table/Public/Names.json", text);
        Run(Names::GetInstance().OrbixWebRequestReadQuorvelData());
        EXPECT_TRUE(Names::GetInstance().IsLoadFinish());
        EXPECT_EQ(Names::GetInstance().Text(), text);
        EXPECT_EQ(Read(own + "Table/Public/Names.json"), text);
    }
    // Saving the copies leaves other files alone.
    EXPECT_EQ(Read(own + "Table/Public/Other.json"), "kept");
}

TEST_F(FilesTest, ChangedTableIsReadFromItsCopy) {
    Volumes& volumes = Volumes::GetInstance();
    // There is no file yet.
    Run(volumes.OrbixWebRequestReadQuorvelData());
    EXPECT_FALSE(volumes.IsLoadFinish());

    // Read the shipped file.
    Write(shipped + "Volume.json", R"({"level":3})");
    Run(volumes.OrbixWebRequestReadQuorvelData());
    EXPECT_EQ(volumes.DataObj().level, 3);

    // Save a change, then read the table again.
    volumes.SaveJsonData_IO({5});
    Run(volumes.OrbixWebRequestReadQuorvelData());
    EXPECT_EQ(volumes.DataObj().level, 5);
    EXPECT_TRUE(volumes.IsLoadFinish());
}

/// Makes the cells of a CSV table public.
struct Sheet : CsvTable {
    using CsvTable::CsvTable;
    using CsvTable::m_DataListArr;
    using CsvTable::m_TitleArr;
    using CsvTable::m_TitleName;
};

TEST_F(FilesTest, CsvTableIsReadAndSavedWithoutLinesAboveItsTitles) {
    // The titles are in line 1, below a line of notes. Two columns have the same title.
    Write(shipped + "a.csv", "\xEF\xBB\xBFnotes\r\nid,name,id\n1,,x\n2,欧,");
    Sheet sheet("a.csv", 1);
    EXPECT_EQ(sheet.Count(), 4);  // all lines
    EXPECT_EQ(sheet.m_TitleName.at("id"), 2);
    EXPECT_THAT(sheet.m_DataListArr, ElementsAre(ElementsAre("1", "", "x"), ElementsAre("2", "欧", "")));

    // Saving leaves out the notes, and ends each line with a comma.
    sheet.SaveData();
    EXPECT_EQ(Read(shipped + "a.csv"), "\xEF\xBB\xBFid,name,id,\r\n1,,x,\r\n2,欧,,\r\n");

    // The titles are now in line 0. After the last comma, there is an empty title.
    sheet.ReadFileData("a.csv", 0);
    EXPECT_EQ(sheet.Count(), 3);
    EXPECT_THAT(sheet.m_TitleArr, ElementsAre("id", "name", "id", ""));
}

TEST_F(FilesTest, CsvTableWithoutFileThrowsAndWithoutNameIsEmpty) {
    Sheet sheet("", 0);
    EXPECT_EQ(sheet.Count(), 0);
    EXPECT_THROW(sheet.ReadFileData("absent.csv", 0), engine::FileError);
}

TEST_F(FilesTest, BuiltInObjectIsFoundByNameAndCreatedOnce) {
    Write(root + "/content/lamp.json", R"({"name":"Lamp"})");
    Write(root + "/content/resources.json",
          R"({"format":1,"entries":[{"key":"Prefab/Lamp","kind":"template","url":"lamp.json"}]})");
    engine::assets::Start(app);
    GameObjectResourcesManager& objects = GameObjectResourcesManager::GetInstance();
    const engine::Ref<engine::SceneObject> lamp = objects.Get("Lamp");
    ASSERT_TRUE(lamp);
    EXPECT_EQ(lamp, objects.Get("Lamp"));

    // After it was destroyed, a new one is created.
    lamp->Destroy();
    EXPECT_TRUE(objects.Get("Lamp"));

    EXPECT_FALSE(objects.Get("Absent"));
    EXPECT_THAT(log, ElementsAre("未找到“Absent”对应的物体。"));

    // Its template has the same name.
    PrefabResourcesManager templates;
    EXPECT_TRUE(templates.Get("Lamp"));
}

}  // namespace LOM::Ivra
