#include "engine/edit/files/scene_dumps.h"

#include <cmath>

#include "engine/edit/core/targets.h"
#include "engine/formats/model/model_text.h"
#include "engine/io/memory_stream.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/text_numbers.h"

namespace {

// With blanks between them.
std::string Numbers(std::initializer_list<float> values) {
    std::string text;
    for (const float value : values) {
        text += (text.empty() ? "" : " ") + FormatFixed(value, 3);
    }
    return text;
}

template <typename Vector>
std::string Xyz(const Vector& v) {
    return Numbers({v.x, v.y, v.z});
}

float AngleDegrees(Vec3 a, Vec3 b) {
    Vec3Normalize(a);
    Vec3Normalize(b);
    return std::acos(std::clamp(Vec3Dot(a, b), -1.0f, 1.0f)) * radiansToDegrees;
}

// ---- The scene text

enum class Listing { Plain, WithEnvironment, Precalculated };

void ListGeometry(TextWriter& text, const Object3D& mesh, Listing listing) {
    for (int i = 0; i < VertexCount(mesh); i++) {
        const ObjectVertex& vertex = mesh.vertices[i];
        text << i << ": XYZ: " << Xyz(vertex) << " N: " << Xyz(vertex.normal)
             << " UV: " << Numbers({vertex.u, vertex.v});
        if (listing == Listing::Precalculated) {
            text << " UVL: " << Numbers({SecondMap(vertex).x, SecondMap(vertex).y});
        }
        text << '\n';
    }
    for (int i = 0; i < FaceCount(mesh); i++) {
        const ObjectFace& face = mesh.faces[i];
        text << i << ": TRI: " << face.n0 << ' ' << face.n1 << ' ' << face.n2
             << " N: " << Xyz(face.normal) << " NT:" << face.nt;
        if (listing == Listing::WithEnvironment) {
            text << " ENV:" << face.nt2;
        }
        text << " REF:" << face.ref;
        if (listing == Listing::Precalculated) {
            text << " TAG:" << face.tag << " NL-V:" << face.index << ' ' << face.index2;
        }
        text << '\n';
    }
}

void ListWorldObject(TextWriter& text, const Object3D& mesh, const Object3D* precalculated) {
    text << "Name object: [" << mesh.name << "]\nnVertices : " << VertexCount(mesh)
         << "\nnFaces : " << FaceCount(mesh) << "\nStatus : " << mesh.status
         << (precalculated != nullptr ? "\nHas Shadows\n" : "\nOnly object\n");
    ListGeometry(text, mesh, Listing::Plain);
    text << '\n';
    if (precalculated != nullptr) {
        text << ">>Precalc\nnVertices : " << VertexCount(*precalculated)
             << "\nnFaces : " << FaceCount(*precalculated) << '\n';
        ListGeometry(text, *precalculated, Listing::Precalculated);
        text << '\n';
    }
}

void ListAddedObject(TextWriter& text, const Object3D& object, const Object3D& mesh) {
    text << "Name object: [" << object.name << "]\nnVertices : " << VertexCount(mesh)
         << "\nnKeys : " << KeyCount(mesh) << "\nnFaces : " << FaceCount(mesh)
         << "\nStatus : " << object.status << "\nStatus2 : " << object.status2
         << (mesh.envMapped ? "\nHas Envmap\n" : "\nSimple object\n");
    ListGeometry(text, mesh, mesh.envMapped ? Listing::WithEnvironment : Listing::Plain);
    for (int key = 0; key < KeyCount(mesh); key++) {
        text << "Key : " << key << '\n';
        for (int i = 0; const KeyVertex& vertex : mesh.keys[key].vertices) {
            text << i++ << ": XYZ: " << Xyz(vertex.position) << " N: " << Xyz(vertex.normal)
                 << '\n';
        }
    }
    text << '\n';
}

void ListLights(TextWriter& text, const SceneRecord& scene) {
    text << "DAYLIGHT: XYZ: " << Xyz(scene.lightDirection) << " RGB: " << Xyz(scene.lightColor)
         << " AMB: " << Xyz(scene.ambient) << "\nNB: " << scene.lightCount
         << "\nAMBIENT: " << Xyz(scene.ambient2) << '\n';
    for (int i = 0; i < scene.lightCount; i++) {
        const DeviceLight& light = scene.lights[i].fixed;
        text << i << ": XYZ: " << Xyz(light.position) << " RGB: " << Xyz(light.color)
             << " ATT: " << Numbers({light.attenuation}) << " RANGE: " << Numbers({light.range})
             << " FALLOFF: " << Numbers({scene.lights[i].interiorPenumbra}) << '\n';
    }
}

// ---- The C header

struct HeaderTable {
    bool added;
    std::string_view title, arraySuffix, facesEnd, name;
};

std::string HeaderRule(std::string_view title) {
    constexpr size_t width = 81;
    std::string line = "// " + std::string(title) + " ";
    line.resize(width, '/');
    return line + "\n";
}

std::string CFloats(std::initializer_list<float> values, std::string_view between) {
    std::string text;
    for (const float value : values) {
        text += std::string(text.empty() ? "" : between) + FormatFixed(value, 4) + "f";
    }
    return text;
}

std::string_view EndOfRow(int row, int count) {
    return row + 1 < count ? ",\n" : "\n";
}

void WriteHeaderArrays(TextWriter& text, const Object3D& mesh, int number,
                       const HeaderTable& table) {
    text << "float vertices" << table.arraySuffix << number << '[' << VertexCount(mesh)
         << " * 5]={ // x,y,z u,v\n";
    for (int i = 0; i < VertexCount(mesh); i++) {
        const ObjectVertex& vertex = mesh.vertices[i];
        text << '\t' << CFloats({vertex.x, vertex.y, vertex.z}, ",\t") << ",\t\t"
             << CFloats({vertex.u, vertex.v}, ",\t") << EndOfRow(i, VertexCount(mesh));
    }
    text << "};\n\nint faces" << table.arraySuffix << number << '[' << FaceCount(mesh)
         << " * 4]={ // n0,n1,n2,nt\n";
    for (int i = 0; i < FaceCount(mesh); i++) {
        const ObjectFace& face = mesh.faces[i];
        text << '\t' << face.n0 << ",\t" << face.n1 << ",\t" << face.n2 << ",\t" << face.nt
             << EndOfRow(i, FaceCount(mesh));
    }
    text << table.facesEnd << '\n';
}

void WriteHeaderTable(TextWriter& text, SceneRecord& scene, const HeaderTable& table) {
    const std::vector<ObjectRef> objects = AllObjects(scene, table.added);
    const int count = static_cast<int>(objects.size());
    text << HeaderRule(table.title) << '\n';
    for (const ObjectRef object : objects) {
        WriteHeaderArrays(text, MeshOf(scene, object), object.index, table);
    }
    text << "int nb" << table.name << '=' << count << ";\n\ndataobject3d " << table.name << '['
         << count << "]={ \n";
    for (const ObjectRef object : objects) {
        const Object3D& mesh = ObjectOf(scene, object);
        const Object3D& shown = MeshOf(scene, object);
        const Vec3 place = StandingPosition(mesh), turn = StandingRotation(mesh);
        text << "\t{vertices" << table.arraySuffix << object.index << ",faces" << table.arraySuffix
             << object.index << ",\t" << mesh.status << ",\t" << VertexCount(shown) << ','
             << FaceCount(shown) << ",\t" << CFloats({place.x, place.y, place.z}, ",") << ",\t"
             << CFloats({turn.x, turn.y, turn.z}, ",") << '}' << EndOfRow(object.index, count);
    }
    text << "};\n\n";
}

} // namespace

