#include "tests/client/voice/FakeRooms.h"

using namespace Telvo::Zuzi::QEL::Rtc::Core::Adapter;

#define EACH_ROOM_FUNCTION(LIBRARY, NEAR, PHONE, BG, LIVE) \
    RTC_LIBRARY_FUNCTIONS(LIBRARY)                         \
    NEAR_ROOM_FUNCTIONS(NEAR) PHONE_ROOM_FUNCTIONS(PHONE) BG_ROOM_FUNCTIONS(BG) LIVE_ROOM_FUNCTIONS(LIVE)

FakeRooms::FakeRooms() {
    s_now = this;
#define INSTALL_LIBRARY(entry, function) Install<RtcAdapter::entry>(#function);
#define INSTALL_NEAR(entry, function) Install<NearRoomAdapter::entry>(#function);
#define INSTALL_PHONE(entry, function) Install<PhoneRoomAdapter::entry>(#function);
#define INSTALL_BG(entry, function) Install<BGRoomAdapter::entry>(#function);
#define INSTALL_LIVE(entry, function) Install<LiveRoomAdapter::entry>(#function);
    EACH_ROOM_FUNCTION(INSTALL_LIBRARY, INSTALL_NEAR, INSTALL_PHONE, INSTALL_BG, INSTALL_LIVE)
}

FakeRooms::~FakeRooms() {
#define RESTORE_LIBRARY(entry, function) RtcAdapter::entry = nullptr;
#define RESTORE_NEAR(entry, function) NearRoomAdapter::entry = nullptr;
#define RESTORE_PHONE(entry, function) PhoneRoomAdapter::entry = nullptr;
#define RESTORE_BG(entry, function) BGRoomAdapter::entry = nullptr;
#define RESTORE_LIVE(entry, function) LiveRoomAdapter::entry = nullptr;
    EACH_ROOM_FUNCTION(RESTORE_LIBRARY, RESTORE_NEAR, RESTORE_PHONE, RESTORE_BG, RESTORE_LIVE)
    s_now = nullptr;
}

void FakeRooms::Note(const std::string& line) {
    ++m_counts[m_last];
    m_latestCalls[m_last] = line;
    if (m_last.ends_with("_audio_sample") || m_last.ends_with("_update_bg_sound") ||
        m_last.ends_with("_publish_stream_position"))
        return;
    m_calls.push_back(line);
}
