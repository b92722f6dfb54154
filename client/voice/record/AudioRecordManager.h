#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "client/framework/Singleton.h"
#include "client/voice/record/AudioRecord.h"

namespace Telvo::Zuzi::QEL::Rtc {

/// Who wants the microphone at the moment: bits of one number.
enum class RecordSourceType : int32_t {
    RecordTypeWakeup = 1,
    RecordTypeAssistantUI = 2,
    RecordTypeRtcNearby = 4,
    RecordTypeRtcCall = 8,
    RecordTypeOneWord = 16,
    RecordTypeAudioMsg = 32,
    RecordTypeAssistantTalk = 64,
};
BOOST_DESCRIBE_ENUM(RecordSourceType, RecordTypeWakeup, RecordTypeAssistantUI, RecordTypeRtcNearby,
                    RecordTypeRtcCall, RecordTypeOneWord, RecordTypeAudioMsg, RecordTypeAssistantTalk)

/// Whom sound is for. Frames are 10 ms of 16-bit samples, little-endian, one channel: 960 bytes at 48 kHz for
/// voice rooms, 320 bytes at 16 kHz for all others.
enum class RecordDataType : int32_t {
    RecordTypeWakeup = 1,
    RecordTypeAssistant = 2,
    RecordTypeRtc = 3,
    RecordTypeOneWord = 4,
    RecordTypeAudioMsg = 5,
};

/// The one microphone of the application, for all who listen to it.
///
///     manager->Subscribe(RecordDataType::RecordTypeRtc, {this, &Talk::Send});
///     manager->StartRecord(RecordSourceType::RecordTypeRtcCall);
///
/// It is open while anybody wants it. Then every subscriber gets every frame, but only those whose turn it is
/// get the sound; the others get as much silence. A call comes before everything, a voice message before all
/// else; talking to somebody comes before being overheard.
class AudioRecordManager : public VR::SingletonDontDestroy<AudioRecordManager> {
public:
    static constexpr int32_t SAMPLE_RATE_48K = 48000, SAMPLE_COUNT_48K = 480;
    static constexpr int32_t SAMPLE_RATE_16K = 16000, SAMPLE_COUNT_16K = 160;

    /// Valid during the call, and shared by all.
    using Listener = engine::Delegate<void(std::span<const uint8_t> frame)>;

    class RingBuf;

    void StartRecord(RecordSourceType type);
    void StopRecord(RecordSourceType type);
    /// Somebody wants the microphone, and there is none. One that comes is open within a second.
    bool IsMissing() const { return _record && _record->IsMissing(); }
    /// Also false while somebody wants it and it refuses, as when another program has it.
    static bool HasMicrophone() { return !engine::Microphone::Devices().empty() && !Instance()->IsMissing(); }

    /// Opens nothing by itself. An error of one listener is logged once and concerns nobody else.
    void Subscribe(RecordDataType type, Listener listener);
    void Unsubscribe(RecordDataType type, const Listener& listener);

    AudioRecordManager();
    ~AudioRecordManager() override;
    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(AudioRecordManager, (VR::SingletonDontDestroy<AudioRecordManager>), (), (), ())

private:
    struct Entry {
        Listener listener;
        bool failed = false;
    };
    using Group = std::vector<Entry>;

    Group& GroupOf(RecordDataType type) { return _callbacks.at(static_cast<size_t>(type)); }
    void OnAudioData(std::span<const uint8_t> data);
    void HandOut();
    static void Tell(Group& group, std::span<const uint8_t> frame);

    std::unique_ptr<RingBuf> _stream;
    engine::Ref<AudioRecord> _record;
    bool _startRecord = false;
    int32_t _recordFlags = 0;
    /// By RecordDataType.
    std::array<Group, 6> _callbacks;
    const std::array<uint8_t, SAMPLE_COUNT_48K * 2> _dataMute48k{};
    const std::array<uint8_t, SAMPLE_COUNT_16K * 2> _dataMute16k{};
    std::array<uint8_t, SAMPLE_COUNT_48K * 2> _data48k;
    std::array<uint8_t, SAMPLE_COUNT_16K * 2> _data16k;
};

/// The last bytes of a stream that haven't been read; when it is full, the oldest go.
class AudioRecordManager::RingBuf {
public:
    static constexpr int32_t DEFAULT_CAPACITY = 1 << 20;

    explicit RingBuf(int32_t capacity = 0);

    int32_t DataLen() const { return static_cast<int32_t>(_dataLen); }
    void Write(std::span<const uint8_t> data);
    /// How many bytes there were for it.
    int32_t Read(std::span<uint8_t> data);

private:
    std::vector<uint8_t> _buf;
    size_t _readPos = 0, _dataLen = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc
