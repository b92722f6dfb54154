// Converts one Chinese text to speech, or writes a sound file for each of many texts.

#include <espeak-ng/speak_lib.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <sstream>
#include <stdexcept>

#include "outside/server/speech/Samples.h"

using namespace outside::speech;

namespace {

constexpr char Help[] =
    R"(ostrel-speaker VOICE SPEED PITCH VOLUME < TEXT
ostrel-speaker --prompts FILE FOLDER

The first form writes a line "SECONDS SOUND" for each sound of the speech, with the time at which it begins, an
empty line, and the 16-bit samples, 16,000 a second. VOICE is "woman" or "man"; SPEED counts words a minute (175 is
usual), PITCH goes from 0 to 100, VOLUME to 200. The second form reads lines "KEY TEXT" and writes each text to the
WAV file FOLDER/KEY.wav.
)";

/// Seconds after which this program is killed, so that its caller doesn't wait for ever. No text takes that
/// long.
constexpr unsigned Timeout = 20;

/// A spoken text. `sounds`: a line "SECONDS SOUND" for each sound (see Help).
struct Speech {
    std::ostringstream sounds;
    Samples samples;
};

/// Adds a part of the speech to the Speech to which `user_data` points. espeak-ng calls this function several
/// times for each text.
int CollectSpeech(short* samples, int count, espeak_EVENT* events) {
    auto& speech = *static_cast<Speech*>(events->user_data);
    // The last call has no samples.
    if (samples) speech.samples.insert(speech.samples.end(), samples, samples + count);

    for (const espeak_EVENT* event = events; event->type != espeakEVENT_LIST_TERMINATED; ++event) {
        if (event->type != espeakEVENT_PHONEME) continue;
        // Long names fill the whole array, without a zero at the end.
        const std::string name(event->id.string, strnlen(event->id.string, sizeof event->id.string));
        const double seconds = event->audio_position / 1000.0;
        if (!name.empty()) speech.sounds << seconds << ' ' << name << '\n';
    }

    constexpr int Continue = 0;
    return Continue;
}

class Speaker {
public:
    explicit Speaker(bool woman)
        : m_rate(espeak_Initialize(AUDIO_OUTPUT_SYNCHRONOUS, /*buflength=*/0, /*path=*/nullptr,
                                   espeakINITIALIZE_PHONEME_EVENTS)) {
        // Use the pinyin voice. For Chinese texts, the voice "cmn" only says names of letters.
        if (m_rate <= 0 || espeak_SetVoiceByName(woman ? "cmn-latn-pinyin+f3" : "cmn-latn-pinyin") != EE_OK)
            throw std::runtime_error("espeak-ng has no Chinese voice");
        espeak_SetSynthCallback(CollectSpeech);
    }
    ~Speaker() { espeak_Terminate(); }

    void Set(espeak_PARAMETER what, int value) { espeak_SetParameter(what, value, /*relative=*/0); }

    Speech Synthesise(const std::string& text) {
        Speech speech;
        espeak_Synth(text.c_str(), text.size() + 1, /*position=*/0, POS_CHARACTER, /*end_position=*/0,
                     espeakCHARS_UTF8, /*unique_identifier=*/nullptr, /*user_data=*/&speech);
        espeak_Synchronize();
        speech.samples = Resample(speech.samples, m_rate, Rate);
        return speech;
    }

private:
    /// Samples per second of the sound that espeak-ng returns.
    int m_rate;
};

/// Speaks the text from the standard input. `arguments`: VOICE, SPEED, PITCH and VOLUME (see Help).
void SynthesiseInput(char** arguments) {
    Speaker speaker(arguments[0] == std::string("woman"));
    speaker.Set(espeakRATE, std::atoi(arguments[1]));
    speaker.Set(espeakPITCH, std::atoi(arguments[2]));
    speaker.Set(espeakVOLUME, std::atoi(arguments[3]));
    const Speech speech = speaker.Synthesise(std::string(std::istreambuf_iterator<char>(std::cin), {}));
    std::cout << speech.sounds.str() << '\n' << ToBytes(speech.samples) << std::flush;
}

/// Writes a WAV file for each line "KEY TEXT" in `file`.
void SynthesisePrompts(const std::string& file, const std::filesystem::path& folder) {
    Speaker speaker(/*woman=*/true);
    std::ifstream prompts(file);
    std::string key, text;
    while (prompts >> key && std::getline(prompts, text)) {
        const std::filesystem::path sound = folder / (key + ".wav");
        std::filesystem::create_directories(sound.parent_path());
        std::ofstream(sound, std::ios::binary) << ToWav(speaker.Synthesise(text).samples);
    }
}

}  // namespace

int main(int count, char** arguments) {
    const bool writesPrompts = count == 4 && arguments[1] == std::string("--prompts");
    if (!writesPrompts && count != 5) {
        std::cerr << Help;
        return 2;
    }
    alarm(Timeout);
    try {
        if (writesPrompts)
            SynthesisePrompts(arguments[2], arguments[3]);
        else
            SynthesiseInput(arguments + 1);
    } catch (const std::exception& error) {
        std::cerr << "ostrel-speaker: " << error.what() << std::endl;
        return 1;
    }
    return 0;
}
