#pragma once

#include "client/avatar/clients/NetworkPTA.h"
#include "engine/base/Log.h"

namespace LOM::Ivra {

enum class StyleType : int32_t { Personific, Realism, Cartoon, Lenght };

/// For callers that need a JSON object with an image. The clients in this file don't use it.
struct Data {
    std::string image;
};
BOOST_DESCRIBE_STRUCT(Data, (), (image))

/// Base class for clients of photo services that offer several styles of faces, see StyleType.
template <typename T>
class MultistyleNetworkPTABase : public NetworkPTA<T> {
public:
    enum class StyleSenderType : int64_t { PerFemale, PerMale, ReaFemale, ReaMale, CarFemale, CarMale };

    /// Callers may store their own data here. This class doesn't use it.
    std::string BlendShape;

    /// Reads the generated face from the response, and logs the outcome.
    void ParseDownload(const std::string& resultBytes) override {
        PhotoToAvatar::ParseDownload(resultBytes);
        if (this->Error)
            engine::LogInfo("存在传输错误{0}", *this->Error);
        else
            engine::LogInfo("PTA节点结果：{0}", this->Message);
    }
};

/// The photo client that the application itself uses. It sends photos to a test server until
/// NodeInfoDataManager::InitIvraUrl() sets the real address, which contains a token.
class MultistyleNetworkPTA : public MultistyleNetworkPTABase<MultistyleNetworkPTA> {
public:
    struct PostData {
        std::string appid = "123123123";
        int64_t logid = 10000000;
        std::string format = "json";
        /// The GenderType as a number.
        std::string from;
        /// Signature of the request.
        std::string cmdid;
        /// Time of the request in Unix seconds, in spite of the field's name.
        std::string clientip;
        /// A DataImage as JSON, encoded as Base64.
        std::string data;
        BOOST_DESCRIBE_CLASS(PostData, (), (appid, logid, format, from, cmdid, clientip, data), (), ())
    };
    struct DataImage {
        std::string image, gender;
        BOOST_DESCRIBE_CLASS(DataImage, (), (image, gender), (), ())
    };

    void SetGenderStyle(GenderType gender);
    void SetImageDataBase64(std::string pngDataBase64) override;

    using PhotoToAvatar::GenerateFaceByBase64;
    using PhotoToAvatar::GenerateFaceByBytes;
    using PhotoToAvatar::GenerateFaceByPath;
    engine::Task<> GenerateFaceByBase64(GenderType gender, std::string pngDataBase64);
    engine::Task<> GenerateFaceByBytes(GenderType gender, std::string pngDataBytes);
    engine::Task<> GenerateFaceByPath(GenderType gender, std::string pngPath);

private:
    friend InnerClassSingleton;
    MultistyleNetworkPTA();

    /// The gender as the service expects it in DataImage and in PostData. Empty until SetGenderStyle().
    std::string m_gender, m_genderNumber;
};

/// A photo client for the same service as MultistyleNetworkPTA. It sends other fields, among them a signature
/// that is computed with a secret salt.
class NormalNetworkPTA : public NetworkPTA<NormalNetworkPTA> {
public:
    struct PostData {
        std::string app_id = "1";
        std::string gender, img, sign;
        std::string uid = "123456";
        int64_t timestamp = 0;
        BOOST_DESCRIBE_CLASS(PostData, (), (app_id, gender, img, sign, uid, timestamp), (), ())
    };

    void SetGender(GenderType gender);
    void SetImageDataBase64(std::string pngDataBase64) override;
    void ParseDownload(const std::string& resultBytes) override;

private:
    friend InnerClassSingleton;
    NormalNetworkPTA();

    std::string m_gender;
};

namespace Test {

/// A photo client for development. It sends unsigned requests for one of six styles, three for each gender.
class MultistyleNetworkPTA : public MultistyleNetworkPTABase<MultistyleNetworkPTA> {
public:
    struct PostData {
        std::string img, gender;
        StyleSenderType style{};
        BOOST_DESCRIBE_CLASS(PostData, (), (img, gender, style), (), ())
    };

    void SetGenderStyle(GenderType gender, StyleType style);
    void SetImageDataBase64(std::string pngDataBase64) override;

private:
    friend InnerClassSingleton;
    MultistyleNetworkPTA();

    std::string m_gender;
    StyleSenderType m_style{};
};

}  // namespace Test

}  // namespace LOM::Ivra
