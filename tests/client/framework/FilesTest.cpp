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
        SetHostPlatform(HostPlatform::Linux);
        Settings::Get().content.clear();
        Settings::Get().data.clear();
        files::Remove(folder);
    }
    std::string folder;
};

TEST_F(FilesTest, FileChecksumMustMatchExactly) {
    const std::string file = folder + "/tea.txt", missing = folder + "/missing.txt";
    const std::string checksum = "9f27410725ab8cc8854a2769c7a516b8";
    files::Write(file, "green");
    EXPECT_EQ(FileUtils::GetFileMD5(file), checksum);
    EXPECT_TRUE(FileUtils::CheckFileMD5(file, checksum));
    EXPECT_FALSE(FileUtils::CheckFileMD5(file, ToUpper(checksum)));
    EXPECT_FALSE(FileUtils::CheckFileMD5(missing, checksum));
    EXPECT_THROW(FileUtils::GetFileMD5(missing), FileError);

    // Checksums of texts have capital letters.
    EXPECT_EQ(VR::Cryptography::MD5::Sum("green"), "9F27410725AB8CC8854A2769C7A516B8");
}

TEST_F(FilesTest, OnlyFullDiskErrorCountsAsDiskFull) {
    const FileError full = FileError::FromErrno(ENOSPC, "/file");
    const FileError accessDenied = FileError::FromErrno(EACCES, "/file");
    EXPECT_TRUE(FileUtils::IsDiskFull(&full));
    EXPECT_FALSE(FileUtils::IsDiskFull(&accessDenied));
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
}

TEST_F(FilesTest, ShippedFileIsReadAtItsAddress) {
    using APPFramework::Utility::PathUtils;
    Settings::Get().content = folder;
    files::Write(folder + "/config/a b.txt", "shipped");
    EXPECT_EQ(PathUtils::GetDataFromStreamingAssets(PathUtils::GetStreamingFilePath("a b.txt")), "shipped");
    EXPECT_EQ(PathUtils::GetDataFromStreamingAssets(PathUtils::GetStreamingFilePath("missing")),
              std::nullopt);
}

TEST_F(FilesTest, TextureFolderBelongsToThePlayerAndIsCreated) {
    // Nobody is signed in, so the player's id is 0.
    EXPECT_THAT(::PathUtils::TexturesFolderPath(), testing::EndsWith("/0/Textures"));
    EXPECT_TRUE(files::Exists(::PathUtils::TexturesFolderPath()));
}

/// RSA key in which the highest bit of each number is set, so that the key's file is as long as possible.
constexpr const char* LongestPrivateKey = R"(-----BEGIN RSA PRIVATE KEY-----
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
constexpr const char* LongestPublicKey = R"(-----BEGIN PUBLIC KEY-----
MIGfMA0GCSqGSIb3DQEBAQUAA4GNADCBiQKBgQCuQmhAqfTd7qpufy4GjwHhg3kl
Y3njiqXlCo6K8RePTI1poT6YgzV785Jnozmyp1CMZ31hxWLkKGiVVqV5xvHtskjI
Weex29WqR4OrLc6azmkrfPJdPQf4ohA9OUiPXOzaKz6iVYjG73+rT00c+nhdZLb5
nx3dJ7zT075OVkQacwIDAQAB
-----END PUBLIC KEY-----)";

TEST_F(FilesTest, DesDecryptsWithTheFirstEightCharactersOfTheKey) {
    using VR::Cryptography::DESHelper;
    const std::string startVector = "abcdefgh";
    const std::string encrypted = DESHelper::EncryptData("绿茶", "12345678 and more", startVector);
    EXPECT_EQ(DESHelper::DecryptData(encrypted, "12345678", startVector), "绿茶");
}

TEST_F(FilesTest, RsaDecryptsWithThePrivateKey) {
    using VR::Cryptography::RSAHelper;
    for (const char* bits : {"1024", "2048"}) {
        const std::string privateKey = folder + "/private.pem", publicKey = folder + "/public.pem";
        const std::string makeKeys = Format(
            "openssl genrsa -traditional -out {0} {1} 2>/dev/null && "
            "openssl rsa -in {0} -pubout -out {2} 2>/dev/null",
            privateKey, bits, publicKey);
        ASSERT_EQ(std::system(makeKeys.c_str()), 0);
        const std::string encrypted = RSAHelper::Encript("绿茶", files::Read(publicKey));
        EXPECT_EQ(RSAHelper::Decrypt(encrypted, files::Read(privateKey)), "绿茶") << bits;
    }
    const std::string encrypted = RSAHelper::Encript("绿茶", LongestPublicKey);
    EXPECT_EQ(RSAHelper::Decrypt(encrypted, LongestPrivateKey), "绿茶");
}

