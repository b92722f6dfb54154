// The SDK that hears the wake phrase.

#include <pocketsphinx.h>

#include <cstring>
#include <memory>
#include <vector>

#include "engine/device/Java.h"
#include "outside/sdk/Classes.h"
#include "outside/sdk/SdkThread.h"

namespace outside {

namespace {

using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;

constexpr int32_t NoModel = 1;

/// Looks for one phrase in a stream of 16-bit samples, 16,000 a second.
class Spotter {
public:
    Spotter()
        : m_settings(cmd_ln_init(nullptr, ps_args(), TRUE, "-hmm", SPEECH_MODELS "/en-us/en-us", "-logfn",
                                 "/dev/null", "-kws_threshold", "1e-10", nullptr),
                     &cmd_ln_free_r),
          m_decoder(m_settings ? ps_init(m_settings.get()) : nullptr, &ps_free) {
        if (!m_decoder) return;
        // The phrase as an English speaker would say it: the model knows no other sounds.
        ps_add_word(m_decoder.get(), "wake", "N OW L OW N OW L OW", TRUE);
        ps_set_keyphrase(m_decoder.get(), "wake", "wake");
        ps_set_search(m_decoder.get(), "wake");
        ps_start_utt(m_decoder.get());
    }

    bool Works() const { return m_decoder != nullptr; }
    /// Whether the phrase has just been said.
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
