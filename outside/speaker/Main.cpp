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

struct Speech {
    std::ostringstream sounds;
    Samples samples;
};

int CollectSpeech(short* samples, int count, espeak_EVENT* events) {
    auto& speech = *static_cast<Speech*>(events->user_data);
    if (samples) speech.samples.insert(speech.samples.end(), samples, samples + count);
    for (; events->type != espeakEVENT_LIST_TERMINATED; ++events) {
        if (events->type != espeakEVENT_PHONEME) continue;
        const std::string name(events->id.string, strnlen(events->id.string, sizeof events->id.string));
        if (!name.empty()) speech.sounds << events->audio_position / 1000.0 << ' ' << name << '\n';
    }
    return 0;
}

class Speaker {
public:
    explicit Speaker(bool woman)
        : m_rate(espeak_Initialize(AUDIO_OUTPUT_SYNCHRONOUS, 0, nullptr, espeakINITIALIZE_PHONEME_EVENTS)) {
        // Use the pinyin voice. For Chinese texts, the voice "cmn" only says names of letters.
        if (m_rate <= 0 || espeak_SetVoiceByName(woman ? "cmn-latn-pinyin+f3" : "cmn-latn-pinyin") != EE_OK)
            throw std::runtime_error("espeak-ng has no Chinese voice");
        espeak_SetSynthCallback(CollectSpeech);
    }
    ~Speaker() { espeak_Terminate(); }

    void Set(espeak_PARAMETER what, int value) { espeak_SetParameter(what, value, 0); }

    Speech Synthesise(const std::string& text) {
        Speech speech;
        espeak_Synth(text.c_str(), text.size() + 1, 0, POS_CHARACTER, 0, espeakCHARS_UTF8, nullptr, &speech);
        espeak_Synchronize();
        speech.samples = Resample(speech.samples, m_rate, Rate);
        return speech;
    }

private:
    int m_rate;
};

void SynthesiseInput(char** arguments) {
    Speaker speaker(arguments[0] == std::string("woman"));
    speaker.Set(espeakRATE, std::atoi(arguments[1]));
    speaker.Set(espeakPITCH, std::atoi(arguments[2]));
    speaker.Set(espeakVOLUME, std::atoi(arguments[3]));
    const Speech speech = speaker.Synthesise(std::string(std::istreambuf_iterator<char>(std::cin), {}));
    std::cout << speech.sounds.str() << '\n' << ToBytes(speech.samples) << std::flush;
}

void SynthesisePrompts(const std::string& file, const std::filesystem::path& folder) {
    Speaker speaker(true);
    std::ifstream prompts(file);
    for (std::string key, text; prompts >> key && std::getline(prompts, text);) {
        const std::filesystem::path sound = folder / (key + ".wav");
        std::filesystem::create_directories(sound.parent_path());
        std::ofstream(sound, std::ios::binary) << ToWav(speaker.Synthesise(text).samples);
    }
}

}  // namespace

int main(int count, char** arguments) {
    const bool prompts = count == 4 && arguments[1] == std::string("--prompts");
    if (!prompts && count != 5) {
        std::cerr << Help;
        return 2;
    }
    alarm(Timeout);
    try {
        prompts ? SynthesisePrompts(arguments[2], arguments[3]) : SynthesiseInput(arguments + 1);
    } catch (const std::exception& error) {
        std::cerr << "ostrel-speaker: " << error.what() << std::endl;
        return 1;
    }
    return 0;
}
