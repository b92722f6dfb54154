#include "outside/server/avatars/TextToAvatar.h"

#include <algorithm>
#include <cstdlib>

#include "outside/server/Encoding.h"

namespace outside::avatars {

namespace {

/// A part of an avatar where it can wear an item, such as hair or hat.
struct Part {
    /// Type of the items for this part.
    int type;
    const char* name;
    /// Whether every avatar must have an item there.
    bool isNeeded;
};
constexpr Part Parts[] = {{30, "hair", true},       {102, "top", true},   {104, "bottom", true},
                          {106, "shoes", true},     {103, "coat", false}, {101, "hat", false},
                          {2003, "glasses", false}, {2008, "bag", false}};

/// Returns the part of an avatar where it wears items of this type, or null if avatars don't wear such items.
const Part* FindPart(int type) {
    for (const Part& part : Parts) {
        if (part.type == type) return &part;
    }
    return nullptr;
}

/// Returns the name of the part for items of this type, or an empty string.
std::string PartName(int type) {
    const Part* part = FindPart(type);
    return part ? part->name : "";
}

bool ContainsAny(const std::string& text, std::initializer_list<const char*> separators) {
    return std::any_of(separators.begin(), separators.end(),
                       [&](const char* separator) { return text.find(separator) != text.npos; });
}

/// Returns whether two words are in the same clause. `between` is the text between them. Within a clause, a
/// wish can refer to several words: in "不要帽子和眼镜" ("no hat and no glasses"), "不要" ("don't want")
/// refers to both nouns.
bool AreInOneClause(const std::string& between) {
    return !ContainsAny(between, {"，", "。", "；", "！", "？", ",", ".", ";", "!", "?"});
}

/// Returns whether a colour belongs to the word after it, given the text between them.
bool AreClose(const std::string& between) {
    return AreInOneClause(between) && !ContainsAny(between, {"、", " ", "和"});
}

}  // namespace

TextToAvatar::TextToAvatar(const ServerOptions& options, const Faces& faces)
    : m_words(options, "words.json"), m_clothes(ReadClothes(options.contentFolder)), m_faces(faces) {}

/// Returns the words of the sentence that words.json has, in order.
std::vector<TextToAvatar::Word> TextToAvatar::FindWords(const std::string& sentence) {
    const Json& known = m_words.Read();
    std::vector<Word> found;
    size_t position = 0;
    while (position < sentence.size()) {
        // Several known words may begin here, such as "头发" ("hair") and "头发短" ("short hair"). Take the
        // longest one.
        Word longest;
        for (const auto& [kind, words] : known.items()) {
            for (const auto& [text, meaning] : words.items()) {
                if (text.size() > longest.text.size() && sentence.compare(position, text.size(), text) == 0)
                    longest = {text, kind, meaning, position, position + text.size()};
            }
        }

        const bool hasWord = !longest.text.empty();
        if (hasWord) {
            position = longest.to;
            found.push_back(std::move(longest));
        } else {
            ++position;  // no word matches inside a character of several bytes
        }
    }
    return found;
}

/// Finds the known words in a sentence, and marks those that the user doesn't want (`isUnwanted`). Leaves out
/// the words that express the wish itself, such as "不要" ("don't want").
std::vector<TextToAvatar::Word> TextToAvatar::ResolveNegations(const std::string& sentence) {
    const std::vector<Word> words = FindWords(sentence);
    // Returns whether there is a word `i` that is in the same clause as the word before it.
    const auto continuesClause = [&](size_t i) {
        return i > 0 && i < words.size() &&
               AreInOneClause(sentence.substr(words[i - 1].to, words[i].from - words[i - 1].to));
    };

    std::vector<Word> found;
    // The clause's last wish. It refers to the words after it.
    enum { None, Wanted, Unwanted } wish = None;
    // Index in `found` of the clause's first word.
    size_t clauseBegin = 0;
    for (size_t i = 0; i < words.size(); ++i) {
        if (!continuesClause(i)) {
            wish = None;
            clauseBegin = found.size();
        }

        const bool isWish = words[i].kind == "wishes";
        if (!isWish) {
            found.push_back(words[i]);
            found.back().isUnwanted = wish == Unwanted;
            continue;
        }

        const bool isPositiveWish = words[i].meaning == true;
        if (isPositiveWish) {
            wish = Wanted;
            continue;
        }

        // Usually, a negative wish refers to the words after it, as in "不要帽子" ("no hat").
        const bool isFirstInClause = clauseBegin == found.size();
        const bool isBeforeWord = continuesClause(i + 1) && words[i + 1].kind != "wishes";
        const bool refersToNextWords = wish != None || isFirstInClause || isBeforeWord;
        if (refersToNextWords) {
            wish = Unwanted;
            continue;
        }

        // At the end of a clause, a negative wish refers to all words before it, as in "把眼镜摘掉" ("take
        // the glasses off"). Genders are never unwanted here: they only say who the person is.
        for (size_t word = clauseBegin; word < found.size(); ++word)
            found[word].isUnwanted = found[word].kind != "genders";
        clauseBegin = found.size();  // what follows is read like a new clause
    }
    return found;
}

/// Makes the person wear one item from the list `itemIds`: the one that the person wears already, otherwise
/// the first one that exists for the person's gender. Returns the part of the avatar where the item is worn,
/// such as "top", or an empty string if there is no such item.
std::string TextToAvatar::Wear(Person& person, const Json& itemIds) const {
    const Garment* firstAvailable = nullptr;
    for (const Json& id : itemIds) {
        const auto item = std::find_if(m_clothes.begin(), m_clothes.end(),
                                       [&](const Garment& one) { return one.id == id; });
        const bool isAvailable = item != m_clothes.end() && !item->Model(person.gender).empty();
        if (!isAvailable) continue;
        if (!firstAvailable) firstAvailable = &*item;

        const std::string part = PartName(item->type);
        const bool isWorn = person.parts.contains(part) && person.parts[part].at("asset_id") == item->id;
        if (isWorn) return part;
    }
    if (!firstAvailable) return "";

    const std::string part = PartName(firstAvailable->type);
    constexpr int ItemsOwnColour = 0;
    if (!part.empty()) {
        person.parts[part] = {{"asset_id", firstAvailable->id},
                              {"name", firstAvailable->Model(person.gender)},
                              {"Stamp", ItemsOwnColour}};
    }
    return part;
}

/// Takes off what the person wears on one part, such as the hat. `itemIds`: ids of items for this part.
/// Returns false if everybody must wear something there, or if no such item exists.
bool TextToAvatar::TakeOff(Person& person, const Json& itemIds) const {
    // All these items are for the same part, so the first one that is found tells the part.
    for (const Garment& item : m_clothes) {
        const Part* part = FindPart(item.type);
        const bool isListed = std::find(itemIds.begin(), itemIds.end(), item.id) != itemIds.end();
        if (!part || !isListed) continue;
        if (part->isNeeded) return false;

        person.parts.erase(part->name);
        return true;
    }
    return false;
}

/// Replaces the models of all clothes by those for the person's gender.
void TextToAvatar::FitClothesToGender(Person& person) const {
    // List the names first, because the loop below changes `person.parts`.
    std::vector<std::string> partNames;
    for (const auto& [partName, part] : person.parts.items()) partNames.push_back(partName);

    for (const std::string& partName : partNames) {
        Json& part = person.parts[partName];
        const auto item = std::find_if(m_clothes.begin(), m_clothes.end(),
                                       [&](const Garment& one) { return one.id == part.at("asset_id"); });
        if (item == m_clothes.end()) continue;

        const std::string& model = item->Model(person.gender);
        if (!model.empty()) {
            part["name"] = model;
            continue;
        }

        // The item doesn't exist for this gender. Replace it by another one of the same type and colour.
        Json replacements = Json::array();
        for (const Garment& other : m_clothes) {
            if (other.type == item->type) replacements.push_back(other.id);
        }
        const Json colour = part.at("Stamp");
        const bool isReplaced = !Wear(person, replacements).empty();
        if (isReplaced)
            person.parts[partName]["Stamp"] = colour;
        else
            person.parts.erase(partName);
    }
}

TextToAvatar::Person TextToAvatar::RandomPerson(const std::string& user, const std::string& sentence) {
    const std::string seed = user + "\n" + sentence;
    Person person{m_faces.RandomFace(seed), "female"};
    for (const Word& word : ResolveNegations(sentence)) {
        if (word.kind == "genders" && !word.isUnwanted) person.gender = word.meaning;
    }

    // Choose a random item for each part where every avatar must wear something.
    for (const Part& part : Parts) {
        if (!part.isNeeded) continue;
        std::vector<int> available;
        for (const Garment& item : m_clothes) {
            if (item.type == part.type && !item.Model(person.gender).empty()) available.push_back(item.id);
        }
        if (available.empty()) continue;

        const size_t random = std::stoul(Md5(part.name + seed).substr(0, 8), nullptr, 16);
        const int item = available[random % available.size()];
        Wear(person, Json::array({item}));
    }
    return person;
}

/// Changes the person's gender if one of the words names it, and replaces clothes that don't exist for that
/// gender.
void TextToAvatar::ApplyGender(Person& person, const std::vector<Word>& words) const {
    for (const Word& word : words) {
        const bool namesOtherGender =
            word.kind == "genders" && !word.isUnwanted && word.meaning != person.gender;
        if (!namesOtherGender) continue;
        person.gender = word.meaning;
        FitClothesToGender(person);
    }
}

std::vector<std::string> TextToAvatar::ApplySentence(Person& person, const std::string& sentence) {
    const std::vector<Word> words = ResolveNegations(sentence);
    // Change the gender first, because it decides which clothes are available.
    ApplyGender(person, words);

    // A colour belongs to the garment right after it, as in "红毛衣" ("a red pullover"). If there is none, it
    // belongs to the garment before it, as in "毛衣换成红色" ("make the pullover red").
    const auto isForNextGarment = [&](size_t i) {
        return words[i].kind == "colours" && i + 1 < words.size() && words[i + 1].kind == "clothes" &&
               AreClose(sentence.substr(words[i].to, words[i + 1].from - words[i].to));
    };
    std::vector<std::string> understood;
    // Part of the garment that was named last, such as "top". Empty if there is nothing to paint.
    std::string lastPart;
    const auto paintLastPart = [&](const Word& colour) {
        if (lastPart.empty()) return;
        person.parts[lastPart]["Stamp"] = std::stoi(colour.meaning.get<std::string>(), nullptr, 16);
        understood.push_back(colour.text);
    };

    for (size_t i = 0; i < words.size(); ++i) {
        const Word& word = words[i];
        const bool isGarment = word.kind == "clothes";
        if (word.isUnwanted) {
            // Take off unwanted clothes. Ignore unwanted hair, faces and colours: the sentence doesn't say
            // what to use instead.
            if (!isGarment) continue;
            const bool isTakenOff = TakeOff(person, word.meaning);
            if (isTakenOff) understood.push_back("去掉" + word.text);  // "take off ..."
            lastPart.clear();
        } else if (isGarment) {
            lastPart = Wear(person, word.meaning);
            const bool isWorn = !lastPart.empty();
            const bool hasColourBefore = i > 0 && isForNextGarment(i - 1);
            if (hasColourBefore) paintLastPart(words[i - 1]);
            if (isWorn) understood.push_back(word.text);
        } else if (word.kind == "colours") {
            // If the colour belongs to the next garment, it is used there.
            if (!isForNextGarment(i)) paintLastPart(word);
        } else if (word.kind == "faces") {
            for (const auto& [control, share] : word.meaning.items())
                m_faces.SetControl(person.face, control, share);
            understood.push_back(word.text);
        } else {
            // The gender is set already.
            understood.push_back(word.text);
        }
    }
    return understood;
}

}  // namespace outside::avatars
