#include "engine/edit/textures/texture_meshes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>

#include "engine/edit/textures/point_clouds.h"
#include "engine/geometry/boundary_loops.h"
#include "engine/image/colour_classes.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/vertex_places.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/modeller/modelling/raised_vertices.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/texture_pixels.h"
#include "platform/basics/convert.h"
#include "platform/jobs/jobs.h"

namespace {

Vec3 Normalized(const Vec3& vector) {
    const float length = std::sqrt(Vec3Dot(vector, vector));
    return length > 0 ? vector * (1 / length) : vector;
}

int16_t ClassOf(const ObjectVertex& vertex) {
    const Vec4 colour = VertexColour(vertex);
    const auto byte = [](float part) { return TruncateToInt(part * 255 + 0.01f); };
    return static_cast<int16_t>(ClassifyColour(byte(colour.x), byte(colour.y), byte(colour.z)));
}

// Between vertices; the weights and bones are those of the first.
ObjectVertex MeanVertex(const Object3D& mesh, std::span<const int> vertices) {
    const float part = 1 / static_cast<float>(vertices.size());
    ObjectVertex mean = mesh.vertices[vertices[0]];
    Vec3 position, normal;
    mean.u = mean.v = 0;
    for (const int i : vertices) {
        const ObjectVertex& vertex = mesh.vertices[i];
        position = position + Position(vertex) * part;
        normal = normal + vertex.normal;
        mean.u += vertex.u * part;
        mean.v += vertex.v * part;
    }
    SetPosition(mean, position);
    mean.normal = Normalized(normal);
    mean.keyFlag = 0;
    return mean;
}

int Wrapped(float coordinate, int size) {
    const int place = TruncateToInt(coordinate * static_cast<float>(size)) % size;
    return place < 0 ? place + size : place;
}

// The heights of the slots that the faces show.
using HeightMaps = std::map<int, ImageBuffer>;

HeightMaps HeightsOf(const SceneTextures& textures, const Object3D& mesh) {
    HeightMaps maps;
    for (const ObjectFace& face : mesh.faces) {
        if (!IsTextureSlot(face.nt) || !textures.bumpSlots[face.nt].used ||
            maps.contains(face.nt)) {
            continue;
        }
        if (const CopyOnWrite<ImageBuffer> heights = BumpPixels(textures, face.nt);
            !heights->pixels.empty()) {
            maps[face.nt] = *heights;
        }
    }
    return maps;
}

// Into four each, `times` times. The faces beside them are divided at the same points, so that no
// holes open.
std::unique_ptr<Object3D> DivideMarkedFaces(std::unique_ptr<Object3D> mesh, int times,
                                            const JobControl& control) {
    for (int i = 0; i < times && !control.cancelled; i++) {
        const std::vector<int> places = FindVertexPlaces(*mesh);
        std::vector<char> isMarked(places.size());
        for (const ObjectFace& face : mesh->faces) {
            for (int corner = 0; corner < 3 && face.mark != 0; corner++) {
                isMarked[places[Corner(face, corner)]] = 1;
            }
        }
        for (size_t vertex = 0; vertex < places.size(); vertex++) {
            mesh->vertices[vertex].tag = isMarked[places[vertex]];
        }
        mesh = TesselateTaggedVertices(*mesh);
    }
    return mesh;
}

// Of the marked faces.
void RaiseFaces(Object3D& mesh, const HeightMaps& maps, float depth, bool keepsBorder) {
    std::vector<int> textures(mesh.vertices.size(), -1);
    for (const ObjectFace& face : mesh.faces) {
        if (face.mark != 0) {
            textures[face.n0] = textures[face.n1] = textures[face.n2] = face.nt;
        }
    }
    const std::vector<char> isHeld =
        keepsBorder ? FindOpenVertices(mesh) : std::vector<char>(mesh.vertices.size());
    std::vector<std::optional<float>> heights(mesh.vertices.size());
    for (size_t i = 0; i < mesh.vertices.size(); i++) {
        const ObjectVertex& vertex = mesh.vertices[i];
        const auto found = maps.find(textures[i]);
        if (found == maps.end() || isHeld[i] || !std::isfinite(vertex.u) ||
            !std::isfinite(vertex.v)) {
            continue;
        }
        const ImageBuffer& map = found->second;
        const size_t pixel = static_cast<size_t>(Wrapped(vertex.v, map.height)) * map.width +
                             Wrapped(vertex.u, map.width);
        heights[i] = depth * static_cast<float>(map.pixels[pixel]) / 255;
    }
    MoveAlongNormals(mesh, heights);
}

struct RaisedMesh {
    ObjectRef object;
    std::unique_ptr<Object3D> mesh; // the marked faces are raised
    float depth = 0;
};

struct RaisedMeshes {
    SceneTextures textures;
    std::vector<RaisedMesh> meshes;
    BumpTesselation options;
};

void RaiseMeshes(RaisedMeshes& raised, JobControl& control) {
    const auto& [iterations, scale, keepsBorder] = raised.options;
    float done = 0;
    for (auto& [object, mesh, depth] : raised.meshes) {
        mesh = DivideMarkedFaces(std::move(mesh), std::min(iterations, mostBumpIterations) - 1,
                                 control);
        if (control.cancelled) {
            return;
        }
        RaiseFaces(*mesh, HeightsOf(raised.textures, *mesh), depth, keepsBorder);
        for (ObjectFace& face : mesh->faces) {
            face.tag = face.mark = 0;
        }
        ComputeVertexNormals(*mesh);
        ReportProgress(&control, ++done / static_cast<float>(raised.meshes.size()));
    }
}

} // namespace

