#include "engine/formats/collada/collada_document.h"

#include <algorithm>

#include "engine/formats/model/model_text.h"
#include "platform/basics/text_numbers.h"

pugi::xml_node FindElement(const ColladaDocument& document, std::string_view kind,
                           std::string_view url) {
    url = TrimBlanks(url);
    const auto [first, last] =
        document.elements.equal_range(url.substr(url.starts_with('#') ? 1 : 0));
    const auto found = std::find_if(
        first, last, [kind](const auto& entry) { return entry.second.name() == kind; });
    return found == last ? pugi::xml_node() : found->second;
}

pugi::xml_node FindInput(pugi::xml_node parent, const char* semantic) {
    return parent.find_child_by_attribute("input", "semantic", semantic);
}

const ColladaSource& SourceOfInput(ColladaDocument& document, pugi::xml_node input) {
    const pugi::xml_node element =
        FindElement(document, "source", input.attribute("source").value());
    const auto [entry, isNew] = document.sources.try_emplace(element);
    ColladaSource& source = entry->second;
    if (isNew) {
        const pugi::xml_node accessor = element.child("technique_common").child("accessor");
        const pugi::xml_node own = element.child("float_array");
        source.values = NumbersOf(
            own ? own : FindElement(document, "float_array", accessor.attribute("source").value()));
        const size_t offset =
            std::min<size_t>(accessor.attribute("offset").as_uint(), source.values.size());
        source.values.erase(source.values.begin(), source.values.begin() + offset);
        source.stride = std::max(accessor.attribute("stride").as_uint(), 1u);
    }
    return source;
}

std::vector<double> NumbersOf(pugi::xml_node list) {
    std::vector<double> numbers;
    for (std::string_view text = list.child_value(), word; !(word = TakeWord(text)).empty();) {
        // Some programs write the decimal comma of their user's country.
        std::string mended;
        if (const size_t comma = word.find(','); comma != std::string_view::npos) {
            word = (mended = word).replace(comma, 1, ".");
        }
        numbers.push_back(ParseDouble(word));
    }
    return numbers;
}

std::vector<float> FloatsOf(pugi::xml_node list) {
    const std::vector<double> numbers = NumbersOf(list);
    return {numbers.begin(), numbers.end()};
}

std::vector<int> IntsOf(pugi::xml_node list) {
    std::vector<int> numbers;
    for (std::string_view text = list.child_value(), word; !(word = TakeWord(text)).empty();) {
        numbers.push_back(ParseInt(word, -1));
    }
    return numbers;
}

Mat4 MatrixOf(std::span<const double> numbers) {
    Mat4 matrix;
    for (int i = 0; i < 16 && numbers.size() >= 16; i++) {
        matrix[i] = static_cast<float>(numbers[i % 4 * 4 + i / 4]);
    }
    return matrix;
}
