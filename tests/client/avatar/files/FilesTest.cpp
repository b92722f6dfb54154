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

/// Loads a file, and makes its content public.
struct Loader : BaseAssetsLoadManager {
    using BaseAssetsLoadManager::BaseAssetsLoadManager;
    using BaseAssetsLoadManager::m_bytes;
};

/// Fixture for a phone, on which the client saves a copy of each shipped file that it reads. The folder of
/// shipped files is empty at first.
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
    /// Returns the content of a shipped file as the client reads it, or an empty text if that fails.
    std::string ReadShippedFile(const std::string& name) {
        Loader loader(/*folder=*/"");
        loader.SetFileName(name);
        Run(loader.Load());
        return loader.m_bytes;
    }

    /// The folders of the shipped files, and of the copies that the client saves.
    const std::string shipped = root + "/content/config/", copies = engine::folders::Persistent() + "/";
    engine::Application app;
};

// --- Single files

TEST_F(FilesTest, PhoneReadsCopyWhenShippedFileIsGone) {
    const std::string name = "folder/a%20b.png";  // the client must not decode the "%20"
    Write(shipped + name, "picture");
    EXPECT_EQ(ReadShippedFile(name), "picture");
    EXPECT_EQ(Read(copies + name), "picture");

    engine::files::Remove(shipped + name);
    EXPECT_EQ(ReadShippedFile(name), "picture");
}

TEST_F(FilesTest, DesktopIgnoresCopyWhenShippedFileIsGone) {
    engine::Settings::Get().profile = "desktop";
    Write(copies + "a.png", "picture");
    EXPECT_EQ(ReadShippedFile("a.png"), "");
}

TEST_F(FilesTest, FileOutsideShippedFolderIsNotRead) {
    Write(shipped + "../secret", "secret");
    Write(shipped + "folder/a.png", "picture");
    for (const char* outside : {"../secret", "folder/../../secret", "/etc/passwd"})
        EXPECT_EQ(ReadShippedFile(outside), "") << outside;
}

// --- Sprites. The client keeps them until it ends, so each test uses other file names

class SpriteTest : public FilesTest {
protected:
    static std::string PictureOfWidth(int width) { return engine::Texture(width, 1).EncodePng(); }
    /// Starts to load all these files at once. Returns their sprites, which are null where loading has
    /// failed.
    std::vector<SpriteAsset> LoadAtOnce(const std::vector<std::string>& names) {
        std::vector<SpriteAsset> loaded;
        std::vector<engine::TaskHandle> loads;
        for (const std::string& name : names)
            loads.push_back(Start(
                sprites.Load(name, [&loaded](const SpriteAsset& sprite) { loaded.push_back(sprite); })));
        for (const auto& load : loads) {
            while (load.Running()) app.RunFrame(0);
        }
        EXPECT_EQ(loaded.size(), names.size());
        loaded.resize(names.size());
        return loaded;
    }

    LoadSpriteManager& sprites = LoadSpriteManager::GetInstance();
};

TEST_F(SpriteTest, SpritesLoadedAtOnceEachGetTheirOwnPicture) {
    Write(shipped + "Icon/narrow.png", PictureOfWidth(10));
    Write(shipped + "Icon/wide.png", PictureOfWidth(20));
    Write(shipped + "Icon/damaged.png", "no picture");
    const auto loaded = LoadAtOnce({"wide.png", "missing.png", "narrow.png", "damaged.png", "wide.png"});
    EXPECT_EQ(loaded[0]->part.width, 20);
    EXPECT_FALSE(loaded[1]);
    EXPECT_EQ(loaded[2]->part.width, 10);
    EXPECT_FALSE(loaded[3]);
    EXPECT_EQ(loaded[4]->part.width, 20);
    EXPECT_FALSE(engine::files::Exists(copies + "Icon/damaged.png"));
}

TEST_F(SpriteTest, MissingSpriteIsNotReadAgain) {
    Run(sprites.Load("late.png"));
    Write(shipped + "Icon/late.png", PictureOfWidth(10));
    Run(sprites.Load("late.png"));
    EXPECT_FALSE(sprites.Get("late.png"));
}

TEST_F(SpriteTest, DownloadedSpriteDoesNotReplaceLoadedOne) {
    Write(shipped + "Icon/loaded.png", PictureOfWidth(10));
    Run(sprites.Load("loaded.png"));

    const auto downloaded = engine::Asset<engine::Texture>::Make(/*width=*/20, /*height=*/20);
    sprites.AddOnlineSprite("loaded.png", downloaded);
    sprites.AddOnlineSprite("new.png", downloaded);
    EXPECT_EQ(sprites.Get("loaded.png")->part.width, 10);
    EXPECT_EQ(sprites.Get("new.png")->part.width, 20);
}

// --- JSON tables

/// A table that the client only reads.
struct FixedTable : DataFile {
    using DataFile::DataFile;
    using DataFile::m_content;
};

