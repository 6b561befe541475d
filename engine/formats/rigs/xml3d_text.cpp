#include "engine/formats/rigs/xml3d_text.h"

#include <cmath>

namespace {

// Skeleton files open a bone's "rotation" and close it as "rotate", so both become one name.
std::string WithOneNameForRotations(std::string_view text) {
    std::string mended;
    for (size_t found; (found = text.find("rotate")) != text.npos;) {
        const std::string_view before = text.substr(0, found);
        mended += before;
        mended += before.ends_with('<') || before.ends_with("</") ? "rotation" : "rotate";
        text.remove_prefix(found + std::size("rotate") - 1);
    }
    return mended += text;
}

} // namespace

bool ParseXml3d(std::span<const uint8_t> bytes, pugi::xml_document& document) {
    std::string storage;
    const std::string text = WithOneNameForRotations(ModelText(bytes, storage));
    return document.load_buffer(text.data(), text.size(), pugi::parse_default, pugi::encoding_utf8);
}

std::vector<pugi::xml_node> FindXmlElements(pugi::xml_node node, std::string_view name) {
    std::vector<pugi::xml_node> found;
    for (pugi::xml_node at = node.first_child(); at;) {
        if (at.name() == name) {
            found.push_back(at);
        } else if (at.first_child()) {
            at = at.first_child();
            continue;
        }
        while (at != node && !at.next_sibling()) {
            at = at.parent();
        }
        at = at == node ? pugi::xml_node() : at.next_sibling();
    }
    return found;
}

float XmlFloat(pugi::xml_node element, const char* attribute) {
    std::string_view text = element.attribute(attribute).value();
    const float number = TakeFloat(text).value_or(0);
    return std::isfinite(number) ? number : 0;
}

Vec3 XmlVector(pugi::xml_node element) {
    return {XmlFloat(element, "x"), XmlFloat(element, "y"), XmlFloat(element, "z")};
}

void WriteXmlVector(TextWriter& text, const Vec3& vector) {
    text << "x=\"" << vector.x << "\" y=\"" << vector.y << "\" z=\"" << vector.z << '"';
}

std::string EscapedForXml(std::string_view text) {
    std::string escaped;
    for (const unsigned char character : text) {
        if (character < ' ' ||
            std::string_view("&<>\"").find(character) != std::string_view::npos) {
            escaped += "&#" + std::to_string(character) + ";";
        } else {
            escaped += character;
        }
    }
    return escaped;
}
