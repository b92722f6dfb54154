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

/// Converts a value from 0 to 15 to another scale: 0 becomes `least`, 5 `normal` and 15 `most`.
double Scale(int value, double least, double normal, double most) {
    const double clamped = std::clamp(value, 0, 15);
    if (clamped < 5) return least + (normal - least) * clamped / 5;
    return normal + (most - normal) * (clamped - 5) / 10;
}

// ---- Chinese, spoken by another program

/// Returns an unnamed file with this text, which a program can read from the start. Throws if that fails.
int OpenWithText(const std::string& text) {
    const int file = memfd_create("text", MFD_CLOEXEC);
    const bool isReady = file >= 0 &&
                         write(file, text.data(), text.size()) == static_cast<ssize_t>(text.size()) &&
                         lseek(file, 0, SEEK_SET) == 0;
    if (isReady) return file;
    close(file);
    throw std::runtime_error("can't pass a text to ostrel-speaker");
}

/// Reads from a pipe until nobody has its other end open.
std::string ReadAll(int readEnd) {
    std::string output;
    char piece[1 << 16];
    ssize_t size = read(readEnd, piece, sizeof piece);
    while (size > 0) {
        output.append(piece, static_cast<size_t>(size));
        size = read(readEnd, piece, sizeof piece);
    }
    return output;
}

/// Runs a program with `input` as its standard input, and returns its output. Don't pass a user's text in
/// `arguments`, since everybody on the machine can read a program's arguments.
std::string Run(const std::vector<std::string>& arguments, const std::string& input) {
    // Pass the input in an unnamed file instead of a pipe. The file takes it all at once, so the two programs
    // never wait for each other.
    const int inputFile = OpenWithText(input);
    int outputPipe[2];
    const bool hasPipe = pipe2(outputPipe, O_CLOEXEC) == 0;
    if (!hasPipe) {
        close(inputFile);
        throw std::runtime_error("can't pass a text to ostrel-speaker");
    }
    const int readEnd = outputPipe[0], writeEnd = outputPipe[1];

    // posix_spawn() wants a list that ends with null. It doesn't change the arguments, though their type
    // isn't const.
    std::vector<char*> argumentList;
    for (const std::string& argument : arguments) argumentList.push_back(const_cast<char*>(argument.c_str()));
    argumentList.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, inputFile, STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, writeEnd, STDOUT_FILENO);
    // Close the server's connections in the new program. Otherwise they'd stay open until it ends.
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    pid_t program = 0;
    const bool hasStarted = posix_spawn(&program, argumentList[0], &files, /*attributes=*/nullptr,
                                        argumentList.data(), environ) == 0;
    posix_spawn_file_actions_destroy(&files);
    close(inputFile);
    // Otherwise, ReadAll() would never end.
    close(writeEnd);

    std::string output = hasStarted ? ReadAll(readEnd) : "";
    close(readEnd);

    // A program that couldn't be started counts as failed.
    int status = 1;
    if (hasStarted) waitpid(program, &status, 0);
    if (status != 0) throw std::runtime_error("ostrel-speaker has failed or could not be started");
    return output;
}

/// Speaks a text with the program ostrel-speaker (see outside/speaker).
Speech SynthesiseChinese(const std::string& text, const SynthesisOptions& options) {
    const auto toText = [](double value) { return std::to_string(std::lround(value)); };
    const std::string voice = options.woman ? "woman" : "man";
    // Scale() gets the results for the lowest, the normal and the highest value.
    const std::string wordsPerMinute = toText(Scale(options.speed, 90, 175, 400));
    const std::string pitch = toText(Scale(options.pitch, 0, 50, 100));
    const std::string volume = toText(Scale(options.volume, 0, 100, 200));
    const std::string output = Run({SPEAKER, voice, wordsPerMinute, pitch, volume}, text);

    // The output has a line with time and name for each phoneme, an empty line, and then the samples.
    const size_t emptyLine = output.starts_with('\n') ? 0 : output.find("\n\n") + 1;
    Speech speech{.chinese = true};
    std::istringstream phonemes(output.substr(0, emptyLine));
    Speech::Phoneme phoneme;
    while (phonemes >> phoneme.start >> phoneme.name) speech.phonemes.push_back(phoneme);
    speech.samples = FromBytes(std::string_view(output).substr(emptyLine + 1));
    return speech;
}

// ---- English

/// Removes or replaces all characters that aren't ASCII, because the English speech library reads each byte
/// as a character.
std::string ToAscii(const std::string& text) {
    std::string plain;
    for (size_t i = 0; i < text.size(); ++i) {
        const auto byte = static_cast<unsigned char>(text[i]);
        const bool isAscii = byte < 0x80, startsOtherCharacter = byte >= 0xC0;
        // Only the first byte of another character is replaced, and its other bytes are left out.
        if (text.compare(i, 3, "’") == 0)
            plain += '\'';
        else if (startsOtherCharacter)
            plain += ' ';
        else if (isAscii && byte != 0)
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

/// The voices of the English speech library.
struct EnglishVoices {
    EnglishVoices() {
        flite_init();
        man = register_cmu_us_rms(nullptr);
        woman = register_cmu_us_slt(nullptr);
    }

    cst_voice *man, *woman;
};

/// Speaks a text with the English speech library. Returns no sound if the text has no letters or digits.
Speech SynthesiseEnglish(const std::string& text, const SynthesisOptions& options) {
    Speech speech;
    const std::string plain = ToAscii(text);
    const bool canBeSpoken =
        std::any_of(plain.begin(), plain.end(), [](unsigned char c) { return std::isalnum(c); });
    if (!canBeSpoken) return speech;

    // Load the voices at the first call.
    static const EnglishVoices voices;
    cst_voice* const voice = options.woman ? voices.woman : voices.man;
    // Scale() gets the results for the lowest, the normal and the highest value. A fast speech has short
    // sounds. "f0_shift" is a factor for the pitch.
    feat_set_float(voice->features, "duration_stretch", static_cast<float>(Scale(options.speed, 2, 1, 0.5)));
    feat_set_float(voice->features, "f0_shift", static_cast<float>(Scale(options.pitch, 0.7, 1, 1.4)));
    cst_utterance* said = flite_synth_text(plain.c_str(), voice);
    if (!said) throw std::runtime_error("flite can't speak an English text");

    // The library only stores when each phoneme ends. The next one starts then.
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

    const double gain = Scale(options.volume, 0, 1, 2);
    for (int16_t& sample : speech.samples)
        sample = static_cast<int16_t>(std::clamp(sample * gain, -32768.0, 32767.0));
    return speech;
}

}  // namespace

bool IsChinese(std::string_view text) {
    // In UTF-8, the characters from U+4000 to U+9FFF begin with a byte from E4 to E9.
    return std::any_of(text.begin(), text.end(), [](char c) { return c >= '\xE4' && c <= '\xE9'; });
}

Speech Synthesise(const std::string& text, const SynthesisOptions& options) {
    Speech speech = IsChinese(text) ? SynthesiseChinese(text, options) : SynthesiseEnglish(text, options);
    if (speech.samples.empty()) return speech;
    // Add silence for the time in which the face closes its mouth.
    constexpr double RestSeconds = 0.2;
    const char* const silence = speech.chinese ? "_" : "pau";
    speech.phonemes.push_back({speech.Duration(), silence});
    speech.samples.resize(speech.samples.size() + static_cast<size_t>(RestSeconds * Rate));
    return speech;
}

}  // namespace outside::speech