TEST_F(FilesTest, FixedTableIsReadFromShippedFileEachTime) {
    Write(copies + "Table/Other.json", "other");
    FixedTable table("Table/Names.json");
    for (const char* text : {"[1]", "[2]"}) {
        Write(shipped + "Table/Names.json", text);
        Run(table.OrbixWebRequestReadQuorvelData());
        EXPECT_TRUE(table.IsLoadFinish());
        EXPECT_EQ(table.m_content, text);
        EXPECT_EQ(Read(copies + "Table/Names.json"), text);
    }
    // Saving the copies leaves other files alone.
    EXPECT_EQ(Read(copies + "Table/Other.json"), "other");
}

struct Volume {
    int32_t level = 0;
};
BOOST_DESCRIBE_STRUCT(Volume, (), (level))

/// A table that the client may change.
struct VolumeTable : QuorvelDataManager<Volume, VolumeTable> {
    VolumeTable() : QuorvelDataManager("Volume.json") {}
};

TEST_F(FilesTest, ChangedTableIsReadFromItsCopy) {
    // Without a file, the table isn't loaded.
    VolumeTable table;
    Run(table.OrbixWebRequestReadQuorvelData());
    EXPECT_FALSE(table.IsLoadFinish());

    Write(shipped + "Volume.json", R"({"level":3})");
    Run(table.OrbixWebRequestReadQuorvelData());
    EXPECT_EQ(table.DataObj().level, 3);

    table.SaveJsonData_IO({.level = 5});
    Run(table.OrbixWebRequestReadQuorvelData());
    EXPECT_EQ(table.DataObj().level, 5);
    EXPECT_TRUE(table.IsLoadFinish());
}

// --- CSV tables

/// Makes the cells of a CSV table public.
struct Sheet : CsvTable {
    using CsvTable::CsvTable;
    using CsvTable::m_DataListArr;
    using CsvTable::m_TitleArr;
    using CsvTable::m_TitleName;
};

/// Some editors write it at the start of a text file.
constexpr const char* ByteOrderMark = "\xEF\xBB\xBF";

TEST_F(FilesTest, CsvTableIsReadWithoutLinesAboveItsTitles) {
    Write(shipped + "a.csv", ByteOrderMark + std::string("notes\r\nid,name,id\n1,,x\n2,欧,"));
    const Sheet sheet("a.csv", /*linesBeforeHeader=*/1);
    EXPECT_THAT(sheet.m_TitleArr, ElementsAre("id", "name", "id"));
    EXPECT_EQ(sheet.m_TitleName.at("id"), 2);  // the last column with this title
    EXPECT_THAT(sheet.m_DataListArr, ElementsAre(ElementsAre("1", "", "x"), ElementsAre("2", "欧", "")));
    EXPECT_EQ(sheet.Count(), 4);  // all lines of the file
}

TEST_F(FilesTest, CsvTableIsSavedWithCommaAfterEachCell) {
    Write(shipped + "a.csv", "notes\nid,name\n1,欧");
    Sheet sheet("a.csv", /*linesBeforeHeader=*/1);
    sheet.SaveData();
    EXPECT_EQ(Read(shipped + "a.csv"), ByteOrderMark + std::string("id,name,\r\n1,欧,\r\n"));

    // So the next read finds an empty cell at the end.
    sheet.ReadFileData("a.csv", /*linesBeforeHeader=*/0);
    EXPECT_THAT(sheet.m_TitleArr, ElementsAre("id", "name", ""));
    EXPECT_EQ(sheet.Count(), 2);
}

TEST_F(FilesTest, CsvTableWithoutFileThrowsAndWithoutNameIsEmpty) {
    EXPECT_THROW(Sheet("absent.csv", /*linesBeforeHeader=*/0), engine::FileError);
    const Sheet sheet(/*filename=*/"", /*linesBeforeHeader=*/0);
    EXPECT_EQ(sheet.Count(), 0);
}

// --- Built-in objects

TEST_F(FilesTest, BuiltInObjectIsCreatedOnceUntilItIsDestroyed) {
    Write(root + "/content/lamp.json", R"({"name":"Lamp"})");
    Write(root + "/content/resources.json",
          R"({"format":1,"entries":[{"key":"Prefab/Lamp","kind":"template","url":"lamp.json"}]})");
    engine::assets::Start(app);
    GameObjectResourcesManager& objects = GameObjectResourcesManager::GetInstance();
    const engine::Ref<engine::SceneObject> lamp = objects.Get("Lamp");
    ASSERT_TRUE(lamp);
    EXPECT_EQ(objects.Get("Lamp"), lamp);
    lamp->Destroy();
    EXPECT_TRUE(objects.Get("Lamp"));

    EXPECT_FALSE(objects.Get("Absent"));
    EXPECT_THAT(log, ElementsAre("未找到“Absent”对应的物体。"));  // "There is no object for “Absent”."

    // The object's template has the same name.
    EXPECT_TRUE(PrefabResourcesManager().Get("Lamp"));
}

}  // namespace LOM::Ivra
