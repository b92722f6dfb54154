#include "outside/libs/input_method/Pinyin.h"

#include <libime/core/userlanguagemodel.h>
#include <libime/pinyin/pinyindictionary.h>

#include <algorithm>

namespace input_method {

namespace {

// A row of initials ("zbsknnht") has so many readings that the engine's own limits take several frames for
// it.
constexpr size_t Sentences = 4, Beam = 8, Frame = 12;
/// A single letter stands for thousands of words.
constexpr size_t MostWords = 480;
constexpr size_t MostFollowers = 48;

std::unique_ptr<libime::PinyinDictionary> Dictionary() {
    auto dictionary = std::make_unique<libime::PinyinDictionary>();
    dictionary->load(libime::PinyinDictionary::SystemDict, LIBIME_DATA "/sc.dict",
                     libime::PinyinDictFormat::Binary);
    return dictionary;
}

std::unique_ptr<libime::UserLanguageModel> Language() {
    return std::make_unique<libime::UserLanguageModel>(
        libime::DefaultLanguageModelResolver::instance().languageModelFileForLanguage("zh_CN"));
}

}  // namespace

std::string Joined(const Words& words) {
    std::string text;
    for (const std::string& word : words) text += word;
    return text;
}

Pinyin::Pinyin() : m_engine(Dictionary(), Language()) {
    m_engine.setNBest(Sentences);
    m_engine.setBeamSize(Beam);
    m_engine.setFrameSize(Frame);
    m_engine.setPreeditMode(libime::PinyinPreeditMode::RawText);
    m_context.emplace(&m_engine);
    m_prediction.setUserLanguageModel(m_engine.model());
    // The first time, each of them reads its part of the files.
    for (char letter = 'a'; letter <= 'z'; ++letter) Convert({letter});
    Follow({"我们"});
}

std::vector<Words> Pinyin::Convert(const std::string& letters) {
    if (!std::ranges::all_of(letters, [](unsigned char letter) { return letter < 128; })) {
        m_context->clear();
        return {};
    }
    // Only the letters that differ cost much, and a user types one at a time.
    const std::string& before = m_context->userInput();
    const size_t same = std::ranges::mismatch(before, letters).in1 - before.begin();
    if (same < before.size()) m_context->erase(same, before.size());
    m_context->type(std::string_view(letters).substr(same));
    std::vector<Words> found;
    for (const libime::SentenceResult& candidate : m_context->candidates()) {
        if (found.size() == MostWords) break;
        const auto& nodes = candidate.sentence();
        if (nodes.empty() || nodes.back()->to()->index() != letters.size()) continue;
        Words& words = found.emplace_back();
        for (const libime::LatticeNode* node : nodes) words.push_back(node->word());
    }
    return found;
}

std::string Pinyin::Parted() const {
    std::string text = m_context->preedit();
    for (char& letter : text) {
        if (letter == ' ') letter = '\'';
    }
    return text;
}

std::vector<Words> Pinyin::Follow(const Words& words) {
    // A state points to the nodes of its words. Left to itself, the library moves them while it adds more.
    std::vector<libime::WordNode> nodes;
    nodes.reserve(words.size());
    const libime::UserLanguageModel& model = *m_engine.model();
    libime::State state = model.nullState();
    for (const std::string& word : words) {
        libime::State next;
        model.score(state, nodes.emplace_back(word, model.index(word)), next);
        state = next;
    }
    std::vector<Words> found;
    for (std::string& word : m_prediction.predict(state, words, MostFollowers))
        found.push_back({std::move(word)});
    return found;
}

}  // namespace input_method
