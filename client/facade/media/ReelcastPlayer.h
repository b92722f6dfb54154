#pragma once

#include <optional>
#include <string>

#include "client/facade/NetworkObject.h"
#include "client/facade/media/FilmScreen.h"
#include "engine/base/JsonData.h"

inline namespace OwnSymbols {

/// Holds the address of a stream, and raises an event when it changes.
class ChangeMonitor {
public:
    engine::Event<const ChangeMonitor&> onStreamingUrlChanged;

    const std::string& streamingUrl() const { return m_url; }
    /// Stores the address of the stream to play. If it's a new one, tells the handlers of
    /// `onStreamingUrlChanged`.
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
    /// Plays a film or stream from the beginning. Throws an InvalidArgumentError for forbidden addresses.
    void PlayMovie(const std::string& address);

    BOOST_DESCRIBE_CLASS(MovieTexture, (FilmScreen), (), (), ())
};

/// The video screen of a hall, such as a theatre. It shows one of several streams, which differ in view,
/// sound and resolution. The server sends their addresses in a variable that belongs to the hall.
class ReelcastPlayer : public NetworkObject {
public:
    /// The instance that was created last.
    inline static engine::Ref<ReelcastPlayer> Instance;

    ChangeMonitor change;
    std::string StreamUrlsJsonStr;

    /// Returns whether the list of streams has arrived.
    bool UrlsReady() const { return streamingUrls.has_value(); }
    /// Reads the list of streams from `varPool`, the hall's variables. The client doesn't call this function:
    /// scripts must call it when they receive the variables from the server.
    void ReceiveVarPool(const CoreObject::VarPoolRecord& varPool, uint64_t timeStamp) override;
    /// Switches to the stream for these settings. If there is none, loads the current stream again. If the
    /// stream can't be played, goes back to the last stream that worked.
    void SwitchStreamingUrl(StreamViewMode view, StreamAudioMode audio, StreamResolutionMode resolution);
    /// Plays the stream whose address `change` holds. If that fails several times, goes back to the last
    /// stream that worked.
    engine::Task<> TryLoadStreamUrl();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(ReelcastPlayer, (NetworkObject), (), (), ())

private:
    engine::Task<bool> LoadStream(std::string address);

    engine::Ref<MovieTexture> m_movie;
    /// Address of the last stream that could be played.
    std::string m_playedAddress;
    /// The server's list of streams: addresses by view, sound and resolution.
    std::optional<engine::JsonData> streamingUrls;
    engine::TaskHandle m_loading;
};

}  // namespace Telvo::VR::Vask::Conference
