#include "outside/server/speech/Voice.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

extern "C" {
#include <flite/flite.h>
cst_voice* register_cmu_us_slt(const char* folder);
cst_voice* register_cmu_us_rms(const char* folder);
}

#include <algorithm>
#include <cctype>
#include <cmath>
#include <sstream>
#include <stdexcept>

namespace outside::speech {

namespace {

/// From `slow` at 0 over `usual` at 5 to `fast` at 15.
double Scale(int value, double slow, double usual, double fast) {
    const double place = std::clamp(value, 0, 15);
    return place < 5 ? slow + (usual - slow) * place / 5 : usual + (fast - usual) * (place - 5) / 10;
}

// ---- Chinese, by a program of its own

/// Runs the program with the text as its input, and gives what it has written. The text is in no argument,
/// where every user of the machine could read it.
std::string Run(const std::vector<std::string>& arguments, const std::string& input) {
    // The input is short; a file without a name takes it whole, so nobody waits for anybody.
    const int text = memfd_create("text", MFD_CLOEXEC);
    int output[2];
    if (text < 0 || write(text, input.data(), input.size()) != static_cast<ssize_t>(input.size()) ||
        lseek(text, 0, SEEK_SET) != 0 || pipe2(output, O_CLOEXEC) != 0) {
        close(text);
        throw std::runtime_error("no pipe to the speaker");
    }
    std::vector<char*> words;
    for (const std::string& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
    words.push_back(nullptr);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, text, STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, output[1], STDOUT_FILENO);
    // Connections that it held would stay open until it ends.
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    pid_t program = 0;
    const bool runs = posix_spawn(&program, words[0], &files, nullptr, words.data(), environ) == 0;
    posix_spawn_file_actions_destroy(&files);
    close(text);
    close(output[1]);
    std::string written;
    char piece[1 << 16];
    for (ssize_t size; runs && (size = read(output[0], piece, sizeof piece)) > 0;)
        written.append(piece, static_cast<size_t>(size));
    close(output[0]);
    int status = 1;
    if (runs) waitpid(program, &status, 0);
    if (status != 0) throw std::runtime_error("the speaker has failed");
    return written;
}

Speech SayChinese(const std::string& text, const Manner& manner) {
    const auto number = [](double value) { return std::to_string(std::lround(value)); };
    const std::string written =
        Run({SPEAKER, manner.woman ? "woman" : "man", number(Scale(manner.speed, 90, 175, 400)),
             number(Scale(manner.pitch, 0, 50, 100)), number(Scale(manner.volume, 0, 100, 200))},
            text);
    Speech speech{.chinese = true};
    const size_t end = written.starts_with('\n') ? 0 : written.find("\n\n") + 1;
    std::istringstream sounds(written.substr(0, end));
    for (Speech::Sound sound; sounds >> sound.start >> sound.name;) speech.sounds.push_back(sound);
    speech.samples = FromBytes(std::string_view(written).substr(end + 1));
    return speech;
}

// ---- English

/// The library reads each byte as a character.
std::string ToAscii(const std::string& text) {
    std::string plain;
    for (size_t i = 0; i < text.size(); ++i) {
        const auto byte = static_cast<unsigned char>(text[i]);
        if (text.compare(i, 3, "’") == 0)
            plain += '\'';
        else if (byte >= 0xC0)
            plain += ' ';
        else if (byte < 0x80 && byte != 0)
            plain += text[i];
    }
    return plain;
}

/// The voice takes a breath that everybody would have to wait for.
void CutSilentStart(Speech& speech) {
    if (speech.sounds.size() < 2 || speech.sounds.front().name != "pau") return;
    speech.sounds.erase(speech.sounds.begin());
    const double silence = speech.sounds.front().start;
    for (Speech::Sound& sound : speech.sounds) sound.start -= silence;
    const auto count = std::min(static_cast<size_t>(silence * Rate), speech.samples.size());
    speech.samples.erase(speech.samples.begin(), speech.samples.begin() + static_cast<ptrdiff_t>(count));
}

Speech SayEnglish(const std::string& text, const Manner& manner) {
    Speech speech;
    const std::string plain = ToAscii(text);
    if (std::none_of(plain.begin(), plain.end(), [](unsigned char c) { return std::isalnum(c); }))
        return speech;
    static cst_voice* const voices[] = {(flite_init(), register_cmu_us_rms(nullptr)),
                                        register_cmu_us_slt(nullptr)};
    cst_voice* voice = voices[manner.woman];
    feat_set_float(voice->features, "duration_stretch", static_cast<float>(Scale(manner.speed, 2, 1, 0.5)));
    feat_set_float(voice->features, "f0_shift", static_cast<float>(Scale(manner.pitch, 0.7, 1, 1.4)));
    cst_utterance* said = flite_synth_text(plain.c_str(), voice);
    if (!said) throw std::runtime_error("the English voice has failed");
    double start = 0;
    for (cst_item* sound = relation_head(utt_relation(said, "Segment")); sound; sound = item_next(sound)) {
        speech.sounds.push_back({start, item_feat_string(sound, "name")});
        start = item_feat_float(sound, "end");
    }
    const cst_wave* wave = utt_wave(said);
    speech.samples =
        Resample({wave->samples, static_cast<size_t>(wave->num_samples)}, wave->sample_rate, Rate);
    delete_utterance(said);
    CutSilentStart(speech);
    const double loud = Scale(manner.volume, 0, 1, 2);
    for (int16_t& sample : speech.samples)
        sample = static_cast<int16_t>(std::clamp(sample * loud, -32768.0, 32767.0));
    return speech;
}

}  // namespace

bool IsChinese(std::string_view text) {
    return std::any_of(text.begin(), text.end(), [](char c) { return c >= '\xE4' && c <= '\xE9'; });
}

Speech Say(const std::string& text, const Manner& manner) {
    Speech speech = IsChinese(text) ? SayChinese(text, manner) : SayEnglish(text, manner);
    if (speech.samples.empty()) return speech;
    // Time to close the mouth.
    constexpr double Rest = 0.2;
    speech.sounds.push_back({speech.Length(), speech.chinese ? "_" : "pau"});
    speech.samples.resize(speech.samples.size() + static_cast<size_t>(Rest * Rate));
    return speech;
}

}  // namespace outside::speech
