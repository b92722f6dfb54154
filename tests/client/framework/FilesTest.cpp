#include <cstdlib>
#include <thread>

#include "client/framework/Cryptography.h"
#include "client/framework/FileUtils.h"
#include "client/framework/HttpClient.h"
#include "client/framework/HttpFileLoader.h"
#include "client/framework/PathUtils.h"
#include "client/framework/SendBufManager.h"
#include "engine/base/Errors.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/device/Platform.h"
#include "outside/server/LocalServer.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using namespace Telvo;
using APPFramework::Utility::FileUtils;
using APPFramework::Utility::HttpFileLoader;

/// Fixture with an empty data folder of its own, `folder`.
class FilesTest : public SceneTest {
protected:
    FilesTest() {
        char pattern[] = "/tmp/ostrel-files-XXXXXX";
        folder = mkdtemp(pattern);
        Settings::Get().data = folder;
    }
    ~FilesTest() override {
        Settings::Get().data.clear();
        files::Remove(folder);
    }
    std::string folder;
};

TEST_F(FilesTest, FileChecksumMustMatchExactly) {
    const std::string path = folder + "/tea";
    files::Write(path, "green");
    const std::string sum = FileUtils::GetFileMD5(path);
    EXPECT_TRUE(FileUtils::CheckFileMD5(path, sum));
    EXPECT_FALSE(FileUtils::CheckFileMD5(path, ToUpper(sum)));
    EXPECT_EQ(VR::Cryptography::MD5::Sum("green"), ToUpper(sum));
    EXPECT_FALSE(FileUtils::CheckFileMD5(folder + "/coffee", sum));
    EXPECT_THROW(FileUtils::GetFileMD5(folder + "/coffee"), FileError);
}

TEST_F(FilesTest, OnlyFullDiskErrorCountsAsDiskFull) {
    const FileError full = FileError::FromErrno(ENOSPC, "/x"), other = FileError::FromErrno(EACCES, "/x");
    EXPECT_TRUE(FileUtils::IsDiskFull(&full));
    EXPECT_FALSE(FileUtils::IsDiskFull(&other));
    EXPECT_FALSE(FileUtils::IsDiskFull(nullptr));
}

TEST_F(FilesTest, AddressOfShippedFileDependsOnPlatform) {
    Settings::Get().content = "/app";
    const std::pair<HostPlatform, const char*> cases[] = {
        {HostPlatform::Linux, "/app/config/a b.txt"},
        {HostPlatform::WindowsPlayer, "file:///app/StreamingAssets/a b.txt"},
        {HostPlatform::MacPlayer, "file:///app/Resources/Data/StreamingAssets/a b.txt"},
        {HostPlatform::IosPlayer, "file:///app/Raw/a b.txt"},
        {HostPlatform::AndroidPlayer, "jar:file:///app!/assets/a b.txt"}};
    for (const auto& [platform, address] : cases) {
        SetHostPlatform(platform);
        EXPECT_EQ(APPFramework::Utility::PathUtils::GetStreamingFilePath("a b.txt"), address);
    }
    SetHostPlatform(HostPlatform::Linux);
    Settings::Get().content.clear();
}

TEST_F(FilesTest, ShippedFileIsReadAtItsAddress) {
    using APPFramework::Utility::PathUtils;
    Settings::Get().content = folder;
    files::Write(folder + "/config/a b.txt", "shipped");
    EXPECT_EQ(PathUtils::GetDataFromStreamingAssets(PathUtils::GetStreamingFilePath("a b.txt")), "shipped");
    EXPECT_EQ(PathUtils::GetDataFromStreamingAssets(PathUtils::GetStreamingFilePath("none")), std::nullopt);
    Settings::Get().content.clear();
}

TEST_F(FilesTest, TextureFolderBelongsToThePlayerAndIsCreated) {
    // While nobody is signed in, the player's id is 0.
    EXPECT_THAT(::PathUtils::TexturesFolderPath(), testing::EndsWith("/0/Textures"));
    EXPECT_TRUE(files::Exists(::PathUtils::TexturesFolderPath()));
}

