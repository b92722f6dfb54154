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

class FilesTest : public OwnFolders {
protected:
    static uint32_t CodeOf(const std::function<void()>& action) {
        try {
            action();
        } catch (const FileError& error) {
            message = error.what();
            return error.Code();
        }
        return 0;
    }
    inline static std::string message;
};

TEST_F(FilesTest, KeepsWholeFiles) {
    const std::string bytes("a\0b\n", 4), path = root + "/new/deep/file";
    files::Write(path, "old and longer");
    files::Write(path, bytes);
    EXPECT_EQ(files::Read(path), bytes);
    files::Append(path, "+");
    files::Append(root + "/new/other", "1");
    EXPECT_EQ(files::Read(path), bytes + "+");
    EXPECT_THAT(files::List(root + "/new"), ElementsAre("deep/file", "other"));
    EXPECT_THAT(files::List(root + "/absent"), ElementsAre());

    files::Remove(root + "/new");
    files::Remove(root + "/new");
    EXPECT_FALSE(files::Exists(path));
}

TEST_F(FilesTest, SaysWhatWentWrong) {
    files::Write(root + "/file", "");
    EXPECT_EQ(CodeOf([&] { files::Read(root + "/absent"); }), FileError::NotFound);
    EXPECT_EQ(CodeOf([&] { files::Write(root + "/file/below", "x"); }), FileError::Other);
    EXPECT_EQ(CodeOf([] { files::Append("/dev/full", "x"); }), FileError::DiskFull);
    EXPECT_EQ(message, "Disk full. Path /dev/full");
}

class PreferencesTest : public OwnFolders {
protected:
    Preferences& preferences = Preferences::Get();
};

TEST_F(PreferencesTest, KeepsThreeKindsByKey) {
    preferences.SetText("name", "小明");
    preferences.SetInt("protocol", -5);
    preferences.SetFloat("range", 2);
    EXPECT_EQ(preferences.GetText("name"), "小明");
    EXPECT_EQ(preferences.GetInt("protocol"), -5);
    EXPECT_EQ(preferences.GetFloat("range"), 2.0f);
    // If the value has another type, the default is returned, as for a missing key.
    EXPECT_EQ(preferences.GetInt("range", 7), 7);
    EXPECT_EQ(preferences.GetText("absent", "none"), "none");

    preferences.Remove("name");
    EXPECT_FALSE(preferences.Has("name"));
    EXPECT_TRUE(preferences.Has("range"));

    Settings::Get().user = "../other";
    EXPECT_FALSE(preferences.Has("range"));
    preferences.SetText("who", "other");
    Settings::Get().user = "";
    EXPECT_FALSE(preferences.Has("who"));
    EXPECT_EQ(preferences.GetFloat("range"), 2.0f);
}

