#include <algorithm>

#include "engine/formats/model/far_places.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/others/directx_files.h"

namespace {

// Names in these files are letters, digits and underscores, and begin with no digit.
std::string FrameName(std::string name) {
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    for (char& c : name) {
        c = isDigit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ? c : '_';
    }
    return name.empty() || isDigit(name[0]) ? "_" + name : name;
}

// Always with a decimal point: other programs take "1,0" for one number.
void WriteNumbers(TextWriter& text, std::span<const float> numbers, char separator) {
    for (const float& number : numbers) {
        text << number << (number == std::trunc(number) ? ".0" : "")
             << (&number == &numbers.back() ? ';' : separator);
    }
}

void WriteMatrix(TextWriter& text, std::string_view indent, const Mat4& matrix) {
    text << indent << "FrameTransformMatrix {\n" << indent;
    WriteNumbers(text, matrix.m, ',');
    text << ";\n" << indent << "}\n\n";
}

// The count, and a line for each item.
template <typename Item, typename WriteItem>
void WriteList(TextWriter& text, std::string_view indent, const std::vector<Item>& items,
               WriteItem writeItem) {
    text << indent << items.size() << ";\n";
    for (const Item& item : items) {
        text << indent;
        writeItem(item);
        text << (&item == &items.back() ? ";\n" : ",\n");
    }
}

void WriteMesh(TextWriter& text, const Object3D& object) {
    const auto writeVector = [&](const Vec3& v) {
        WriteNumbers(text, std::array{v.x, v.y, v.z}, ';');
    };
    const auto writeFace = [&](const ObjectFace& face) {
        const auto [a, b, c] = FileCorners(face);
        text << "3;" << a << ',' << b << ',' << c << ';';
    };
    constexpr std::string_view outer = "\t\t\t", inner = "\t\t\t\t";
    text << "\t\tMesh {\n";
    WriteList(text, outer, object.vertices,
              [&](const ObjectVertex& v) { writeVector(Position(v)); });
    WriteList(text, outer, object.faces, writeFace);
    text << '\n' << outer << "MeshNormals {\n";
    WriteList(text, inner, object.vertices, [&](const ObjectVertex& v) { writeVector(v.normal); });
    WriteList(text, inner, object.faces, writeFace);
    text << outer << "}\n\n" << outer << "MeshTextureCoords {\n";
    WriteList(text, inner, object.vertices, [&](const ObjectVertex& v) {
        WriteNumbers(text, std::array{v.u, v.v}, ';');
    });
    text << outer << "}\n\n";

    int materialCount = 1;
    for (const ObjectFace& face : object.faces) {
        materialCount = std::max(materialCount, face.nt + 1);
    }
    text << outer << "MeshMaterialList {\n" << inner << materialCount << ";\n";
    WriteList(text, inner, object.faces,
              [&](const ObjectFace& face) { text << std::max<int>(face.nt, 0); });
    for (int i = 0; i < materialCount; i++) {
        text << '\n';
        for (const char* line : {"Material {", "1.000;1.000;1.000;1.000;;", "0.000;",
                                 "1.000;1.000;1.000;;", "0.000;0.000;0.000;;", "}"}) {
            text << inner << line << '\n';
        }
    }
    text << '\n' << outer << "}\n\t\t}\n";
}

} // namespace

std::vector<uint8_t> WriteXTextFile(const ModelScene& scene) {
    TextWriter text;
    text << "xof 0303txt 0032\n\nFrame SCENE_ROOT {\n\n";
    WriteMatrix(text, "\t", Mat4());
    for (const ModelNode* node : NodesWithObjects(scene)) {
        const auto [object, place] = MeshForFile(scene, *node, FileAxes::YUpLeftHanded);
        text << "\n\tFrame " << FrameName(node->name) << " {\n\n";
        WriteMatrix(text, "\t\t", ComposeMatrix(place));
        WriteMesh(text, object);
        text << "\t}\n";
    }
    text << "}\n";
    return std::move(text.bytes);
}