std::unique_ptr<Object3D> ShapeByColourClasses(const SceneTextures& textures,
                                               const Object3D& mesh) {
    auto shaped = DuplicateObject3D(mesh);
    BakeVertexTextureColours(textures, *shaped);
    for (ObjectVertex& vertex : shaped->vertices) {
        vertex.group = ClassOf(vertex);
    }

    std::map<std::array<int, 2>, int> middles; // of edges
    const auto middleOf = [&](int a, int b) {
        const std::array<int, 2> edge = {std::min(a, b), std::max(a, b)};
        const auto [entry, isNew] = middles.try_emplace(edge, VertexCount(*shaped));
        if (isNew) {
            shaped->vertices.push_back(MeanVertex(*shaped, edge));
        }
        return entry->second;
    };
    const std::vector<ObjectFace> faces = std::move(shaped->faces);
    shaped->faces.clear();
    const auto add = [&](const ObjectFace& source, int a, int b, int c) {
        ObjectFace face = source;
        SetFaceIndices(face, a, b, c);
        for (int corner = 0; corner < 3; corner++) {
            const ObjectVertex& vertex = shaped->vertices[Corner(face, corner)];
            face.map[corner] = {vertex.u, vertex.v};
        }
        shaped->faces.push_back(face);
    };
    for (const ObjectFace& face : faces) {
        const auto classOf = [&](int vertex) { return shaped->vertices[vertex].group; };
        int p = face.n0, q = face.n1, r = face.n2;
        if (classOf(p) == classOf(q) && classOf(q) == classOf(r)) {
            shaped->faces.push_back(face);
            continue;
        }
        if (classOf(p) != classOf(q) && classOf(q) != classOf(r) && classOf(r) != classOf(p)) {
            const int pq = middleOf(p, q), qr = middleOf(q, r), rp = middleOf(r, p);
            const int centre = VertexCount(*shaped);
            shaped->vertices.push_back(MeanVertex(*shaped, std::array{p, q, r}));
            add(face, q, qr, pq);
            add(face, pq, qr, centre);
            add(face, r, rp, qr);
            add(face, qr, rp, centre);
            add(face, p, pq, rp);
            add(face, rp, pq, centre);
            continue;
        }
        // r becomes the corner that has another class than the two others.
        while (classOf(p) != classOf(q)) {
            const int first = p;
            p = q;
            q = r;
            r = first;
        }
        const int qr = middleOf(q, r), rp = middleOf(r, p);
        add(face, r, rp, qr);
        add(face, q, qr, rp);
        add(face, q, rp, p);
    }
    shaped->keys.clear();
    shaped->hasNeighbours = false;
    shaped->changed = true;
    return shaped;
}