/// RSA key in which the highest bit of each number is set, so that the key's file is as long as possible.
constexpr const char* LongPrivateKey = R"(-----BEGIN RSA PRIVATE KEY-----
MIICXwIBAAKBgQCuQmhAqfTd7qpufy4GjwHhg3klY3njiqXlCo6K8RePTI1poT6Y
gzV785Jnozmyp1CMZ31hxWLkKGiVVqV5xvHtskjIWeex29WqR4OrLc6azmkrfPJd
PQf4ohA9OUiPXOzaKz6iVYjG73+rT00c+nhdZLb5nx3dJ7zT075OVkQacwIDAQAB
AoGBAI81Tf4ObolREcl7RXToY/BUHuRmKw6frBReJ6Tx253NmM29UPb/pZ23H5OC
ZfF3ZU/t4PHPyKSevMw2CAnbQIfupiydjaeGbm8dS9ZgKGAmUcHq0ogtf1hOokzd
HyKXIR4qjDl+ItsAhb0bJ9d62P3n+v6Yz87wU2FNyvw4OVU5AkEA4lvfQMvjcivN
dleRT2WDgVzAFSeWsI7buBDru7vSEBtX20R2YJvbJE/8uF20NavKYyxGnMRTnena
ISOwqVBDzQJBAMUUBxi1RCSl4HgCFHqOtyuAT01TDGahekaLBn0KiuCcChewRP6g
AApS18MLcLjlHa3qUgbbyzd/ficmXjccFz8CQQDhgz4sw/RZbqJH4H34Z95YJxuG
9+X9CJaGDvWMF1b0jQk+fjqhjSUKTFYvJ8u+HOSJYTcIP+A+VxjmIzSBumGRAkEA
g8dGj4D1lcPM+rH5W5H+bPoZDM1RZ3bmOjFQH2BjSJlOLlTRbakzHbQTTfpiX1/k
npwmSSvDENMRWcBQE22XJQJBAIbxlB9fLR52VcRsY+Y2LvcQpLyZPSJ8DT3cBjwC
SP24IYOUsliIGpLPbXCL3xvBXtl8mtk/Fn1lSH58wZZF8lw=
-----END RSA PRIVATE KEY-----)";
constexpr const char* LongPublicKey = R"(-----BEGIN PUBLIC KEY-----
MIGfMA0GCSqGSIb3DQEBAQUAA4GNADCBiQKBgQCuQmhAqfTd7qpufy4GjwHhg3kl
Y3njiqXlCo6K8RePTI1poT6YgzV785Jnozmyp1CMZ31hxWLkKGiVVqV5xvHtskjI
Weex29WqR4OrLc6azmkrfPJdPQf4ohA9OUiPXOzaKz6iVYjG73+rT00c+nhdZLb5
nx3dJ7zT075OVkQacwIDAQAB
-----END PUBLIC KEY-----)";

TEST_F(FilesTest, DesDecryptsWithTheFirstEightCharactersOfTheKey) {
    using VR::Cryptography::DESHelper;
    const std::string cipher = DESHelper::EncryptData("绿茶", "12345678 and more", "abcdefgh");
    EXPECT_EQ(DESHelper::DecryptData(cipher, "12345678", "abcdefgh"), "绿茶");
}

TEST_F(FilesTest, RsaDecryptsWithThePrivateKey) {
    using VR::Cryptography::RSAHelper;
    for (const char* bits : {"1024", "2048"}) {
        const std::string privateKey = folder + "/key.pem", publicKey = folder + "/open.pem";
        const std::string makeKeys = Format(
            "openssl genrsa -traditional -out {0} {1} 2>/dev/null && "
            "openssl rsa -in {0} -pubout -out {2} 2>/dev/null",
            privateKey, bits, publicKey);
        ASSERT_EQ(std::system(makeKeys.c_str()), 0);
        const std::string cipher = RSAHelper::Encript("绿茶", files::Read(publicKey));
        EXPECT_EQ(RSAHelper::Decrypt(cipher, files::Read(privateKey)), "绿茶") << bits;
    }
    EXPECT_EQ(RSAHelper::Decrypt(RSAHelper::Encript("x", LongPublicKey), LongPrivateKey), "x");
}

TEST_F(FilesTest, InvalidRsaKeyIsRefused) {
    using VR::Cryptography::RSAHelper;
    EXPECT_THROW(RSAHelper::ConvertFromPemPublicKey(std::string(360, 'A')), InvalidArgumentError);
    EXPECT_THROW(RSAHelper::ConvertFromPemPrivateKey(""), ArgumentMissingError);

    // Encript() only logs the error.
    EXPECT_EQ(RSAHelper::Encript("x", "nonsense"), "");
    EXPECT_EQ(log.size(), 1u);
}

TEST_F(FilesTest, ReleasedBufferIsReused) {
    // The pool begins with two buffers of the default size, and creates a third one with the requested size.
    SendBufManager pool;
    const auto first = pool.GetBuf(100), second = pool.GetBuf(100), third = pool.GetBuf(100);
    EXPECT_EQ(first->size(), SendBufManager::DefaultSize);
    EXPECT_EQ(third->size(), 100u);
    EXPECT_EQ(pool.ObjCount(), 1);

    // Releasing a buffer twice gives it back only once.
    pool.ReleaseBuf(second);
    pool.ReleaseBuf(second);
    EXPECT_EQ(pool.GetBuf(5000), second);
    EXPECT_EQ(pool.GetBuf(5000)->size(), 5000u);
}

