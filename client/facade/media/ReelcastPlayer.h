#pragma once

#include <optional>
#include <string>

#include "client/facade/NetworkObject.h"
#include "client/facade/media/FilmScreen.h"
#include "engine/base/JsonData.h"

inline namespace OwnSymbols {

/// Holds an address, and says when it becomes another one.
class ChangeMonitor {
public:
    engine::Event<const ChangeMonitor&> onStreamingUrlChanged;

    const std::string& streamingUrl() const { return m_url; }
    void SetStreamingUrl(const std::string& value);

private:
    std::string m_url;
};

}  // namespace OwnSymbols

namespace Telvo::VR::Vask::Conference {

enum class StreamViewMode : int32_t { CONFERNECE = 0, SINGLE };
enum class StreamAudioMode : int32_t { ORIGINAL = 0, HEADSET, SPEAKER };
enum class StreamResolutionMode : int32_t { HIGH360 = 0, MEDIUM360, LOW360, COMBINED };

/// Shows a film or stream on its own object.
class MovieTexture : public FilmScreen {
public:
    const std::string& FileName() const { return url; }
    /// Plays it from its beginning. Throws an InvalidArgumentError for an address that may not be played.
    void LoadMovie(const std::string& address);

    BOOST_DESCRIBE_CLASS(MovieTexture, (FilmScreen), (), (), ())
};

/// The screen of a hall: shows one of the streams that the hall's object in the world names, by view, sound
/// and size.
class ReelcastPlayer : public NetworkObject {
public:
    /// The last one made.
    inline static engine::Ref<ReelcastPlayer> Instance;

    ChangeMonitor change;
    std::string StreamUrlsJsonStr;

    /// The streams are known.
    bool UrlsReady() const { return streamingUrls.has_value(); }
    /// Whoever gets the hall's variables hands them on.
    void ReceiveVarPool(const CoreObject::VarPoolRecord& varPool, uint64_t timeStamp) override;
    /// A stream that isn't among them changes nothing but loads the present one anew. After one that can't be
    /// played the one before is back.
    void SwitchStreamingUrl(StreamViewMode view, StreamAudioMode audio, StreamResolutionMode resolution);
    engine::Task<> TryLoadStreamUrl();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(ReelcastPlayer, (NetworkObject), (), (), ())

private:
    /// Whether it plays, once that is known.
    engine::Task<bool> LoadStream(std::string address);

    engine::Ref<MovieTexture> m_movie;
    /// The last one that played.
    std::string m_played;
    std::optional<engine::JsonData> streamingUrls;
    int retryTimes = 2;
    engine::TaskHandle m_loading;
};

}  // namespace Telvo::VR::Vask::Conference