Outcome ShapeTextureFromBasicColours(Edit& edit, int divisions) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> objects = SingleTarget(scene);
    // The colours take the place of the weights that bones need.
    if (objects.empty() || ObjectOf(scene, objects[0]).faces.empty() ||
        !ObjectOf(scene, objects[0]).keys.empty() ||
        (!objects[0].added && scene.worldSkeletons[objects[0].index] != nullptr)) {
        return NothingToDo();
    }
    const auto shape = [textures = SceneTextures(scene), divisions](
                           Object3D& copy, JobControl& control) -> std::unique_ptr<Object3D> {
        std::unique_ptr<Object3D> divided;
        for (int i = 0; i < divisions && !control.cancelled; i++) {
            divided = Tesselate(divided != nullptr ? *divided : copy);
            ReportProgress(&control, static_cast<float>(i + 1) / static_cast<float>(divisions + 1));
        }
        return control.cancelled
                   ? nullptr
                   : ShapeByColourClasses(textures, divided != nullptr ? *divided : copy);
    };
    return Then(edit,
                RebuildMeshesLater(edit, objects, ShapeIs::Other, shape, "Shaping the texture..."),
                [](Edit&, const Outcome&) { return Done("SHAPE THE TEXTURE"); });
}

Outcome TesselateBump(Edit& edit, const BumpTesselation& options) {
    constexpr float depthOfRadius = 0.2f;
    SceneRecord& scene = edit.scene;
    std::vector<ObjectRef> objects = Targets(scene);
    std::erase_if(objects, [&](ObjectRef object) { return ObjectOf(scene, object).faces.empty(); });
    if (objects.empty()) {
        return NothingToDo();
    }
    JournalLine(edit, "TESSELATEBUMP " + std::to_string(options.iterations) + " " +
                          JournalNumber(options.scale) + (options.keepsBorder ? " 1" : " 0"));
    const bool takesAll = scene.multiSelectMode;
    RaisedMeshes raised = {.textures = scene, .options = options};
    for (const ObjectRef object : objects) {
        const Object3D& mesh = ObjectOf(scene, object);
        RaisedMesh& copy = raised.meshes.emplace_back();
        copy.object = object;
        copy.mesh = DuplicateObject3D(mesh);
        const bool takesSome = !takesAll && HasSelectedFaces(mesh);
        for (ObjectFace& face : copy.mesh->faces) {
            face.mark = !takesSome || face.mark != 0 ? 1 : 0;
        }
        copy.depth = ObjectRadius(mesh) * depthOfRadius * options.scale / 100 *
                     (IsStoredInsideOut(scene, object) ? -1.0f : 1.0f);
    }
    return Later("Bump...", std::move(raised), RaiseMeshes, [](Edit& later, RaisedMeshes& ready) {
        for (auto& [object, mesh, depth] : ready.meshes) {
            ReplaceMesh(later.scene, object, std::move(mesh), ShapeIs::Other);
        }
        return Done("TESSELATE BUMP");
    });
}

Outcome TileMapToTexelCells(Edit& edit) {
    constexpr float cellSide = 32;
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> objects = SingleTarget(scene);
    if (objects.empty() || ObjectOf(scene, objects[0]).faces.empty()) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(scene, objects[0]);
    const int slot = mesh.faces[0].nt;
    if (!IsTextureSlot(slot) || !scene.textureSlots[slot].used) {
        return NothingToDo();
    }
    JournalLine(edit, "TEXTURE UNGROUP");
    const PictureShape picture = *scene.textureSlots[slot].picture;
    const float columns = static_cast<float>(picture.width) / cellSide;
    const float rows = static_cast<float>(picture.height) / cellSide;
    for (ObjectFace& face : mesh.faces) {
        // The middle lies in the cell also when the corners lie on its border.
        const MapTriangle map = VertexMaps(mesh, face);
        const float column = std::floor((map[0].x + map[1].x + map[2].x) / 3 * columns);
        const float row = std::floor((map[0].y + map[1].y + map[2].y) / 3 * rows);
        for (int corner = 0; corner < 3; corner++) {
            face.map[corner] = {map[corner].x * columns - column, map[corner].y * rows - row};
        }
    }
    ShareVerticesByFaceMaps(mesh);
    mesh.changed = true;
    return Done();
}
