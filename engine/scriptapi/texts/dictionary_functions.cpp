// Dictionaries that give words their numbers, as a game's command parser needs them.

#include "engine/scriptapi/texts/text_arguments.h"

namespace {

// A word is the path of its bytes from the first node.
struct DictionaryNode {
    int32_t tag = -1;                           // -1: no word ends here
    std::vector<std::pair<char, int>> children; // few, so they are searched one by one
};
using Dictionary = std::vector<DictionaryNode>; // empty: it was never initialised

// They outlast a game.
struct ScriptDictionaries {
    std::array<Dictionary, 64> scriptDictionaries;
};

Dictionary* DictionaryAt(const ScriptCall& call) {
    return ElementAt(call, 0, SessionShare<ScriptDictionaries>(call).scriptDictionaries);
}

// Takes off the word what the dictionary has nodes for, and returns the last of those.
int Descend(const Dictionary& dictionary, std::string_view& word) {
    int node = 0;
    for (; !word.empty(); word.remove_prefix(1)) {
        const auto& children = dictionary[node].children;
        const auto child = std::ranges::find(children, word.front(), &std::pair<char, int>::first);
        if (child == children.end()) {
            break;
        }
        node = child->second;
    }
    return node;
}

void DictionaryInsert(Dictionary& dictionary, std::string_view word, int32_t tag) {
    int node = Descend(dictionary, word);
    for (const char character : word) {
        const int child = static_cast<int>(dictionary.size());
        dictionary[node].children.emplace_back(character, child);
        dictionary.emplace_back();
        node = child;
    }
    dictionary[node].tag = tag;
}

int32_t DictionaryLookup(const Dictionary& dictionary, std::string_view word) {
    const int node = Descend(dictionary, word);
    return word.empty() ? dictionary[node].tag : -1;
}

int32_t DictionaryLookupLongest(const Dictionary& dictionary, std::string_view word) {
    return dictionary[Descend(dictionary, word)].tag;
}

int32_t InitDictionary(ScriptCall& call) {
    if (Dictionary* dictionary = DictionaryAt(call)) {
        *dictionary = Dictionary(1);
    }
    return 0;
}

int32_t InitDictionaryFromArray(ScriptCall& call) {
    InitDictionary(call);
    if (Dictionary* dictionary = DictionaryAt(call)) {
        const TextBuffer array = GivenText(call, 1);
        const int size = call.Int(3);
        for (int i = 0, count = array.ElementsWithin(call.Int(2), size); i < count; i++) {
            DictionaryInsert(*dictionary, array.TextAt(int64_t{i} * size), i);
        }
    }
    return 0;
}

int32_t SetWord(ScriptCall& call) {
    if (Dictionary* dictionary = DictionaryAt(call);
        dictionary != nullptr && !dictionary->empty()) {
        DictionaryInsert(*dictionary, call.Text(1), call.Int(2));
    }
    return 0;
}

enum class WordPlace { Start, Offset, Element };

template <auto lookUp, WordPlace place>
int32_t GetWord(ScriptCall& call) {
    const Dictionary* dictionary = DictionaryAt(call);
    if (dictionary == nullptr || dictionary->empty()) {
        return -1;
    }
    const int64_t offset = place == WordPlace::Start    ? 0
                           : place == WordPlace::Offset ? call.Int(2)
                                                        : ElementOffset(call, 2, 3);
    return lookUp(*dictionary, GivenText(call, 1).TextAt(offset));
}

constexpr ScriptHandler handlers[] = {
    {"initDico", InitDictionary},
    {"initArrayDico", InitDictionaryFromArray},
    {"setMotDico", SetWord},
    {"getMotDico", GetWord<DictionaryLookup, WordPlace::Start>},
    {"getMotDicoOfs", GetWord<DictionaryLookup, WordPlace::Offset>},
    {"getTruncMotDicoOfs", GetWord<DictionaryLookupLongest, WordPlace::Offset>},
    {"getStringDico", GetWord<DictionaryLookup, WordPlace::Element>},
};

} // namespace

void BindTextsDictionaryFunctions(Session& session) {
    BindHandlers(session, handlers);
}
