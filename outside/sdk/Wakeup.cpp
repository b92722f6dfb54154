// The SDK that hears the wake phrase.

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

constexpr int32_t NoModel = 1;

/// The name, said twice, in the sounds of an English speaker: the model knows no others. The first one is how
/// such a speaker reads it. The others are what the model takes the Chinese for, with women's voices more often
/// than with men's; each is as easily content as other talk allows.
constexpr struct {
    const char *name, *sounds, *threshold;
} Phrases[] = {{"nollo", "N OW L OW N OW L OW", "1e-10"},
               {"nuoluo", "N UH L AA N UH L AA", "1e-24"},
               {"nuluo", "N UH L UH N UH L UH", "1e-20"}};

/// Looks for the phrases in a stream of 16-bit samples, 16,000 a second.
class Spotter {
public:
    Spotter()
        : m_settings(cmd_ln_init(nullptr, ps_args(), TRUE, "-hmm", SPEECH_MODELS "/en-us/en-us", "-logfn",
                                 "/dev/null", nullptr),
                     &cmd_ln_free_r),
          m_decoder(m_settings ? ps_init(m_settings.get()) : nullptr, &ps_free) {
        if (m_decoder && !TakePhrases()) m_decoder.reset();
        if (!m_decoder) return;
        ps_set_search(m_decoder.get(), "wake");
        ps_start_utt(m_decoder.get());
    }

    bool Works() const { return m_decoder != nullptr; }
    /// Whether one has just been said.
    bool Hears(const std::string& bytes) {
        m_samples.resize(bytes.size() / sizeof(int16_t));
        std::memcpy(m_samples.data(), bytes.data(), m_samples.size() * sizeof(int16_t));
        ps_process_raw(m_decoder.get(), m_samples.data(), m_samples.size(), FALSE, FALSE);
        int32_t score = 0;
        if (!ps_get_hyp(m_decoder.get(), &score)) return false;
        ps_end_utt(m_decoder.get());
        ps_start_utt(m_decoder.get());
        return true;
    }

private:
    bool TakePhrases() {
        std::string list;
        for (const auto& [name, sounds, threshold] : Phrases) {
            ps_add_word(m_decoder.get(), name, sounds, TRUE);
            list += engine::Format("{0} /{1}/\n", name, threshold);
        }
        // More than one can only be had from a file.
        const int file = memfd_create("phrases", MFD_CLOEXEC);
        const std::string path = engine::Format("/proc/self/fd/{0}", file);
        const bool taken = write(file, list.data(), list.size()) == static_cast<ssize_t>(list.size()) &&
                           ps_set_kws(m_decoder.get(), "wake", path.c_str()) == 0;
        close(file);
        return taken;
    }

    std::unique_ptr<cmd_ln_t, decltype(&cmd_ln_free_r)> m_settings;
    std::unique_ptr<ps_decoder_t, decltype(&ps_free)> m_decoder;
    std::vector<int16_t> m_samples;
};

/// All of it happens on the SDK's thread. There is no microphone of its own: sound comes by offer().
class Recogniser {
public:
    explicit Recogniser(JavaObject listener) : m_listener(std::move(listener)) {}

    void Start() {
        if (!m_spotter) m_spotter = std::make_unique<Spotter>();
        if (!m_spotter->Works()) {
            m_spotter.reset();
            return m_listener.Call("onError", NoModel, std::string("There is no acoustic model"), Raw(""));
        }
        m_listener.Call("onStart");
    }
    void Stop() {
        if (std::exchange(m_spotter, nullptr)) m_listener.Call("onStop");
    }
    void UseOffers(bool use) { m_usesOffers = use; }
    void Offer(const std::string& bytes) {
        constexpr auto Phrase = "诺洛诺洛";
        if (m_usesOffers && m_spotter && m_spotter->Hears(bytes))
            m_listener.Call("onSuccess", std::string(Phrase), Raw(Phrase));
    }
    void Release() {
        m_spotter.reset();
        m_listener = {};
    }

private:
    static std::string Raw(const std::string& word) { return R"({"word":")" + word + R"("})"; }

    JavaObject m_listener;
    std::unique_ptr<Spotter> m_spotter;
    bool m_usesOffers = false;
};

JavaObject MakeWakeup(const JavaArguments& with) {
    const auto self = std::make_shared<Recogniser>(with.At<JavaObject>(2));
    const auto act = [self](auto action) -> JavaObject::Method {
        return [self, action](const JavaArguments& arguments) {
            OnSdkThread([self, action, arguments] { action(*self, arguments); });
            return JavaValue();
        };
    };
    using Self = Recogniser;
    using With = JavaArguments;
    return JavaObject(
        "com.telvo.oru.asrwakeup3.core.wakeup.MyWakeup",
        {{"start", act([](Self& s, const With&) { s.Start(); })},
         {"stop", act([](Self& s, const With&) { s.Stop(); })},
         {"setUseExternalAudioRecord", act([](Self& s, const With& w) { s.UseOffers(w.At<bool>(0)); })},
         {"offer", act([](Self& s, const With& w) { s.Offer(w.At<std::string>(0)); })},
         {"release", act([](Self& s, const With&) { s.Release(); })}});
}

}  // namespace

void ProvideWakeup() {
    engine::java::Provide("com.telvo.oru.asrwakeup3.core.wakeup.MyWakeup",
                          {{"new", [](const JavaArguments& with) { return JavaValue(MakeWakeup(with)); }}});
}

}  // namespace outside
