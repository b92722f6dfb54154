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

/// Converts a value from 0 to 15 to another scale: 0 becomes `slow`, 5 `usual` and 15 `fast`.
double Scale(int value, double slow, double usual, double fast) {
    const double place = std::clamp(value, 0, 15);
    return place < 5 ? slow + (usual - slow) * place / 5 : usual + (fast - usual) * (place - 5) / 10;
}

// ---- Chinese, spoken by another program

/// Runs a program with `input` as its standard input, and returns its output. Don't pass a user's text in
/// `arguments`, since everybody on the machine can read a program's arguments.
std::string Run(const std::vector<std::string>& arguments, const std::string& input) {
    // Pass the input in an unnamed file instead of a pipe. The file takes it all at once, so the two programs
    // never wait for each other.
    const int text = memfd_create("text", MFD_CLOEXEC);
    int output[2];
    if (text < 0 || write(text, input.data(), input.size()) != static_cast<ssize_t>(input.size()) ||
        lseek(text, 0, SEEK_SET) != 0 || pipe2(output, O_CLOEXEC) != 0) {
        close(text);
        throw std::runtime_error("can't pass a text to ostrel-speaker");
    }
    std::vector<char*> words;
    for (const std::string& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
    words.push_back(nullptr);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, text, STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, output[1], STDOUT_FILENO);
    // Close the server's connections in the new program. Otherwise they'd stay open until it ends.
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
    if (status != 0) throw std::runtime_error("ostrel-speaker has failed or could not be started");
    return written;
}

Speech SynthesiseChinese(const std::string& text, const SynthesisOptions& options) {
    const auto number = [](double value) { return std::to_string(std::lround(value)); };
    const std::string written =
        Run({SPEAKER, options.woman ? "woman" : "man", number(Scale(options.speed, 90, 175, 400)),
             number(Scale(options.pitch, 0, 50, 100)), number(Scale(options.volume, 0, 100, 200))},
            text);
    Speech speech{.chinese = true};
    const size_t end = written.starts_with('\n') ? 0 : written.find("\n\n") + 1;
    std::istringstream sounds(written.substr(0, end));
    for (Speech::Phoneme phoneme; sounds >> phoneme.start >> phoneme.name;)
        speech.phonemes.push_back(phoneme);
    speech.samples = FromBytes(std::string_view(written).substr(end + 1));
    return speech;
}

// ---- English

/// Removes or replaces all characters that aren't ASCII, because the English speech library reads each byte
/// as a character.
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

/// Removes the pause at the start of an English speech, so that listeners don't have to wait.
void CutSilentStart(Speech& speech) {
    if (speech.phonemes.size() < 2 || speech.phonemes.front().name != "pau") return;
    speech.phonemes.erase(speech.phonemes.begin());
    const double silence = speech.phonemes.front().start;
    for (Speech::Phoneme& phoneme : speech.phonemes) phoneme.start -= silence;
    const auto count = std::min(static_cast<size_t>(silence * Rate), speech.samples.size());
    speech.samples.erase(speech.samples.begin(), speech.samples.begin() + static_cast<ptrdiff_t>(count));
}

Speech SynthesiseEnglish(const std::string& text, const SynthesisOptions& options) {
    Speech speech;
    const std::string plain = ToAscii(text);
    if (std::none_of(plain.begin(), plain.end(), [](unsigned char c) { return std::isalnum(c); }))
        return speech;
    static cst_voice* const voices[] = {(flite_init(), register_cmu_us_rms(nullptr)),
                                        register_cmu_us_slt(nullptr)};
    cst_voice* voice = voices[options.woman];
    feat_set_float(voice->features, "duration_stretch", static_cast<float>(Scale(options.speed, 2, 1, 0.5)));
    feat_set_float(voice->features, "f0_shift", static_cast<float>(Scale(options.pitch, 0.7, 1, 1.4)));
    cst_utterance* said = flite_synth_text(plain.c_str(), voice);
    if (!said) throw std::runtime_error("flite can't speak an English text");
    double start = 0;
    for (cst_item* sound = relation_head(utt_relation(said, "Segment")); sound; sound = item_next(sound)) {
        speech.phonemes.push_back({start, item_feat_string(sound, "name")});
        start = item_feat_float(sound, "end");
    }
    const cst_wave* wave = utt_wave(said);
    speech.samples =
        Resample({wave->samples, static_cast<size_t>(wave->num_samples)}, wave->sample_rate, Rate);
    delete_utterance(said);
    CutSilentStart(speech);
    const double loud = Scale(options.volume, 0, 1, 2);
    for (int16_t& sample : speech.samples)
        sample = static_cast<int16_t>(std::clamp(sample * loud, -32768.0, 32767.0));
    return speech;
}

}  // namespace

bool IsChinese(std::string_view text) {
    return std::any_of(text.begin(), text.end(), [](char c) { return c >= '\xE4' && c <= '\xE9'; });
}

Speech Synthesise(const std::string& text, const SynthesisOptions& options) {
    Speech speech = IsChinese(text) ? SynthesiseChinese(text, options) : SynthesiseEnglish(text, options);
    if (speech.samples.empty()) return speech;
    // Add silence for the time in which the face closes its mouth.
    constexpr double Rest = 0.2;
    speech.phonemes.push_back({speech.Duration(), speech.chinese ? "_" : "pau"});
    speech.samples.resize(speech.samples.size() + static_cast<size_t>(Rest * Rate));
    return speech;
}

}  // namespace outside::speech
