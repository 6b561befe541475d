#include "engine/edit/mapping/part_fitting.h"

#include "engine/image/colour_classes.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/item_groups.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/modeller/clouds/registration.h"
#include "engine/modeller/mapping/group_pictures.h"
#include "engine/modeller/mapping/kept_normals.h"
#include "engine/modeller/selecting/face_groups.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int partTag = 1;

struct TexturedPart {
    Object3D mesh;             // its faces, all with partTag
    std::vector<int> vertices; // those of the mesh, by their numbers in the whole object
    Vec3 centre;
    GroupPicture picture;
    std::vector<uint8_t> edges; // between the colours of the picture; empty: there is none
};

std::vector<TexturedPart> FindParts(const Object3D& object) {
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(object);
    BuildFaceNeighbours(*copy);
    const int count = LabelFaceGroupsRecursive(*copy) - 1;
    std::vector<int> partOf;
    for (const ObjectFace& face : copy->faces) {
        partOf.push_back(face.tag - 1);
    }
    const GroupedNumbers faces = GroupNumbers(partOf, count);

    std::vector<TexturedPart> parts(count);
    std::vector<int> owner(object.vertices.size(), -1), number(object.vertices.size());
    for (int i = 0; i < count; i++) {
        TexturedPart& part = parts[i];
        const auto take = [&](int vertex) {
            if (std::exchange(owner[vertex], i) != i) {
                number[vertex] = static_cast<int>(part.vertices.size());
                part.vertices.push_back(vertex);
                part.mesh.vertices.push_back(object.vertices[vertex]);
            }
            part.centre += Position(object.vertices[vertex]);
            return number[vertex];
        };
        for (const int face : faces[i]) {
            ObjectFace& taken = part.mesh.faces.emplace_back(object.faces[face]);
            taken.n0 = take(taken.n0);
            taken.n1 = take(taken.n1);
            taken.n2 = take(taken.n2);
            taken.tag = partTag;
        }
        part.centre *= 1 / (3 * static_cast<float>(part.mesh.faces.size()));
    }
    return parts;
}

ColourClass ClassOfTexel(const uint8_t* texel) {
    constexpr uint8_t leastAlpha = 190;
    return texel[3] >= leastAlpha ? ClassifyColour(texel[0], texel[1], texel[2])
                                  : ColourClass::Grey;
}

// Where a texel has another colour than the one to its right.
std::vector<uint8_t> FindColourEdges(const ImageBuffer& picture) {
    std::vector<uint8_t> edges(size_t{1} * picture.width * picture.height);
    for (size_t i = 0; i + 1 < edges.size(); i++) {
        const uint8_t* texel = &picture.pixels[4 * i];
        const bool isLast = i % picture.width + 1 == static_cast<size_t>(picture.width);
        edges[i] = !isLast && ClassOfTexel(texel) != ClassOfTexel(texel + 4) ? 255 : 0;
    }
    return edges;
}

std::vector<Vec3> EdgePoints(const Object3D& object, TexturedPart& part) {
    for (size_t i = 0; i < part.vertices.size(); i++) { // it may have moved
        SetPosition(part.mesh.vertices[i], Position(object.vertices[part.vertices[i]]));
    }
    return SampleMaskedGroupPoints(part.mesh, partTag, part.picture, part.edges);
}

// Null: no later part shows a picture.
TexturedPart* NearestLater(std::vector<TexturedPart>& parts, size_t part) {
    float best = 10000;
    TexturedPart* nearest = nullptr;
    for (size_t i = part + 1; i < parts.size(); i++) {
        const float distance = Vec3Length(parts[i].centre - parts[part].centre);
        if (!parts[i].edges.empty() && distance < best) {
            best = distance;
            nearest = &parts[i];
        }
    }
    return nearest;
}

void FitParts(Object3D& object, SlotPictures& pictures, JobControl& control) {
    constexpr float partOfWay = 0.1f;
    const KeptNormals kept(object);
    std::vector<TexturedPart> parts = FindParts(object);
    for (TexturedPart& part : parts) {
        if (control.cancelled) {
            return;
        }
        if (auto group = ExtractFaceGroupTexture(
                part.mesh, partTag,
                [&](int texture) -> const ImageBuffer& { return pictures[texture]; })) {
            part.picture = std::move(*group);
            part.edges = FindColourEdges(part.picture.picture);
            part.picture.picture.pixels = std::vector<uint8_t>(); // only its size is needed now
        }
    }
    for (size_t i = 0; i < parts.size() && !control.cancelled; i++) {
        control.progress = static_cast<float>(i) / static_cast<float>(parts.size());
        const std::vector<Vec3> goal =
            parts[i].edges.empty() ? std::vector<Vec3>() : EdgePoints(object, parts[i]);
        TexturedPart* moved = goal.empty() ? nullptr : NearestLater(parts, i);
        const std::vector<Vec3> points =
            moved == nullptr ? std::vector<Vec3>() : EdgePoints(object, *moved);
        if (points.empty()) {
            continue;
        }
        const Vec3 sight = parts[i].centre + moved->centre; // around the origin it has no direction
        Mat4 view;
        Mat4LookAlong(view, {}, Vec3LengthSquared(sight) > 0 ? sight : Vec3{0, 0, 1}, 0);
        const Mat4 fit = FitTranslationInViewPlane(points, goal, partOfWay, view);
        for (const int vertex : moved->vertices) {
            SetPosition(object.vertices[vertex],
                        Transformed(Position(object.vertices[vertex]), fit));
        }
    }
    ComputeNormalsKeepingSeams(object);
}

} // namespace

Outcome FitFaceGroupsByTextureEdges(Edit& edit) {
    const auto fit = [textures = std::make_shared<const SceneTextures>(edit.scene)](
                         Object3D& copy, JobControl& control) {
        SlotPictures pictures(*textures);
        FitParts(copy, pictures, control);
        return DuplicateObject3D(copy);
    };
    return RebuildMeshesLater(edit, SingleTarget(edit.scene), ShapeIs::Other, fit,
                              "Fitting Parts...");
}
