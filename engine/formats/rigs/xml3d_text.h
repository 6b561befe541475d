#pragma once

// The XML of XML3D files, for their readers and writers.

#include <pugixml.hpp>
#include <span>

#include "engine/formats/model/model_text.h"

// False: it is no XML, or cut short.
[[nodiscard]] bool ParseXml3d(std::span<const uint8_t> bytes, pugi::xml_document& document);

// All elements of this name below the node, in their order; none is searched for within another.
std::vector<pugi::xml_node> FindXmlElements(pugi::xml_node node, std::string_view name);

// 0 for an attribute that is missing or no finite number.
float XmlFloat(pugi::xml_node element, const char* attribute);
Vec3 XmlVector(pugi::xml_node element); // of x, y and z

// x="1" y="2" z="3"
void WriteXmlVector(TextWriter& text, const Vec3& vector);
// For the value of an attribute.
std::string EscapedForXml(std::string_view text);
