#include <sys/stat.h>

#include <cstdlib>
#include <thread>

#include "engine/base/Errors.h"
#include "engine/device/Device.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/device/Platform.h"
#include "tests/engine/device/OwnFolders.h"

namespace engine::test {

/// Before each test, the settings are the defaults, except for the data folder, which is `root` + "/data".
class DeviceTest : public OwnFolders {};

TEST_F(DeviceTest, EachUserHasAnIdThatStays) {
    const std::string id = Device::Get().UniqueId();
    EXPECT_EQ(id.size(), 32u);  // hexadecimal digits
    EXPECT_EQ(Device().UniqueId(), id);

    Settings::Get().user = "second";
    EXPECT_NE(Device::Get().UniqueId(), id);
}

TEST_F(DeviceTest, DescribesThisComputer) {
    const Device device;

    EXPECT_FALSE(device.name.empty());
    EXPECT_FALSE(device.model.empty());
    EXPECT_FALSE(device.system.empty());
    EXPECT_FALSE(device.locale.empty());
    EXPECT_GT(device.memoryMegabytes, 100);
    EXPECT_GT(device.freeDiskSpace(), 1u << 20);  // 1 MB
    EXPECT_LE(device.battery().level, 1);
    EXPECT_EQ(device.reachability, Reachability::LocalNetwork);  // the setting "network" is "local"
}

TEST_F(DeviceTest, ContentFolderIsTheBuiltOneUnlessASettingNamesAnother) {
    Settings::Get().content = root + "/shipped";
    EXPECT_EQ(folders::Content(), root + "/shipped");

    Settings::Get().content = "";
    EXPECT_EQ(folders::Content(), BUILD_FOLDER "/content");
}

TEST_F(DeviceTest, PersistentFolderLiesInTheDataFolderOfTheSettings) {
    Settings::Get().data = root + "/elsewhere";
    EXPECT_EQ(folders::Persistent(), root + "/elsewhere/persistent");
}

TEST_F(DeviceTest, CacheFolderIsCreated) { EXPECT_TRUE(files::Exists(folders::Cache())); }

TEST_F(DeviceTest, BuildProfileFollowsItsSetting) {
    EXPECT_EQ(GetBuildProfile(), BuildProfile::Phone);  // the default

    Settings::Get().profile = "headset";
    EXPECT_EQ(GetBuildProfile(), BuildProfile::Headset);

    Settings::Get().profile = "toaster";
    EXPECT_THROW(GetBuildProfile(), InvalidArgumentError);
}

TEST_F(DeviceTest, OnlyWebAddressesReachTheBrowser) {
    // This script replaces the program that opens the browser. It writes each of its arguments, followed by
    // "|", to the file "opened".
    const std::string path = std::getenv("PATH");
    files::Write(root + "/xdg-open",
                 "#!/bin/sh\ncd '" + root + "'\nprintf '%s|' \"$@\" > part\nmv part opened\n", 0755);
    setenv("PATH", (root + ":" + path).c_str(), 1);
    const Device device;

    // These aren't web addresses. Each is refused with a line in the log.
    device.openUrl("file:///etc/passwd");
    device.openUrl("--version");
    EXPECT_EQ(log.size(), 2u);

    // The browser gets all special characters unchanged.
    const std::string address = "https://host/a?b=1&c=$(id);'x' \"y\"";
    device.openUrl(address);
    for (int i = 0; i < 500 && !files::Exists(root + "/opened"); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    setenv("PATH", path.c_str(), 1);
    EXPECT_EQ(files::Read(root + "/opened"), address + "|");
}

}  // namespace engine::test
