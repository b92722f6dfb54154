#include "outside/libs/input_method/Pinyin.h"

#include <libime/core/userlanguagemodel.h>
#include <libime/pinyin/pinyindictionary.h>

#include <algorithm>

namespace input_method {

namespace {

// Search limits, tighter than the engine's defaults. With the defaults, the search would take several frames
// for a row of initials such as "zbsknnht", which can be read in very many ways.
constexpr size_t MostSentences = 4, BeamSize = 8, FrameSize = 12;
/// `MostCandidates`: the most candidates for an input, since a single letter stands for thousands of words.
/// `MostSuggestions`: the most suggestions after a chosen word.
constexpr size_t MostCandidates = 480;
constexpr size_t MostSuggestions = 48;

std::unique_ptr<libime::PinyinDictionary> LoadDictionary() {
    auto dictionary = std::make_unique<libime::PinyinDictionary>();
    dictionary->load(libime::PinyinDictionary::SystemDict, LIBIME_DATA "/sc.dict",
                     libime::PinyinDictFormat::Binary);
    return dictionary;
}

std::unique_ptr<libime::UserLanguageModel> LoadLanguageModel() {
    return std::make_unique<libime::UserLanguageModel>(
        libime::DefaultLanguageModelResolver::instance().languageModelFileForLanguage("zh_CN"));
}

}  // namespace

std::string JoinWords(const Words& words) {
    std::string text;
    for (const std::string& word : words) text += word;
    return text;
}

Pinyin::Pinyin() : m_engine(LoadDictionary(), LoadLanguageModel()) {
    // Limit the search, or some inputs would block the client for several frames.
    m_engine.setNBest(MostSentences);
    m_engine.setBeamSize(BeamSize);
    m_engine.setFrameSize(FrameSize);
    // Let Syllables() return the letters as they were typed.
    m_engine.setPreeditMode(libime::PinyinPreeditMode::RawText);
    m_context.emplace(&m_engine);
    m_prediction.setUserLanguageModel(m_engine.model());

    // Convert every letter and predict once now, because the engine reads its data from disk on first use.
    for (char letter = 'a'; letter <= 'z'; ++letter) Convert({letter});
    constexpr const char* AnyWord = "我们";
    PredictNext({AnyWord});
}

std::vector<Words> Pinyin::Convert(const std::string& letters) {
    // Pinyin is typed in ASCII letters only.
    const auto isAscii = [](unsigned char letter) { return letter < 128; };
    if (!std::ranges::all_of(letters, isAscii)) {
        m_context->clear();
        return {};
    }

    // Change only the letters that differ from the last conversion, because the engine needs time for each of
    // them. Usually, the user has just typed one more letter.
    const std::string& before = m_context->userInput();
    const size_t unchanged = std::ranges::mismatch(before, letters).in1 - before.begin();
    if (unchanged < before.size()) m_context->erase(unchanged, before.size());
    m_context->type(std::string_view(letters).substr(unchanged));

    std::vector<Words> found;
    for (const libime::SentenceResult& candidate : m_context->candidates()) {
        if (found.size() == MostCandidates) break;
        // Each node is a word, and knows up to which letter it reaches.
        const auto& nodes = candidate.sentence();
        const bool usesAllLetters = !nodes.empty() && nodes.back()->to()->index() == letters.size();
        if (!usesAllLetters) continue;

        Words& words = found.emplace_back();
        for (const libime::LatticeNode* node : nodes) words.push_back(node->word());
    }
    return found;
}

std::string Pinyin::Syllables() const {
    // The engine separates the syllables with spaces.
    std::string text = m_context->preedit();
    std::ranges::replace(text, ' ', '\'');
    return text;
}

std::vector<Words> Pinyin::PredictNext(const Words& words) {
    // `state` keeps pointers to the nodes, so they must not move: reserve their memory first. The engine's
    // own predict(sentence) lets them move, so don't use it here.
    std::vector<libime::WordNode> nodes;
    nodes.reserve(words.size());
    // The state is what the model knows about the preceding words.
    const libime::UserLanguageModel& model = *m_engine.model();
    libime::State state = model.nullState();
    for (const std::string& word : words) {
        const libime::WordNode& node = nodes.emplace_back(word, model.index(word));
        // Only the state after the word is needed, not the score.
        libime::State next;
        model.score(state, node, next);
        state = next;
    }

    std::vector<Words> found;
    for (std::string& word : m_prediction.predict(state, words, MostSuggestions))
        found.push_back({std::move(word)});
    return found;
}

}  // namespace input_method
