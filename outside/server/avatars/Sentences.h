#pragma once

#include "outside/server/LiveFile.h"
#include "outside/server/avatars/Clothes.h"
#include "outside/server/avatars/Faces.h"

#include <string>
#include <vector>

namespace outside::avatars {

/// Makes people of sentences, or changes them. It knows single words, those of answers/words.json, and skips
/// all between them.
class Sentences {
public:
    struct Person {
        /// See Faces.
        Json face;
        /// "female" or "male".
        std::string gender;
        /// By part, such as "hair" or "top": {"asset_id":ITEM,"name":MODEL,"Stamp":COLOUR}. The colour is
        /// red, green and blue as one number, 0 the item's own.
        Json parts = Json::object();
    };

    Sentences(const ServerOptions& options, const Faces& faces);

    /// What the sentence leaves open is always the same for the same user and sentence.
    Person Make(const std::string& user, const std::string& sentence);
    /// Changes what the sentence names and returns the words that it has understood. Throws a JSON exception
    /// for a damaged person.
    std::vector<std::string> Change(Person& person, const std::string& sentence);

private:
    struct Word {
        std::string text, kind;
        Json meaning;
        /// Its place in the sentence.
        size_t from = 0, to = 0;
        /// "不要眼镜", but also "把眼镜摘掉".
        bool isUnwanted = false;
    };

    std::vector<Word> FindWords(const std::string& sentence);
    /// The same, with the wishes joined to what they are about.
    std::vector<Word> FindWishes(const std::string& sentence);
    /// Puts on the first of these that the gender has, unless one of them is worn. Returns the part, or the
    /// empty text.
    std::string Wear(Person& person, const Json& fitting) const;
    /// False when nobody goes without such a thing.
    bool TakeOff(Person& person, const Json& things) const;
    void SuitGender(Person& person) const;

    LiveFile m_words;
    const std::vector<Garment> m_clothes;
    const Faces& m_faces;
};

}  // namespace outside::avatars
