#include <signal.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>

#include "engine/base/Errors.h"
#include "engine/device/Device.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/device/Preferences.h"
#include "engine/device/ProtectedStore.h"
#include "tests/engine/device/OwnFolders.h"

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;

using FilesTest = OwnFolders;

/// Returns the FileError that `action` throws. If it throws none, the result has the code 0.
static FileError FileErrorOf(const std::function<void()>& action) {
    try {
        action();
    } catch (const FileError& error) {
        return error;
    }
    return FileError(0, "no error");
}

TEST_F(FilesTest, WriteReplacesTheWholeFileAndAppendAddsToIt) {
    const std::string path = root + "/new/deep/file";  // its folders don't exist yet
    const std::string bytes("a\0b\n", 4);              // with a zero byte
    files::Write(path, "old and longer");
    files::Write(path, bytes);
    EXPECT_EQ(files::Read(path), bytes);

    files::Append(path, "+");
    files::Append(root + "/new/other", "1");  // creates the file
    EXPECT_EQ(files::Read(path), bytes + "+");
    EXPECT_EQ(files::Read(root + "/new/other"), "1");
}

TEST_F(FilesTest, ListHasTheFilesOfAllSubfolders) {
    files::Write(root + "/new/deep/file", "");
    files::Write(root + "/new/other", "");

    EXPECT_THAT(files::List(root + "/new"), ElementsAre("deep/file", "other"));
    EXPECT_THAT(files::List(root + "/absent"), ElementsAre());
}

TEST_F(FilesTest, RemoveDeletesAWholeFolderAndIgnoresAMissingOne) {
    files::Write(root + "/new/deep/file", "");

    files::Remove(root + "/new");
    files::Remove(root + "/new");  // it's already gone

    EXPECT_FALSE(files::Exists(root + "/new/deep/file"));
}

TEST_F(FilesTest, ErrorsTellTheCause) {
    EXPECT_EQ(FileErrorOf([&] { files::Read(root + "/absent"); }).Code(), FileError::NotFound);

    // A file is where the folder should be.
    files::Write(root + "/file", "");
    EXPECT_EQ(FileErrorOf([&] { files::Write(root + "/file/below", "x"); }).Code(), FileError::Other);

    // Writing to /dev/full always fails, as on a full disk.
    const FileError full = FileErrorOf([] { files::Append("/dev/full", "x"); });
    EXPECT_EQ(full.Code(), FileError::DiskFull);
    EXPECT_STREQ(full.what(), "Disk full. Path /dev/full");
}

/// Before each test, no preferences are saved.
class PreferencesTest : public OwnFolders {
protected:
    static std::string File() { return folders::Private() + "/preferences.json"; }

    Preferences& preferences = Preferences::Get();
};

TEST_F(PreferencesTest, TextsAndNumbersAreKeptByKey) {
    preferences.SetText("name", "小明");
    preferences.SetInt("protocol", -5);
    preferences.SetFloat("range", 2);

    EXPECT_EQ(preferences.GetText("name"), "小明");
    EXPECT_EQ(preferences.GetInt("protocol"), -5);
    EXPECT_EQ(preferences.GetFloat("range"), 2.0f);
}

TEST_F(PreferencesTest, AbsentKeyOrAnotherTypeGivesTheDefault) {
    preferences.SetFloat("range", 2);

    EXPECT_EQ(preferences.GetInt("range", 7), 7);
    EXPECT_EQ(preferences.GetText("absent", "none"), "none");
}

TEST_F(PreferencesTest, RemoveDeletesOnlyItsKey) {
    preferences.SetText("name", "小明");
    preferences.SetFloat("range", 2);

    preferences.Remove("name");

    EXPECT_FALSE(preferences.Has("name"));
    EXPECT_TRUE(preferences.Has("range"));
}

TEST_F(PreferencesTest, EachUserHasTheirOwn) {
    preferences.SetFloat("range", 2);

    Settings::Get().user = "../other";  // a name may look like a path
    EXPECT_FALSE(preferences.Has("range"));
    preferences.SetText("who", "other");

    Settings::Get().user = "";
    EXPECT_FALSE(preferences.Has("who"));
    EXPECT_EQ(preferences.GetFloat("range"), 2.0f);
}

