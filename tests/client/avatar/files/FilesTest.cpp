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

struct Loader : BaseAssetsLoadManager {
    using BaseAssetsLoadManager::BaseAssetsLoadManager;
    using BaseAssetsLoadManager::m_bytes;
};

TEST_F(FilesTest, PhonesReadAShippedFileOnce) {
    Write(shipped + "Icon/new/a%20.png", "picture");
    for (int run = 0; run < 2; ++run) {
        Loader loader("Icon");
        loader.SetFileName("new/a%20.png");
        Run(loader.Load());
        EXPECT_EQ(loader.m_bytes, "picture");
        engine::files::Remove(shipped + "Icon");
    }
    EXPECT_EQ(Read(own + "Icon/new/a%20.png"), "picture");

    Write(shipped + "secret", "x");
    for (const char* outside : {"../secret", "/etc/passwd", "a/../../secret"}) {
        Loader loader("Icon");
        loader.SetFileName(outside);
        Run(loader.Load());
        EXPECT_EQ(loader.m_bytes, "") << outside;
    }

    engine::Settings::Get().profile = "desktop";
    Loader loader("Icon");
    loader.SetFileName("new/a%20.png");
    Run(loader.Load());
    EXPECT_EQ(loader.m_bytes, "") << "it's no longer shipped";
}

TEST_F(FilesTest, PicturesBecomeSprites) {
    const auto picture = [](int width) { return engine::Texture(width, 1).EncodePng(); };
    Write(shipped + "Icon/1.png", picture(1));
    Write(shipped + "Icon/2.png", picture(2));
    Write(shipped + "Icon/damaged.png", "no picture");
    LoadSpriteManager& sprites = LoadSpriteManager::GetInstance();
    std::vector<float> widths;
    const auto note = [&](const SpriteAsset& sprite) { widths.push_back(sprite ? sprite->part.width : -1); };
    std::vector<engine::TaskHandle> loads;
    for (const char* name : {"2.png", "absent.png", "1.png", "damaged.png", "2.png"})
        loads.push_back(Start(sprites.Load(name, note)));
    for (const auto& load : loads) {
        while (load.Running()) app.RunFrame(0);
    }
    EXPECT_THAT(widths, ElementsAre(2, -1, 1, -1, 2));
    EXPECT_FALSE(engine::files::Exists(own + "Icon/damaged.png"));

    // The manager keeps all results, even that a file is missing. So it reads no file twice.
    Write(shipped + "Icon/absent.png", picture(3));
    Run(sprites.Load("absent.png"));
    EXPECT_FALSE(sprites.Get("absent.png"));
    sprites.AddOnlineSprite("2.png", engine::Asset<engine::Texture>::Make(4, 4));
    sprites.AddOnlineSprite("4.png", engine::Asset<engine::Texture>::Make(4, 4));
    EXPECT_EQ(sprites.Get("2.png")->part.width, 2);
    EXPECT_EQ(sprites.Get("4.png")->part.width, 4);
}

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

class Volumes : public QuorvelDataManager<Volume, Volumes> {
    friend InnerClassSingleton;
    Volumes() : QuorvelDataManager("Volume.json") {}
};

TEST_F(FilesTest, TablesAreReadAsShippedUnlessTheyMayChange) {
    Write(own + "Table/Public/Other.json", "kept");
    for (const char* text : {"[1]", "[2]"}) {
        Write(shipped + "Table/Public/Names.json", text);
        Run(Names::GetInstance().OrbixWebRequestReadQuorvelData());
        EXPECT_TRUE(Names::GetInstance().IsLoadFinish());
        EXPECT_EQ(Names::GetInstance().Text(), text);
        EXPECT_EQ(Read(own + "Table/Public/Names.json"), text);
    }
    EXPECT_EQ(Read(own + "Table/Public/Other.json"), "kept");

    Volumes& volumes = Volumes::GetInstance();
    Run(volumes.OrbixWebRequestReadQuorvelData());
    EXPECT_FALSE(volumes.IsLoadFinish()) << "there is no such file";
    Write(shipped + "Volume.json", R"({"level":3})");
    Run(volumes.OrbixWebRequestReadQuorvelData());
    EXPECT_EQ(volumes.DataObj().level, 3);
    volumes.SaveJsonData_IO({5});
    Run(volumes.OrbixWebRequestReadQuorvelData());
    EXPECT_EQ(volumes.DataObj().level, 5);
    EXPECT_TRUE(volumes.IsLoadFinish());
}

struct Sheet : CsvTable {
    using CsvTable::CsvTable;
    using CsvTable::m_DataListArr;
    using CsvTable::m_TitleArr;
    using CsvTable::m_TitleName;
};

TEST_F(FilesTest, ATableOfCellsIsReadAndWritten) {
    Write(shipped + "a.csv", "\xEF\xBB\xBFnotes\r\nid,name,id\n1,,x\n2,欧,");
    Sheet sheet("a.csv", 1);
    EXPECT_EQ(sheet.Count(), 4);
    EXPECT_EQ(sheet.m_TitleName.at("id"), 2);
    EXPECT_THAT(sheet.m_DataListArr, ElementsAre(ElementsAre("1", "", "x"), ElementsAre("2", "欧", "")));
    sheet.SaveData();
    EXPECT_EQ(Read(shipped + "a.csv"), "\xEF\xBB\xBFid,name,id,\r\n1,,x,\r\n2,欧,,\r\n");
    sheet.ReadFileData("a.csv", 0);
    EXPECT_EQ(sheet.Count(), 3);
    EXPECT_THAT(sheet.m_TitleArr, ElementsAre("id", "name", "id", ""));
    EXPECT_THROW(sheet.ReadFileData("absent.csv", 0), engine::FileError);
    EXPECT_EQ(Sheet("", 0).Count(), 0);
}

TEST_F(FilesTest, BuiltInThingsAreFoundByName) {
    Write(root + "/content/lamp.json", R"({"name":"Lamp"})");
    Write(root + "/content/resources.json",
          R"({"format":1,"entries":[{"key":"Prefab/Lamp","kind":"template","url":"lamp.json"}]})");
    engine::assets::Start(app);
    GameObjectResourcesManager& objects = GameObjectResourcesManager::GetInstance();
    const engine::Ref<engine::SceneObject> lamp = objects.Get("Lamp");
    ASSERT_TRUE(lamp);
    EXPECT_EQ(lamp, objects.Get("Lamp"));
    lamp->Destroy();
    EXPECT_TRUE(objects.Get("Lamp")) << "a new one";
    EXPECT_FALSE(objects.Get("Absent"));
    EXPECT_THAT(log, ElementsAre("未找到“Absent”对应的物体。"));
    PrefabResourcesManager templates;
    EXPECT_TRUE(templates.Get("Lamp"));
}

}  // namespace LOM::Ivra
