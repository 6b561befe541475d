#pragma once

// What the pieces of the COLLADA reader share: the elements by their ids, lists of numbers, and the
// readers of materials and meshes.

#include <map>
#include <pugixml.hpp>
#include <unordered_map>

#include "engine/formats/model/far_places.h"
#include "engine/formats/model/model_files.h"
#include "engine/formats/model/polygon_mesh.h"

// Its faces' `nt` are places in the symbols, which each instance binds to materials.
struct ColladaMesh : PolygonObject {
    std::vector<std::string_view> symbols;
    Vec3 place; // vertices with the coordinates of a map are relative to it
};

// Rows of numbers.
struct ColladaSource {
    std::vector<double> values;
    size_t stride = 1;

    int Count() const { return static_cast<int>(values.size() / stride); }
    // 0 beyond the row's end.
    float At(int row, size_t column) const { return static_cast<float>(ExactAt(row, column)); }
    double ExactAt(int row, size_t column) const {
        return column < stride ? values[row * stride + column] : 0;
    }
};

struct ColladaDocument {
    pugi::xml_document xml;
    std::unordered_multimap<std::string_view, pugi::xml_node> elements; // by id
    std::map<pugi::xml_node, int> materialIds;
    std::map<pugi::xml_node, ColladaSource> sources; // read when they are first needed
    // The same, apart for instances that mirror them.
    std::map<std::pair<pugi::xml_node, bool>, ColladaMesh> meshes;
    ModelResult result;
};

// The element of this kind that "#id" or "id" names; an empty one when there is none.
pugi::xml_node FindElement(const ColladaDocument& document, std::string_view kind,
                           std::string_view url);
// The child <input> with this semantic.
pugi::xml_node FindInput(pugi::xml_node parent, const char* semantic);
// The numbers of the source that an input names; none when it isn't there.
const ColladaSource& SourceOfInput(ColladaDocument& document, pugi::xml_node input);

std::vector<double> NumbersOf(pugi::xml_node list);
std::vector<float> FloatsOf(pugi::xml_node list);
std::vector<int> IntsOf(pugi::xml_node list);
// Sixteen numbers, whose translation is the last column; the identity if there are fewer.
Mat4 MatrixOf(std::span<const double> numbers);

// Gives the scene a texture for each material with a picture or a colour.
void ReadColladaMaterials(ColladaDocument& document);

// In the file's axes, for an instance that mirrors it or doesn't. Null: it is no mesh, or it is
// damaged and the result has the reason.
const ColladaMesh* ReadColladaMesh(ColladaDocument& document, pugi::xml_node geometry,
                                   bool isMirrored);