TEST_F(PreferencesTest, SurviveAKillAtAnyMoment) {
    void* shared =
        mmap(nullptr, sizeof(std::atomic<int>), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    auto* returned = new (shared) std::atomic<int>(0);
    for (int round = 0; round < 20; ++round) {
        *returned = 0;
        const pid_t child = fork();
        for (int i = 1; child == 0; ++i) {
            preferences.SetInt("last", i);
            *returned = i;
        }
        while (*returned < 20) usleep(100);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        // SetInt() makes the preferences read the file again, which the killed process has written.
        preferences.SetInt("round", round);
        EXPECT_THAT(preferences.GetInt("last"), testing::AnyOf(returned->load(), returned->load() + 1));
        EXPECT_THAT(files::List(folders::Private()), ElementsAre("preferences.json"));
    }
    munmap(shared, sizeof *returned);
}

TEST_F(PreferencesTest, OfClientsThatShareAFolderLoseNothing) {
    constexpr int Clients = 4, Values = 25;
    preferences.SetInt("before", 1);
    std::vector<pid_t> children;
    for (int client = 0; client < Clients; ++client) {
        children.push_back(fork());
        if (children.back() != 0) continue;
        for (int i = 0; i < Values; ++i) preferences.SetInt(Format("{0} {1}", client, i), i);
        _exit(0);
    }
    for (const pid_t child : children) waitpid(child, nullptr, 0);
    const std::string path = folders::Private() + "/preferences.json";
    EXPECT_EQ(JsonData::Parse(files::Read(path)).Members().size(), size_t(1 + Clients * Values));
}

TEST_F(PreferencesTest, CountBeforeTheyCanBeKept) {
    preferences.SetInt("old", 1);
    const std::string file = folders::Private() + "/preferences.json", id = folders::Private() + "/device-id";
    // Create folders with the names of the temporary files, so that the files can't be written.
    for (const std::string& path : {file, id}) files::CreateFolder(path + ".part");
    preferences.SetInt("protocol", 1);
    preferences.Remove("old");
    EXPECT_EQ(preferences.GetInt("protocol"), 1);
    EXPECT_FALSE(preferences.Has("old"));
    const std::string device = Device::Get().UniqueId();
    EXPECT_EQ(Device::Get().UniqueId(), device);
    EXPECT_EQ(log.size(), 3u);

    for (const std::string& path : {file, id}) files::Remove(path + ".part");
    preferences.SetText("name", "小明");
    EXPECT_EQ(files::Read(file), R"({"name":"小明","protocol":1})");
    EXPECT_EQ(Device::Get().UniqueId(), device);
    EXPECT_EQ(files::Read(id), device);
}

TEST_F(PreferencesTest, StartAnewWhenDamaged) {
    const std::string path = folders::Private() + "/preferences.json";
    files::Write(path, "{\"protocol\":1");
    EXPECT_FALSE(preferences.Has("protocol"));
    preferences.SetInt("protocol", 2);
    EXPECT_EQ(preferences.GetInt("protocol"), 2);
    EXPECT_EQ(files::Read(path + ".damaged"), "{\"protocol\":1");
    EXPECT_THAT(log, ElementsAre(HasSubstr("preferences")));
}

TEST_F(PreferencesTest, StartAnewWhenTheyBelongToSomebodyElse) {
    // Root may read every file, so skip this test.
    if (getuid() == 0) GTEST_SKIP();
    const std::string path = folders::Private() + "/preferences.json";
    files::Write(path, "{\"protocol\":1}", 0);
    EXPECT_FALSE(preferences.Has("protocol"));
    preferences.SetInt("protocol", 2);
    EXPECT_EQ(files::Read(path), "{\"protocol\":2}");
    EXPECT_TRUE(files::Exists(path + ".damaged"));
}

TEST_F(OwnFolders, ProtectedValuesAreKeptByKey) {
    FileStore file;
    MemoryStore memory;
    for (ProtectedStore* store :
         {static_cast<ProtectedStore*>(&file), static_cast<ProtectedStore*>(&memory)}) {
        EXPECT_EQ(store->Read("token"), std::nullopt);
        store->Write("token", "");
        EXPECT_EQ(store->Read("token"), "");
        store->Write("token", "secret");
        store->Write("account_id", "5");
        store->Remove("account_id");
        EXPECT_EQ(store->Read("token"), "secret");
        EXPECT_EQ(store->Read("account_id"), std::nullopt);
    }
}

TEST_F(OwnFolders, ALockedServiceKnowsTheSameAccountAndTheSameSignOut) {
    const auto service = std::make_shared<MemoryStore>();
    FileStore().Write("token", "1");
    EXPECT_EQ(LockableStore(service).Read("token"), "1");
    EXPECT_EQ(FileStore().Read("token"), "1");
    FileStore().Remove("token");
    EXPECT_EQ(LockableStore(service).Read("token"), std::nullopt);
    FileStore().Write("token", "2");
    LockableStore(service).Write("token", "3");
    EXPECT_EQ(LockableStore(service).Read("token"), "3");
    EXPECT_EQ(FileStore().Read("token"), std::nullopt);
}

TEST_F(OwnFolders, WhatIdentifiesSomebodyIsForItsOwnerOnly) {
    files::CreateFolder(root + "/data/private");
    FileStore().Write("token", "secret");
    Preferences::Get().SetText("phone", "13800138000");
    Device::Get().UniqueId();
    const std::string folder = folders::Private();
    EXPECT_EQ(files::List(folder).size(), 3u);
    const auto modeOf = [](const std::string& path) {
        struct stat status {};
        stat(path.c_str(), &status);
        return status.st_mode & 0777;
    };
    EXPECT_EQ(modeOf(folder), 0700u);
    for (const std::string& file : files::List(folder)) EXPECT_EQ(modeOf(folder + "/" + file), 0600u) << file;
}

TEST_F(OwnFolders, BelongToOneClientAtATime) {
    EXPECT_TRUE(folders::Lock());
    EXPECT_FALSE(folders::Lock());
    Settings::Get().user = "second";
    EXPECT_TRUE(folders::Lock());
    // A file is where the data folder should be, so nothing can be stored.
    files::Write(root + "/file", "");
    Settings::Get().data = root + "/file";
    EXPECT_THROW(folders::Lock(), FileError);
}

}  // namespace engine::test