std::vector<uint8_t> WriteFaceMeasures(SceneRecord& scene) {
    TextWriter text;
    for (const ObjectRef object : AllObjects(scene, false)) {
        const Object3D& mesh = ObjectOf(scene, object);
        text << "Name object: [" << mesh.name << "]\n";
        for (int face = 0; face < FaceCount(mesh); face++) {
            const std::array<Vec3, 3> p = FaceCorners(mesh, mesh.faces[face]);
            text << "[Face " << face << ']';
            for (int i = 0; i < 3; i++) {
                text << " l" << i + 1 << '=' << Numbers({Vec3Length(p[(i + 1) % 3] - p[i])});
            }
            for (int i = 0; i < 3; i++) {
                text << " a" << i + 1 << "\u221e="
                     << Numbers({AngleDegrees(p[(i + 1) % 3] - p[i], p[(i + 2) % 3] - p[i])});
            }
            text << '\n';
        }
    }
    return std::move(text.bytes);
}

std::vector<uint8_t> WriteSceneText(SceneRecord& scene) {
    TextWriter text;
    text << "WORLD\n";
    for (const ObjectRef object : AllObjects(scene, false)) {
        ListWorldObject(text, ObjectOf(scene, object),
                        scene.worldStates[object.index].precalculated.get());
    }
    text << "\nADDED\n";
    for (const ObjectRef object : AllObjects(scene, true)) {
        ListAddedObject(text, ObjectOf(scene, object), MeshOf(scene, object));
    }
    text << "\nLIGHTS\n";
    ListLights(text, scene);
    text << "\nLIGHTMAPS\nDim: " << scene.lightmaps->tileSize
         << "\nNb: " << scene.lightmaps->tiles.size() << '\n';
    return std::move(text.bytes);
}

std::vector<uint8_t> WriteLightmapTiles(const SceneRecord& scene) {
    MemoryWriteStream file;
    for (const StoredLightmap& tile : scene.lightmaps->tiles) {
        WriteInt32(file, tile.cells);
        for (size_t i = 0; i + 3 <= tile.pixels.size(); i += 3) {
            WriteBytes(file, std::span(tile.pixels).subspan(i, 3));
            WriteU8(file, 255);
        }
    }
    return std::move(file.bytes);
}

std::vector<uint8_t> WriteCHeaderScene(SceneRecord& scene) {
    TextWriter text;
    text << HeaderRule("SCENE")
         << "\n#ifndef dataobject3d\ntypedef struct {\n\tfloat * vertices;\n\tint * faces;\n"
            "\tint status;\n\tint nv,nf;\n\tfloat x,y,z;\n\tfloat rx,ry,rz;\n} dataobject3d;\n"
            "#endif\n\n";
    WriteHeaderTable(text, scene, {false, "WORLD OBJECTS", "", "\t};\n", "worldobjects"});
    WriteHeaderTable(text, scene, {true, "ADDITIONNALS", "Added", "};\n", "additionnals"});
    text << HeaderRule("END SCENE");
    return std::move(text.bytes);
}
