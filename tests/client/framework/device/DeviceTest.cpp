#include "client/framework/device/DeviceInterface.h"

#include <atomic>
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
    std::mutex mutex;  // for `results`, since the callback runs on another thread
    std::vector<std::pair<PermissionType, bool>> results;
    DeviceInterface& device = *DeviceInterface::Instance();
    device.SetPermissionCallback([&](PermissionResultData data) {
        std::lock_guard lock(mutex);
        results.emplace_back(data.permissionType, data.success);
    });

    // The device treats the first two as one permission.
    device.RequestPemission(
        {PermissionType::ReadExternalStorage, PermissionType::ReadAlbum, PermissionType::Camera});
    Await([&] {
        std::lock_guard lock(mutex);
        return results.size() >= 3;
    });
    EXPECT_THAT(results, ElementsAre(std::pair(PermissionType::ReadExternalStorage, true),
                                     std::pair(PermissionType::ReadAlbum, true),
                                     std::pair(PermissionType::Camera, true)));
    // The stand-in for the device grants all permissions.
    EXPECT_TRUE(device.HasUserAuthorizedPermission(PermissionType::Microphone));
    device.SetPermissionCallback(nullptr);
}

TEST_F(DeviceTest, DeviceInformationIsAvailable) {
    DeviceInterface& device = *DeviceInterface::Instance();
    EXPECT_EQ(device.GetAppType(), "android");
    EXPECT_EQ(device.GetModel(), Device::Get().model);
    constexpr int64_t UnknownSpace = 1024;
    EXPECT_GT(device.GetFreeDiskSpace(), UnknownSpace);

    // Android devices report neither an id nor the charge of a controller.
    EXPECT_EQ(device.GetUUID(), "");
    EXPECT_EQ(device.GetHandElectricQuantity(/*hand=*/0), 0);
}

TEST_F(DeviceTest, PictureIsSavedInTheDataFolderWhateverItsTitle) {
    const Asset<Texture> picture = Asset<Texture>::Make(/*width=*/2, /*height=*/3);
    const std::string address =
        DeviceInterface::Instance()->SaveImageToGallery(picture, "../title", /*description=*/"");
    ASSERT_TRUE(address.starts_with("file://" + folder));
    const std::string path = address.substr(std::string("file://").size());
    EXPECT_EQ(Texture::Decode(files::Read(path))->Height(), 3);
}

TEST_F(DeviceTest, ExitAppEndsTheApplication) {
    DeviceInterface& device = *DeviceInterface::Instance();
    device.ShowTosat("");  // does nothing
    device.ExitApp();
    app.RunFrame();
    EXPECT_FALSE(app.IsRunning());
}

TEST_F(DeviceTest, WrongJavaCallThrows) {
    EXPECT_THROW(java::New("com.telvo.MissingClass"), JavaError);
    EXPECT_THROW(java::CurrentActivity().Call("missingMethod"), JavaError);
    // This method returns a text.
    EXPECT_THROW(java::CurrentActivity().Call<int32_t>("getModel"), JavaError);
}

/// Fixture for the account service, whose SDK isn't started yet. `events` gets a line for each event.
class AccountTest : public DeviceTest {
protected:
    AccountTest() {
        account.OnLoginSucceed += onLogin;
        account.OnLogout += onLogout;
        account.OnGetVerifyNumberSuccess += onCodeSent;
        account.OnSMSError += onError;
    }
    ~AccountTest() override {
        account.OnLoginSucceed -= onLogin;
        account.OnLogout -= onLogout;
        account.OnGetVerifyNumberSuccess -= onCodeSent;
        account.OnSMSError -= onError;
    }

    std::string AwaitNextEvent() {
        events.clear();
        Await([&] { return !events.empty(); });
        return events.empty() ? "none" : events.back();
    }
    /// Returns the account service's SDK as it is after a restart of the client.
    static JavaObject RestartSdk() {
        const JavaObject sdk = java::New("com.telvo.tesserasdk.TesseraManager"), noListener;
        sdk.Call("initFromOrbix", "", "", "", "", noListener, noListener);
        return sdk;
    }