TEST_F(FilesTest, InvalidRsaKeyIsRefused) {
    using VR::Cryptography::RSAHelper;
    const std::string wrongSize(360, 'A');
    EXPECT_THROW(RSAHelper::ConvertFromPemPublicKey(wrongSize), InvalidArgumentError);
    EXPECT_THROW(RSAHelper::ConvertFromPemPrivateKey(""), ArgumentMissingError);

    // Encript() only logs the error.
    EXPECT_EQ(RSAHelper::Encript("绿茶", "no key"), "");
    EXPECT_EQ(log.size(), 1u);
}

TEST_F(FilesTest, ReleasedBufferIsReused) {
    // The pool begins with two buffers of the default size. The third one is new.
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

TEST_F(FilesTest, DownloadWithoutAddressIsRefused) {
    EXPECT_THROW(HttpFileLoader::Create(/*fileUrl=*/"", folder + "/downloaded"), ArgumentMissingError);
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
    /// Starts to download "/file" to `path`.
    std::shared_ptr<HttpFileLoader> StartDownload() const {
        return HttpFileLoader::Create(server.Url("/file"), path);
    }
    /// Waits until the download has ended. Returns its error, which is empty after a success.
    std::string Await(HttpFileLoader& loader) {
        while (loader.KeepWaiting()) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            app.RunFrame();
        }
        return loader.ErrorMessage;
    }
    std::string DownloadedBytes() const { return files::Read(path); }

    outside::LocalServer server;
    const std::string content = std::string(3000, 'a') + std::string(3000, 'b');
    const std::string path = folder + "/downloaded";
};

TEST_F(HttpHelpersTest, ResponseReachesSuccessOrErrorCallback) {
    std::string answer, error;
    const auto onSuccess = [&](const std::string& text) { answer = text; };
    const auto onError = [&](const std::string& text) { error = text; };
    VR::HttpClient::Get(/*url=*/"", {}, onSuccess, onError);
    EXPECT_EQ(error, "Url is Null");

    // A parameter without a name is left out. Parts of a value that are encoded already stay as they are.
    error.clear();
    VR::HttpClient::Get(server.Url("/missing"), {{"a", "1"}, {/*name=*/"", "2"}, {"b", ""}, {"c", "%20 茶"}},
                        onSuccess, onError);
    while (answer.empty() && error.empty()) app.RunFrame();
    EXPECT_EQ(server.Requests().at(0).target, "/missing?a=1&b=&c=%20%20%E8%8C%B6");
    EXPECT_EQ(answer, "");

    error.clear();
    VR::HttpClient::Post(server.Url("/echo"), "{}", onSuccess, onError, /*timeout=*/5);
    while (answer.empty() && error.empty()) app.RunFrame();
    EXPECT_EQ(answer, "application/json {}");
}

TEST_F(HttpHelpersTest, RetriedDownloadContinuesThePartialFile) {
    server.AddFault("/file", {.times = 1, .cutAfter = 2000});
    const auto loader = StartDownload();
    int successes = 0;
    loader->RegiestCompleteCallback([&] { ++successes; });
    EXPECT_NE(Await(*loader), "");
    EXPECT_EQ(successes, 0);
    const std::string partial = DownloadedBytes();
    EXPECT_GT(partial.size(), 0u);
    EXPECT_EQ(partial, content.substr(0, partial.size()));

    loader->Retry();
    EXPECT_EQ(Await(*loader), "");
    EXPECT_EQ(successes, 1);
    EXPECT_EQ(loader->process, 1);
    EXPECT_EQ(DownloadedBytes(), content);

    // Downloading a complete file again leaves it as it is.
    EXPECT_EQ(Await(*StartDownload()), "");
    EXPECT_EQ(DownloadedBytes(), content);
}

TEST_F(HttpHelpersTest, PartialFileIsReplacedIfTheServerIgnoresRanges) {
    files::Write(path, content.substr(0, 4));
    server.AddFault("/file", {.ignoreRange = true});
    EXPECT_EQ(Await(*StartDownload()), "");
    EXPECT_EQ(DownloadedBytes(), content);
}

TEST_F(HttpHelpersTest, StoppedDownloadDoesNotWriteToTheNextOnesFile) {
    // The next download is a retry of the same loader, or another loader.
    for (const bool isRetry : {true, false}) {
        SCOPED_TRACE(isRetry ? "retry" : "another loader");
        files::Remove(path);
        server.AddFault("/file", {.times = 1, .late = std::chrono::milliseconds(100)});
        const size_t earlierRequests = server.Requests().size();
        auto loader = StartDownload();
        server.WaitForRequests(earlierRequests + 1);

        if (isRetry) {
            loader->m_isDone = true;  // stops the download
            loader->Retry();
        } else {
            loader = StartDownload();  // destroys the first loader
        }
        EXPECT_EQ(Await(*loader), "");
        // Wait for the late response, too.
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        EXPECT_EQ(DownloadedBytes(), content);
    }
}

}  // namespace engine::test