/// Fixture with a server. "/file" sends `content`, and "/echo" sends back the type and the text of a request.
class HttpHelpersTest : public FilesTest {
protected:
    HttpHelpersTest() {
        server.Route("GET", "/file",
                     [this](const outside::Request&, outside::Reply reply) { reply.Send(content); });
        server.Route("POST", "/echo", [](const outside::Request& request, outside::Reply reply) {
            reply.Send(request.Header("Content-Type") + " " + request.body);
        });
        server.Start();
    }
    /// Downloads a file. Returns the loader when the download has ended, successfully or not.
    std::shared_ptr<HttpFileLoader> Load(const std::string& path) {
        const auto loader = HttpFileLoader::Create(server.Url(path), folder + "/target");
        loader->RegiestCompleteCallback([this] { ++completed; });
        Finish(*loader);
        return loader;
    }
    void Finish(HttpFileLoader& loader) {
        while (loader.KeepWaiting()) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            app.RunFrame();
        }
    }
    std::string Target() const { return files::Read(folder + "/target"); }

    outside::LocalServer server;
    const std::string content = std::string(3000, 'a') + std::string(3000, 'b');
    int completed = 0;
};

TEST_F(HttpHelpersTest, ResponseReachesSuccessOrErrorCallback) {
    Lines answers;
    const auto good = [&](const std::string& text) { answers.push_back("good " + text); };
    const auto bad = [&](const std::string& text) { answers.push_back("bad " + text.substr(0, 11)); };

    VR::HttpClient::Get("", {}, good, bad);
    EXPECT_THAT(answers, testing::ElementsAre("bad Url is Null"));

    // Parameters without a name are left out. Values are encoded, except for what is encoded already.
    VR::HttpClient::Get(server.Url("/nowhere"), {{"a", "1"}, {"", "2"}, {"b", ""}, {"c", "%20 茶"}}, good,
                        bad);
    VR::HttpClient::Post(server.Url("/echo"), "{}", good, bad, 5);
    while (answers.size() < 3) app.RunFrame();
    EXPECT_EQ(server.Requests().at(0).target, "/nowhere?a=1&b=&c=%20%20%E8%8C%B6");
    EXPECT_THAT(answers, testing::Contains("good application/json {}"));
}

TEST_F(HttpHelpersTest, RetriedDownloadContinuesThePartialFile) {
    server.AddFault("/file", {.times = 1, .cutAfter = 2000});
    const auto loader = Load("/file");

    // The connection breaks after 2000 bytes.
    EXPECT_NE(loader->ErrorMessage, "");
    EXPECT_EQ(completed, 0);
    const std::string partial = Target();
    EXPECT_EQ(partial, content.substr(0, partial.size()));
    EXPECT_GT(partial.size(), 0u);

    loader->Retry();
    Finish(*loader);
    EXPECT_EQ(loader->ErrorMessage, "");
    EXPECT_EQ(completed, 1);
    EXPECT_EQ(loader->process, 1);
    EXPECT_EQ(Target(), content);

    // Downloading a complete file again leaves it as it is.
    EXPECT_EQ(Load("/file")->ErrorMessage, "");
    EXPECT_EQ(Target(), content);
}

TEST_F(HttpHelpersTest, StoppedDownloadDoesNotWriteToTheNextOnesFile) {
    // The next download is a retry of the same loader or another loader.
    for (const bool retries : {true, false}) {
        files::Remove(folder + "/target");
        server.AddFault("/file", {.times = 1, .late = std::chrono::milliseconds(100)});
        const size_t before = server.Requests().size();
        auto loader = HttpFileLoader::Create(server.Url("/file"), folder + "/target");
        server.WaitForRequests(before + 1);
        if (retries) {
            loader->m_isDone = true;
            loader->Retry();
        } else {
            loader = HttpFileLoader::Create(server.Url("/file"), folder + "/target");
        }
        Finish(*loader);
        // Wait until the server has also responded to the download that was stopped.
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        EXPECT_EQ(loader->ErrorMessage, "");
        EXPECT_EQ(Target(), content) << retries;
    }
}

TEST_F(HttpHelpersTest, PartialFileIsReplacedIfTheServerIgnoresRanges) {
    files::Write(folder + "/target", "aaaa");
    server.AddFault("/file", {.ignoreRange = true});
    EXPECT_EQ(Load("/file")->ErrorMessage, "");
    EXPECT_EQ(Target(), content);
}

TEST_F(HttpHelpersTest, DownloadWithoutAddressIsRefused) {
    EXPECT_THROW(HttpFileLoader::Create("", "x"), ArgumentMissingError);
}

}  // namespace engine::test
