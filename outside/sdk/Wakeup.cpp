// Stand-in for the SDK that recognises the wake phrase.

#include <pocketsphinx.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstring>
#include <memory>
#include <vector>

#include "engine/base/Text.h"
#include "engine/device/Java.h"
#include "outside/sdk/Classes.h"
#include "outside/sdk/SdkThread.h"

namespace outside {

namespace {

using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;

/// Error code for the client.
constexpr int32_t NoModel = 1;

/// Ways to say the wake phrase, which is the assistant's name said twice, as phonemes. The model knows
/// English phonemes only. The first entry is how an English speaker reads the name. The others are what the
/// model hears when the name is said in Chinese; they work more often for women's voices than for men's. The
/// thresholds make each entry as easy to trigger as possible without reacting to other talk.
constexpr struct {
    const char *name, *phonemes, *threshold;
} Phrases[] = {{"nollo", "N OW L OW N OW L OW", "1e-10"},
               {"nuoluo", "N UH L AA N UH L AA", "1e-24"},
               {"nuluo", "N UH L UH N UH L UH", "1e-20"}};

/// Looks for the wake phrase in a stream of 16-bit samples, 16,000 per second.
class PhraseDetector {
public:
    /// Loads the acoustic model, which is in the folder after "-hmm", and begins to listen. HasModel()
    /// returns false if that fails.
    PhraseDetector()
        : m_settings(cmd_ln_init(nullptr, ps_args(), TRUE, "-hmm", SPEECH_MODELS "/en-us/en-us", "-logfn",
                                 "/dev/null", nullptr),
                     &cmd_ln_free_r),
          m_decoder(m_settings ? ps_init(m_settings.get()) : nullptr, &ps_free) {
        if (m_decoder && !LoadPhrases()) m_decoder.reset();
        if (!m_decoder) return;

        ps_set_search(m_decoder.get(), "wake");
        ps_start_utt(m_decoder.get());
    }

    bool HasModel() const { return m_decoder != nullptr; }
    /// Adds the next part of the stream. Returns whether the phrase has just been said.
    bool DetectPhrase(const std::string& bytes) {
        m_samples.resize(bytes.size() / sizeof(int16_t));
        std::memcpy(m_samples.data(), bytes.data(), m_samples.size() * sizeof(int16_t));
        ps_process_raw(m_decoder.get(), m_samples.data(), m_samples.size(), /*no_search=*/FALSE,
                       /*full_utt=*/FALSE);
        int32_t score = 0;
        const bool isFound = ps_get_hyp(m_decoder.get(), &score) != nullptr;
        if (!isFound) return false;

        // Begin anew, or the decoder would find the same phrase again.
        ps_end_utt(m_decoder.get());
        ps_start_utt(m_decoder.get());
        return true;
    }

private:
    /// Gives the decoder all ways to say the wake phrase, as a search with the name "wake".
    bool LoadPhrases() {
        std::string list;
        for (const auto& [name, phonemes, threshold] : Phrases) {
            ps_add_word(m_decoder.get(), name, phonemes, /*update=*/TRUE);
            list += engine::Format("{0} /{1}/\n", name, threshold);
        }

        // Put the phrases into a file in memory, because the library accepts several phrases only as a file.
        const int file = memfd_create("phrases", MFD_CLOEXEC);
        const std::string path = engine::Format("/proc/self/fd/{0}", file);
        const bool isWritten = write(file, list.data(), list.size()) == static_cast<ssize_t>(list.size());
        const bool isLoaded = isWritten && ps_set_kws(m_decoder.get(), "wake", path.c_str()) == 0;
        close(file);
        return isLoaded;
    }

    std::unique_ptr<cmd_ln_t, decltype(&cmd_ln_free_r)> m_settings;
    std::unique_ptr<ps_decoder_t, decltype(&ps_free)> m_decoder;
    std::vector<int16_t> m_samples;
};

/// Tells the client when the wake phrase has been said. It has no microphone of its own: the client passes
/// the sound to ProcessAudio(). Use it only on the SDK thread.
class Recogniser {
public:
    explicit Recogniser(JavaObject listener) : m_listener(std::move(listener)) {}

    /// Begins to listen for the wake phrase.
    void Start() {
        if (!m_detector) m_detector = std::make_unique<PhraseDetector>();
        if (!m_detector->HasModel()) {
            m_detector.reset();
            m_listener.Call("onError", NoModel, std::string("There is no acoustic model"),
                            ResultJson(/*word=*/""));
            return;
        }
        m_listener.Call("onStart");
    }
    void Stop() {
        const bool wasRunning = m_detector != nullptr;
        m_detector.reset();
        if (wasRunning) m_listener.Call("onStop");
    }
    void UseExternalAudio(bool use) { m_usesExternalAudio = use; }
    /// Gets sound from the client's microphone, and tells the client if the wake phrase is complete.
    void ProcessAudio(const std::string& bytes) {
        const bool isListening = m_usesExternalAudio && m_detector;
        if (!isListening) return;

        constexpr auto Phrase = "诺洛诺洛";
        if (m_detector->DetectPhrase(bytes))
            m_listener.Call("onSuccess", std::string(Phrase), ResultJson(Phrase));
    }
    /// Stops without telling the client.
    void Release() {
        m_detector.reset();
        m_listener = {};
    }

private:
    static std::string ResultJson(const std::string& word) { return R"({"word":")" + word + R"("})"; }

    JavaObject m_listener;
    /// Null while the recogniser is stopped.
    std::unique_ptr<PhraseDetector> m_detector;
    bool m_usesExternalAudio = false;
};

/// Creates the Java object that listens for the wake phrase.
JavaObject MakeWakeup(const JavaArguments& constructorArguments) {
    // The third argument is the client's listener.
    const auto self = std::make_shared<Recogniser>(constructorArguments.At<JavaObject>(2));
    // Makes a Java method that runs `action` on the SDK thread, with the recogniser and the method's
    // arguments.
    const auto command = [self](auto action) -> JavaObject::Method {
        return [self, action](const JavaArguments& arguments) {
            OnSdkThread([self, action, arguments] { action(*self, arguments); });
            return JavaValue();
        };
    };
    using Self = Recogniser;
    return JavaObject("com.telvo.oru.asrwakeup3.core.wakeup.MyWakeup",
                      {{"start", command([](Self& s, const JavaArguments&) { s.Start(); })},
                       {"stop", command([](Self& s, const JavaArguments&) { s.Stop(); })},
                       {"setUseExternalAudioRecord", command([](Self& s, const JavaArguments& arguments) {
                            s.UseExternalAudio(arguments.At<bool>(0));
                        })},
                       {"offer", command([](Self& s, const JavaArguments& arguments) {
                            s.ProcessAudio(arguments.At<std::string>(0));
                        })},
                       {"release", command([](Self& s, const JavaArguments&) { s.Release(); })}});
}

}  // namespace

void ProvideWakeup() {
    engine::java::RegisterClass(
        "com.telvo.oru.asrwakeup3.core.wakeup.MyWakeup",
        {{"new", [](const JavaArguments& arguments) { return JavaValue(MakeWakeup(arguments)); }}});
}

}  // namespace outside
