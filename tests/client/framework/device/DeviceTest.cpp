#include "client/framework/device/DeviceInterface.h"

#include <thread>

#include "client/framework/device/TesseraManager.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/device/Java.h"
#include "engine/render/Texture.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using namespace Telvo::APPFramework::Native;
using Telvo::VR::TesseraLoginModel;
using Telvo::VR::TesseraManager;
using testing::ElementsAre;

/// Fixture with stand-ins for the device's Java classes, and with a data folder of its own.
class DeviceTest : public SceneTest {
protected:
    DeviceTest() {
        char pattern[] = "/tmp/ostrel-device-XXXXXX";
        folder = mkdtemp(pattern);
        Settings::Get().data = folder;
        java::CurrentActivity();
    }
    ~DeviceTest() override {
        Settings::Get().data.clear();
        files::Remove(folder);
    }
    /// Runs frames until `condition` returns true, with pauses for other threads. Fails after about five
    /// seconds.
    void Await(const std::function<bool()>& condition) {
        for (int i = 0; i < 5000 && !condition(); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            app.RunFrame();
        }
        ASSERT_TRUE(condition());
    }

    std::string folder;
};

TEST_F(DeviceTest, EachRequestedPermissionGetsAResult) {
    std::mutex mutex;
    std::vector<std::pair<PermissionType, bool>> results;
    const auto count = [&] {
        std::lock_guard lock(mutex);
        return results.size();
    };
    DeviceInterface& device = *DeviceInterface::Instance();
    device.SetPermissionCallback([&](PermissionResultData data) {
        std::lock_guard lock(mutex);
        results.emplace_back(data.permissionType, data.success);
    });

    // For the system, reading the storage and reading the album are the same permission.
    device.RequestPemission(
        {PermissionType::ReadExternalStorage, PermissionType::ReadAlbum, PermissionType::Camera});
    Await([&] { return count() >= 3; });
    EXPECT_THAT(results, ElementsAre(std::pair(PermissionType::ReadExternalStorage, true),
                                     std::pair(PermissionType::ReadAlbum, true),
                                     std::pair(PermissionType::Camera, true)));
    EXPECT_TRUE(device.HasUserAuthorizedPermission(PermissionType::Microphone));
    device.SetPermissionCallback(nullptr);
}

TEST_F(DeviceTest, DeviceInformationIsAvailable) {
    DeviceInterface& device = *DeviceInterface::Instance();
    EXPECT_EQ(device.GetAppType(), "android");
    EXPECT_EQ(device.GetUUID(), "");
    EXPECT_EQ(device.GetModel(), Device::Get().model);
    // 1024 would mean that the free space is unknown.
    EXPECT_GT(device.GetFreeDiskSpace(), 1024);
    EXPECT_EQ(device.GetHandElectricQuantity(0), 0);
}

TEST_F(DeviceTest, PictureIsSavedInTheDataFolderWhateverItsTitle) {
    const Asset<Texture> picture = Asset<Texture>::Make(2, 3);
    const std::string address = DeviceInterface::Instance()->SaveImageToGallery(picture, "../title", "");
    ASSERT_TRUE(address.starts_with("file://" + folder));
    const std::string path = address.substr(std::string("file://").size());
    EXPECT_EQ(Texture::Decode(files::Read(path))->Height(), 3);
}

TEST_F(DeviceTest, ExitAppEndsTheApplication) {
    DeviceInterface& device = *DeviceInterface::Instance();
    device.ShowTosat("");
    device.ExitApp();
    app.RunFrame();
    EXPECT_FALSE(app.IsRunning());
}

TEST_F(DeviceTest, WrongJavaCallThrows) {
    // A missing class, a missing method, and a method that returns a text.
    EXPECT_THROW(java::New("com.telvo.Missing"), JavaError);
    EXPECT_THROW(java::CurrentActivity().Call("missing"), JavaError);
    EXPECT_THROW(java::CurrentActivity().Call<int32_t>("getModel"), JavaError);
}

TEST_F(DeviceTest, SignInWithPhoneCodeLastsUntilLogout) {
    // Before Init(), nobody is signed in, and each call logs an error.
    TesseraManager& account = TesseraManager::Instance();
    EXPECT_FALSE(account.IsLogin());
    EXPECT_EQ(account.GetGelKey(), -1);
    EXPECT_EQ(account.GetZid(), std::nullopt);
    EXPECT_EQ(log.size(), 3u);

    // `events` gets a line for each event: its name and its arguments.
    Lines events;
    const auto record = [&](const std::string& name) {
        return [&events, name](const auto&... arguments) {
            std::string line = name;
            ((line += " " + ToText(arguments)), ...);
            events.push_back(line);
        };
    };
    const auto awaitNextEvent = [&] {
        events.clear();
        Await([&] { return !events.empty(); });
        return events.back();
    };
    std::string cookie;
    Delegate<void(const TesseraLoginModel&)> onLogin = [&](const TesseraLoginModel& model) {
        cookie = model.kavro;
        events.push_back("login " + model.displayName);
    };
    account.OnLoginSucceed += onLogin;
    account.OnLogout += record("logout");
    account.OnGetVerifyNumberSuccess += record("sent");
    account.OnSMSError += record("error");
    account.Init("1", "ostrel", "key", "Ostrel", "", "");
    EXPECT_EQ(account.GetLoginModel(), std::nullopt);

    // Request a code: first for a wrong phone number, then for a valid one.
    const std::string phone = "13800001234";
    account.GetDynamicPwdSMS("12" + phone.substr(2));
    EXPECT_EQ(awaitNextEvent(), "error False 3 The phone number is wrong");
    account.GetDynamicPwdSMS(phone);
    EXPECT_EQ(awaitNextEvent(), "sent");

    // Sign in: first with a wrong code, then with the right one, the phone number's last six digits.
    account.LoginSMS(phone, "1");
    EXPECT_EQ(awaitNextEvent(), "error False 30002 The code is wrong");
    EXPECT_FALSE(account.IsLogin());
    account.LoginSMS(phone, "001234");
    EXPECT_EQ(awaitNextEvent(), "login 用户1234");
    EXPECT_EQ(account.GetLoginModel()->kavro, cookie);

    // A new instance of the SDK's class, as after a restart of the client, must still know who has signed in.
    // So Login() succeeds without another code.
    const JavaObject next = java::New("com.telvo.tesserasdk.TesseraManager"), nobody;
    next.Call("initFromOrbix", "", "", "", "", nobody, nobody);
    EXPECT_EQ(next.Call<std::string>("getKavro"), cookie);
    account.Login();
    EXPECT_EQ(awaitNextEvent(), "login 用户1234");

    // An event without a listener is dropped. A listener that is added later doesn't get it.
    account.OnLoginSucceed -= onLogin;
    account.Login();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    account.OnLoginSucceed += onLogin;
    account.Logout();
    EXPECT_EQ(awaitNextEvent(), "logout");
    EXPECT_EQ(events.size(), 1u);

    // After the logout, a new instance knows nobody either.
    EXPECT_FALSE(account.IsLogin());
    next.Call("initFromOrbix", "", "", "", "", nobody, nobody);
    EXPECT_FALSE(next.Call<bool>("isLoginFromOrbix"));
}

}  // namespace engine::test
