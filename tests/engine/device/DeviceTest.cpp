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

class DeviceTest : public OwnFolders {};

TEST_F(DeviceTest, HasAnIdForEachUser) {
    const std::string id = Device::Get().UniqueId();
    EXPECT_EQ(id.size(), 32u);
    EXPECT_EQ(Device().UniqueId(), id);
    Settings::Get().user = "second";
    EXPECT_NE(Device::Get().UniqueId(), id);
}

TEST_F(DeviceTest, KnowsItself) {
    const Device device;
    EXPECT_FALSE(device.name.empty() || device.model.empty() || device.system.empty() ||
                 device.locale.empty());
    EXPECT_GT(device.memoryMegabytes, 100);
    EXPECT_GT(device.freeDiskSpace(), 1u << 20);
    EXPECT_LE(device.battery().level, 1);
    EXPECT_EQ(device.reachability, Reachability::LocalNetwork);
}

TEST_F(DeviceTest, FoldersFollowTheSettings) {
    Settings::Get().content = root + "/shipped";
    EXPECT_EQ(folders::Content(), root + "/shipped");
    EXPECT_EQ(folders::Persistent(), root + "/data/persistent");
    EXPECT_TRUE(files::Exists(folders::Cache()));
    Settings::Get().content = "";
    EXPECT_EQ(folders::Content(), BUILD_FOLDER "/content");
}

TEST_F(DeviceTest, ProfilesAreNamed) {
    EXPECT_EQ(GetBuildProfile(), BuildProfile::Phone);
    Settings::Get().profile = "headset";
    EXPECT_EQ(GetBuildProfile(), BuildProfile::Headset);
    Settings::Get().profile = "toaster";
    EXPECT_THROW(GetBuildProfile(), InvalidArgumentError);
}

/// Replaces the browser with a script that writes its arguments to a file.
TEST_F(DeviceTest, OnlyWebAddressesReachTheBrowser) {
    const std::string path = std::getenv("PATH");
    files::Write(root + "/xdg-open",
                 "#!/bin/sh\ncd '" + root + "'\nprintf '%s|' \"$#\" \"$@\" > part\nmv part opened\n", 0755);
    setenv("PATH", (root + ":" + path).c_str(), 1);
    const Device device;
    device.openUrl("file:///etc/passwd");
    device.openUrl("--version");
    EXPECT_EQ(log.size(), 2u);

    const std::string address = "https://host/a?b=1&c=$(id);'x' \"y\"";
    device.openUrl(address);
    for (int i = 0; i < 500 && !files::Exists(root + "/opened"); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    setenv("PATH", path.c_str(), 1);
    EXPECT_EQ(files::Read(root + "/opened"), "1|" + address + "|");
}

}  // namespace engine::test
