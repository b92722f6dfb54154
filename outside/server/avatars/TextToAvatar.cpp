#include "outside/server/avatars/TextToAvatar.h"

#include <algorithm>
#include <cstdlib>

#include "outside/server/Encoding.h"

namespace outside::avatars {

namespace {

/// The parts of an avatar, such as hair or hat. `type`: type of the items for this part. `needed`: whether
/// every avatar must have an item there.
constexpr struct {
    int type;
    const char* name;
    bool needed;
} Parts[] = {{30, "hair", true},   {102, "top", true},  {104, "bottom", true},    {106, "shoes", true},
             {103, "coat", false}, {101, "hat", false}, {2003, "glasses", false}, {2008, "bag", false}};

std::string PartOf(int type) {
    for (const auto& part : Parts) {
        if (part.type == type) return part.name;
    }
    return "";
}

bool HasAny(const std::string& text, std::initializer_list<const char*> stops) {
    return std::any_of(stops.begin(), stops.end(),
                       [&](const char* stop) { return text.find(stop) != text.npos; });
}

/// Returns whether two words are in the same clause. `between` is the text between them. Within a clause, a
/// wish can refer to several words: in "不要帽子和眼镜" ("no hat and no glasses"), "不要" ("don't want")
/// refers to both nouns.
bool AreInOneClause(const std::string& between) {
    return !HasAny(between, {"，", "。", "；", "！", "？", ",", ".", ";", "!", "?"});
}

/// Returns whether a colour belongs to the word after it, given the text between them.
bool AreClose(const std::string& between) {
    return AreInOneClause(between) && !HasAny(between, {"、", " ", "和"});
}

}  // namespace

TextToAvatar::TextToAvatar(const ServerOptions& options, const Faces& faces)
    : m_words(options, "words.json"), m_clothes(ReadClothes(options.contentFolder)), m_faces(faces) {}

std::vector<TextToAvatar::Word> TextToAvatar::FindWords(const std::string& sentence) {
    const Json& known = m_words.Read();
    std::vector<Word> found;
    for (size_t from = 0; from < sentence.size();) {
        Word longest;
        for (const auto& [kind, words] : known.items()) {
            for (const auto& [text, meaning] : words.items()) {
                if (text.size() > longest.text.size() && sentence.compare(from, text.size(), text) == 0)
                    longest = {text, kind, meaning, from, from + text.size()};
            }
        }
        from = std::max(longest.to, from + 1);
        if (!longest.text.empty()) found.push_back(std::move(longest));
    }
    return found;
}

std::vector<TextToAvatar::Word> TextToAvatar::ResolveNegations(const std::string& sentence) {
    const std::vector<Word> words = FindWords(sentence);
    const auto goesOnAt = [&](size_t i) {
        return i > 0 && i < words.size() &&
               AreInOneClause(sentence.substr(words[i - 1].to, words[i].from - words[i - 1].to));
    };
    std::vector<Word> found;
    enum { None, Wanted, Unwanted } wish = None;
    // Index in `found` of the clause's first word. If a wish ends the clause, it refers to all words from
    // this one on, as in "把眼镜摘掉" ("take the glasses off").
    size_t first = 0;
    for (size_t i = 0; i < words.size(); ++i) {
        if (!goesOnAt(i)) {
            wish = None;
            first = found.size();
        }
        if (words[i].kind != "wishes") {
            found.push_back(words[i]);
            found.back().isUnwanted = wish == Unwanted;
        } else if (words[i].meaning == true) {
            wish = Wanted;
        } else if (wish != None || first == found.size() ||
                   (goesOnAt(i + 1) && words[i + 1].kind != "wishes")) {
            wish = Unwanted;
        } else {
            for (; first < found.size(); ++first) found[first].isUnwanted = found[first].kind != "genders";
        }
    }
    return found;
}

std::string TextToAvatar::Wear(Person& person, const Json& fitting) const {
    const Garment* first = nullptr;
    for (const Json& id : fitting) {
        const auto item = std::find_if(m_clothes.begin(), m_clothes.end(),
                                       [&](const Garment& one) { return one.id == id; });
        if (item == m_clothes.end() || item->Model(person.gender).empty()) continue;
        if (!first) first = &*item;
        const std::string name = PartOf(item->type);
        if (person.parts.contains(name) && person.parts[name].at("asset_id") == item->id) return name;
    }
    const std::string part = first ? PartOf(first->type) : "";
    if (!part.empty())
        person.parts[part] = {{"asset_id", first->id}, {"name", first->Model(person.gender)}, {"Stamp", 0}};
    return part;
}

bool TextToAvatar::TakeOff(Person& person, const Json& things) const {
    for (const Garment& item : m_clothes) {
        const auto part = std::find_if(std::begin(Parts), std::end(Parts),
                                       [&](const auto& one) { return one.type == item.type; });
        if (part == std::end(Parts) || std::find(things.begin(), things.end(), item.id) == things.end())
            continue;
        if (!part->needed) person.parts.erase(part->name);
        return !part->needed;
    }
    return false;
}

void TextToAvatar::FitClothesToGender(Person& person) const {
    std::vector<std::string> worn;
    for (const auto& [name, part] : person.parts.items()) worn.push_back(name);
    for (const std::string& name : worn) {
        Json& part = person.parts[name];
        const auto item = std::find_if(m_clothes.begin(), m_clothes.end(),
                                       [&](const Garment& one) { return one.id == part.at("asset_id"); });
        if (item == m_clothes.end()) continue;
        if (!item->Model(person.gender).empty()) {
            part["name"] = item->Model(person.gender);
            continue;
        }
        Json others = Json::array();
        for (const Garment& other : m_clothes) {
            if (other.type == item->type) others.push_back(other.id);
        }
        const Json colour = part.at("Stamp");
        if (Wear(person, others).empty())
            person.parts.erase(name);
        else
            person.parts[name]["Stamp"] = colour;
    }
}

TextToAvatar::Person TextToAvatar::RandomPerson(const std::string& user, const std::string& sentence) {
    const std::string seed = user + "\n" + sentence;
    Person person{m_faces.RandomFace(seed), "female"};
    for (const Word& word : ResolveNegations(sentence)) {
        if (word.kind == "genders" && !word.isUnwanted) person.gender = word.meaning;
    }
    for (const auto& part : Parts) {
        std::vector<int> choice;
        for (const Garment& item : m_clothes) {
            if (item.type == part.type && !item.Model(person.gender).empty()) choice.push_back(item.id);
        }
        if (!part.needed || choice.empty()) continue;
        const size_t number = std::stoul(Md5(part.name + seed).substr(0, 8), nullptr, 16);
        Wear(person, Json::array({choice[number % choice.size()]}));
    }
    return person;
}

std::vector<std::string> TextToAvatar::ApplySentence(Person& person, const std::string& sentence) {
    const std::vector<Word> words = ResolveNegations(sentence);
    // Change the gender first, because it decides which clothes are available.
    for (const Word& word : words) {
        if (word.kind != "genders" || word.isUnwanted || word.meaning == person.gender) continue;
        person.gender = word.meaning;
        FitClothesToGender(person);
    }

    // A colour belongs to the garment right after it, as in "红毛衣" ("a red pullover"). If there is none, it
    // belongs to the garment before it, as in "毛衣换成红色" ("make the pullover red").
    const auto belongsToNext = [&](size_t i) {
        return words[i].kind == "colours" && i + 1 < words.size() && words[i + 1].kind == "clothes" &&
               AreClose(sentence.substr(words[i].to, words[i + 1].from - words[i].to));
    };
    std::vector<std::string> understood;
    std::string part;
    const auto paint = [&](const Word& colour) {
        if (part.empty()) return;
        person.parts[part]["Stamp"] = std::stoi(colour.meaning.get<std::string>(), nullptr, 16);
        understood.push_back(colour.text);
    };
    for (size_t i = 0; i < words.size(); ++i) {
        const Word& word = words[i];
        if (word.isUnwanted) {
            // Take off unwanted clothes. Ignore unwanted hair, faces and colours: the sentence doesn't say
            // what to use instead.
            if (word.kind == "clothes" && TakeOff(person, word.meaning))
                understood.push_back("去掉" + word.text);
            if (word.kind == "clothes") part.clear();
            continue;
        }
        if (word.kind == "colours") {
            if (!belongsToNext(i)) paint(word);
            continue;
        }
        if (word.kind == "clothes") {
            part = Wear(person, word.meaning);
            if (i > 0 && belongsToNext(i - 1)) paint(words[i - 1]);
            if (part.empty()) continue;
        }
        if (word.kind == "faces") {
            for (const auto& [control, share] : word.meaning.items())
                m_faces.SetControl(person.face, control, share);
        }
        understood.push_back(word.text);
    }
    return understood;
}

}  // namespace outside::avatars