TEST_F(PreferencesTest, SavedValuesSurviveAKilledProcess) {
    // The last value that the child process has saved, in memory that both processes share
    void* shared =
        mmap(nullptr, sizeof(std::atomic<int>), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    auto* lastSaved = new (shared) std::atomic<int>(0);

    for (int round = 0; round < 20; ++round) {
        // The child saves 1, 2, 3 and so on, until it's killed at some moment after the 20th value.
        *lastSaved = 0;
        const pid_t child = fork();
        for (int i = 1; child == 0; ++i) {
            preferences.SetInt("value", i);
            *lastSaved = i;
        }
        while (*lastSaved < 20) usleep(100);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);

        // A change makes these preferences read the file again, which the child has written.
        preferences.SetInt("round", round);
        // The child may have been killed between SetInt() and the next line.
        EXPECT_THAT(preferences.GetInt("value"), testing::AnyOf(lastSaved->load(), lastSaved->load() + 1));
        // No temporary file is left.
        EXPECT_THAT(files::List(folders::Private()), ElementsAre("preferences.json"));
    }
    munmap(shared, sizeof *lastSaved);
}

TEST_F(PreferencesTest, ProcessesThatShareAFileKeepEachOthersValues) {
    constexpr int Clients = 4, ValuesOfEachClient = 25;
    preferences.SetInt("before", 1);

    // Each client is a child process. They all write at the same time.
    std::vector<pid_t> children;
    for (int client = 0; client < Clients; ++client) {
        children.push_back(fork());
        const bool isChild = children.back() == 0;
        if (!isChild) continue;
        for (int i = 0; i < ValuesOfEachClient; ++i) preferences.SetInt(Format("{0} {1}", client, i), i);
        _exit(0);
    }
    for (const pid_t child : children) waitpid(child, nullptr, 0);

    const size_t savedValues = JsonData::Parse(files::Read(File())).Members().size();
    EXPECT_EQ(savedValues, size_t(1 + Clients * ValuesOfEachClient));  // 1 for "before"
}

/// While this object exists, the file can't be written: a folder has the name of the temporary file that
/// would replace it.
class Unwritable {
public:
    explicit Unwritable(const std::string& path) : m_obstacle(path + ".part") {
        files::CreateFolder(m_obstacle);
    }
    ~Unwritable() { files::Remove(m_obstacle); }

private:
    const std::string m_obstacle;
};

TEST_F(PreferencesTest, ChangesThatCantBeSavedApplyAndAreSavedWithTheNextOne) {
    preferences.SetInt("old", 1);
    {
        const Unwritable unwritable(File());
        preferences.SetInt("protocol", 1);
        preferences.Remove("old");

        EXPECT_EQ(preferences.GetInt("protocol"), 1);
        EXPECT_FALSE(preferences.Has("old"));
        EXPECT_EQ(log.size(), 2u);  // an error for each change
    }

    // The file can be written again. This saves the earlier changes too.
    preferences.SetText("name", "小明");
    EXPECT_EQ(files::Read(File()), R"({"name":"小明","protocol":1})");
}

TEST_F(PreferencesTest, DamagedFileIsRenamedAndANewOneBegins) {
    files::Write(File(), "{\"protocol\":1");  // the closing brace is missing

    EXPECT_FALSE(preferences.Has("protocol"));
    preferences.SetInt("protocol", 2);

    EXPECT_EQ(preferences.GetInt("protocol"), 2);
    EXPECT_EQ(files::Read(File() + ".damaged"), "{\"protocol\":1");
    EXPECT_THAT(log, ElementsAre(HasSubstr("preferences")));
}

TEST_F(PreferencesTest, UnreadableFileIsRenamedAndANewOneBegins) {
    if (getuid() == 0) GTEST_SKIP() << "Root can read every file";
    constexpr unsigned NoPermissions = 0;
    files::Write(File(), "{\"protocol\":1}", NoPermissions);

    EXPECT_FALSE(preferences.Has("protocol"));
    preferences.SetInt("protocol", 2);

    EXPECT_EQ(files::Read(File()), "{\"protocol\":2}");
    EXPECT_TRUE(files::Exists(File() + ".damaged"));
}

