#pragma once

#include "client/avatar/clients/NetworkPTA.h"
#include "engine/base/Log.h"

namespace LOM::Ivra {

enum class StyleType : int32_t { Personific, Realism, Cartoon, Lenght };

/// For callers that map JSON onto it.
struct Data {
    std::string image;
};
BOOST_DESCRIBE_STRUCT(Data, (), (image))

/// What the clients of services with several styles share.
template <typename T>
class MultistyleNetworkPTABase : public NetworkPTA<T> {
public:
    enum class StyleSenderType : int64_t { PerFemale, PerMale, ReaFemale, ReaMale, CarFemale, CarMale };

    /// For callers; nothing here uses it.
    std::string BlendShape;

    void ParseDownload(const std::string& resultBytes) override {
        PhotoToAvatar::ParseDownload(resultBytes);
        if (this->Error)
            engine::LogInfo("存在传输错误{0}", *this->Error);
        else
            engine::LogInfo("PTA节点结果：{0}", this->Message);
    }
};

/// The application's own. Whoever has the capability token sets the address first.
class MultistyleNetworkPTA : public MultistyleNetworkPTABase<MultistyleNetworkPTA> {
public:
    struct PostData {
        std::string appid = "123123123";
        int64_t logid = 10000000;
        std::string format = "json";
        /// The gender's number.
        std::string from;
        /// The signature.
        std::string cmdid;
        /// The time, in spite of its name.
        std::string clientip;
        /// A DataImage, in Base64.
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

    PostData m_pData;
    DataImage mDataImage;
};

/// Speaks the second form of request, which a salt signs.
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

    PostData m_pData;
};

namespace Test {

/// For development: asks for one of six styles, unsigned.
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

    PostData m_pData;
};

}  // namespace Test

}  // namespace LOM::Ivra