    /// Waits until the SDK's thread has made all its calls so far. Runs no frames.
    static void AwaitSdkThread() {
        // The thread calls this listener after all earlier ones.
        const auto isCalled = std::make_shared<std::atomic<bool>>(false);
        const JavaObject listener("Listener", {{"onSMSError", [isCalled](const JavaArguments&) {
                                                    *isCalled = true;
                                                    return JavaValue();
                                                }}});
        const JavaObject sdk = java::New("com.telvo.tesserasdk.TesseraManager"), noContext;
        sdk.Call("initFromOrbix", "", "", "", "", noContext, listener);
        sdk.Call("getSMSDynamicPwdFromOrbix", "no phone number");
        while (!*isCalled) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }

    /// The sign-in code for this phone number is always its last six digits.
    const std::string phone = "13800001234", code = "001234";
    TesseraManager& account = TesseraManager::Instance();
    Lines events;
    /// The user of the last event "login".
    TesseraLoginModel user;
    const Delegate<void(const TesseraLoginModel&)> onLogin = [this](const TesseraLoginModel& newUser) {
        user = newUser;
        events.push_back("login " + user.displayName);
    };
    const Delegate<void()> onLogout = [this] { events.push_back("logout"); };
    const Delegate<void()> onCodeSent = [this] { events.push_back("code sent"); };
    const Delegate<void(bool, int32_t, const std::string&)> onError = [this](bool mustGoBack, int32_t number,
                                                                             const std::string& text) {
        EXPECT_FALSE(mustGoBack);
        events.push_back("error " + std::to_string(number) + ": " + text);
    };
};

TEST_F(AccountTest, SignInWithPhoneCodeLastsUntilLogout) {
    // Before Init(), nobody is signed in, and each call logs an error.
    EXPECT_FALSE(account.IsLogin());
    EXPECT_EQ(account.GetGelKey(), -1);
    EXPECT_EQ(account.GetZid(), std::nullopt);
    EXPECT_EQ(log.size(), 3u);
    account.Init(/*appId=*/"1", /*tpl=*/"ostrel", /*appKey=*/"key", /*appName=*/"Ostrel", "", "");
    EXPECT_EQ(account.GetLoginModel(), std::nullopt);

    account.GetDynamicPwdSMS("12800001234");  // the second digit must be at least 3
    EXPECT_EQ(AwaitNextEvent(), "error 3: The phone number is wrong");
    account.GetDynamicPwdSMS(phone);
    EXPECT_EQ(AwaitNextEvent(), "code sent");

    account.LoginSMS(phone, "wrong code");
    EXPECT_EQ(AwaitNextEvent(), "error 30002: The code is wrong");
    EXPECT_FALSE(account.IsLogin());
    account.LoginSMS(phone, code);
    EXPECT_EQ(AwaitNextEvent(), "login 用户1234");  // "user", and the end of the phone number
    EXPECT_EQ(account.GetLoginModel()->kavro, user.kavro);

    // The user is still signed in after a restart, and needs no other code.
    EXPECT_EQ(RestartSdk().Call<std::string>("getKavro"), user.kavro);
    account.Login();
    EXPECT_EQ(AwaitNextEvent(), "login 用户1234");

    // An event without a listener is dropped. A listener that is added later doesn't get it.
    account.OnLoginSucceed -= onLogin;
    account.Login();
    AwaitSdkThread();
    account.OnLoginSucceed += onLogin;
    account.Logout();
    EXPECT_EQ(AwaitNextEvent(), "logout");
    EXPECT_EQ(events.size(), 1u);
    EXPECT_FALSE(account.IsLogin());
    EXPECT_FALSE(RestartSdk().Call<bool>("isLoginFromOrbix"));
}

}  // namespace engine::test