using DeviceIdTest = OwnFolders;

TEST_F(DeviceIdTest, IdThatCantBeSavedStaysTheSameAndIsSavedLater) {
    const std::string file = folders::Private() + "/device-id";
    std::string id;
    {
        const Unwritable unwritable(file);
        id = Device::Get().UniqueId();
        EXPECT_EQ(Device::Get().UniqueId(), id);
        EXPECT_EQ(log.size(), 1u);  // only the first call logs the error
    }

    EXPECT_EQ(Device::Get().UniqueId(), id);
    EXPECT_EQ(files::Read(file), id);
}

using ProtectedStoreTest = OwnFolders;

TEST_F(ProtectedStoreTest, FileStoreAndMemoryStoreKeepValuesByKey) {
    FileStore file;
    MemoryStore memory;
    for (ProtectedStore* store : std::vector<ProtectedStore*>{&file, &memory}) {
        EXPECT_EQ(store->Read("token"), std::nullopt);

        // An empty value isn't the same as none.
        store->Write("token", "");
        EXPECT_EQ(store->Read("token"), "");

        store->Write("token", "secret");
        store->Write("account_id", "5");
        store->Remove("account_id");
        EXPECT_EQ(store->Read("token"), "secret");
        EXPECT_EQ(store->Read("account_id"), std::nullopt);
    }
}

/// While the desktop's secret service is locked, the client uses a FileStore. Each LockableStore is a later
/// start of the client with the unlocked service.
TEST_F(ProtectedStoreTest, UnlockedServiceTakesOverWhatChangedWhileItWasLocked) {
    const auto service = std::make_shared<MemoryStore>();
    FileStore whileLocked;

    // The user signs in. The file stays, in case the service is locked again.
    whileLocked.Write("token", "first");
    EXPECT_EQ(LockableStore(service).Read("token"), "first");
    EXPECT_EQ(whileLocked.Read("token"), "first");

    // The user signs out.
    whileLocked.Remove("token");
    EXPECT_EQ(LockableStore(service).Read("token"), std::nullopt);

    // The user signs in twice. The second time, the service is unlocked, so the file is out of date.
    whileLocked.Write("token", "second");
    LockableStore(service).Write("token", "third");
    EXPECT_EQ(LockableStore(service).Read("token"), "third");
    EXPECT_EQ(whileLocked.Read("token"), std::nullopt);
}

using FoldersTest = OwnFolders;

TEST_F(FoldersTest, PrivateFilesAreOnlyForTheirOwner) {
    const auto permissionsOf = [](const std::string& path) {
        struct stat status {};
        stat(path.c_str(), &status);
        return status.st_mode & 0777;
    };
    // The folder exists already, and other users may read it.
    files::CreateFolder(root + "/data/private");

    // Each of these writes a file.
    FileStore().Write("token", "secret");
    Preferences::Get().SetText("phone", "13800138000");
    Device::Get().UniqueId();

    const std::string folder = folders::Private();
    EXPECT_EQ(files::List(folder).size(), 3u);
    EXPECT_EQ(permissionsOf(folder), 0700u);
    for (const std::string& file : files::List(folder))
        EXPECT_EQ(permissionsOf(folder + "/" + file), 0600u) << file;
}

TEST_F(FoldersTest, EachUsersFoldersCanBeLockedOnce) {
    EXPECT_TRUE(folders::Lock());
    EXPECT_FALSE(folders::Lock());

    Settings::Get().user = "second";
    EXPECT_TRUE(folders::Lock());
}

TEST_F(FoldersTest, LockThrowsIfTheFoldersCantBeCreated) {
    // A file is where the data folder should be.
    files::Write(root + "/file", "");
    Settings::Get().data = root + "/file";

    EXPECT_THROW(folders::Lock(), FileError);
}

}  // namespace engine::test
