#include "engine/formats/fbx/fbx_figures.h"

#include <algorithm>
#include <cmath>

#include "engine/formats/fbx/fbx_skeleton.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_skin.h"
#include "engine/mesh/mesh_merger.h"
#include "engine/mesh/transforms.h"

namespace {

constexpr int bonesWithoutRemark = 128;

// A skinned object around its middle, and its bones.
struct Figure {
    Object3D object;
    Vec3 place;
    Skeleton skeleton;
};

bool IsUnbound(const ObjectVertex& vertex) {
    return vertex.weights[0] == 0;
}

// The children of the added root that have children themselves.
std::vector<int> TopBones(const Skeleton& skeleton) {
    std::vector<int> tops = skeleton.bones[0].children;
    std::erase_if(tops, [&](int bone) { return skeleton.bones[bone].children.empty(); });
    return tops;
}

void RemarkOnRig(const FbxRig& rig, const Skeleton& skeleton, ModelResult& result) {
    const bool multipleRoots = rig.slotOfBone[0] < 0 && TopBones(skeleton).size() > 1;
    if (rig.wantedBones > bonesWithoutRemark) {
        AddRemark(result, multipleRoots
                              ? "Number of nodes was greater than 128 and Multiple roots detected."
                              : "Number of nodes was greater than 128.");
    } else if (multipleRoots) {
        AddRemark(result, "Multiple roots detected.");
    }
    if (rig.wantedBones > maximumModelBones) {
        AddRemark(result,
                  "The skeleton was reduced to " + std::to_string(maximumModelBones) + " bones.");
    }
    if (rig.baking.isThinned) {
        AddRemark(result, keysThinned);
    }
    if (rig.baking.isCut) {
        AddRemark(result, "A skeleton has " + std::to_string(boneKeyCount) +
                              " keys; what the takes hold beyond them was left out.");
    }
    RemarkOnTakes(rig.baking.takes, result);
}

// Centres the object, which stands in the world, and gives it the rig with its keys. An added root
// comes to lie below the middle, on the ground.
Figure BuildFigure(const FbxAssembly& assembly, const FbxRig& rig, Object3D object,
                   ModelResult& result) {
    Figure figure;
    figure.object = std::move(object);
    Vec3 middle;
    CenterObjectOnBounds(figure.object, middle);
    figure.place = PlaceThatStays(assembly, middle);
    TransformModelObject(figure.object, ComposeMatrix(middle - figure.place));
    const Mat4 toObject = assembly.toSystem * ComposeMatrix(-figure.place);
    figure.skeleton = BuildFbxSkeleton(assembly.state, rig, toObject);
    if (rig.slotOfBone[0] < 0) {
        Vec3 sum;
        float lowest = 0;
        for (const ObjectVertex& vertex : figure.object.vertices) {
            sum += Position(vertex) * (1.0f / VertexCount(figure.object));
            lowest = std::max(lowest, vertex.y);
        }
        figure.skeleton.bones[0].pivot = {sum.x, lowest, sum.z};
    }
    if (!BakeLimbTakes(assembly.state, rig, toObject, figure.skeleton)) {
        AddRemark(result, "Bones that stretch unevenly move only roughly as in the file.");
    }
    figure.skeleton.takes = rig.baking.takes;
    RemarkOnRig(rig, figure.skeleton, result);
    return figure;
}

// Vertices that no bone moves follow the root.
ModelNode& PutFigure(ModelScene& scene, int id, const std::string& name, Figure figure) {
    for (ObjectVertex& vertex : figure.object.vertices) {
        if (IsUnbound(vertex)) {
            BindVertex(vertex, {}, figure.skeleton.root);
        }
    }
    ModelNode& node = ModelSceneAddObject(scene, id, name, std::move(figure.object));
    node.object->x = figure.place.x;
    node.object->y = figure.place.y;
    node.object->z = figure.place.z;
    node.skeleton = std::make_unique<Skeleton>(std::move(figure.skeleton));
    node.boundByFile = true;
    return node;
}

ModelNode& AddFigure(ModelScene& scene, const std::string& name, Figure figure) {
    return PutFigure(scene, static_cast<int>(scene.nodes.size()), name, std::move(figure));
}

// ---- Alternatives

// The object with only this tree of the figure's bones. Vertices lose the weights of other bones.
Figure FigureOfTree(const Figure& whole, Object3D object, int top) {
    Figure figure = {std::move(object), whole.place, whole.skeleton};
    Skeleton& skeleton = figure.skeleton;
    for (int key = 0; key < std::ssize(skeleton.keys); key++) {
        const Vec3 way = KeyPose(skeleton, key, 0).translation;
        EditKeyPose(skeleton, key, top).translation += way;
    }
    const std::vector<int> newIds = ReorderBones(skeleton, CollectSkeletonBones(skeleton, top));
    skeleton.root = 0;
    for (ObjectVertex& vertex : figure.object.vertices) {
        std::array<BoneWeight, 4> weights;
        for (size_t i = 0; i < weights.size(); i++) {
            const int bone = newIds[vertex.bones[i]];
            weights[i] = {bone, bone < 0 ? 0 : vertex.weights[i]};
        }
        if (!IsUnbound(vertex)) {
            BindVertex(vertex, weights, 0);
        }
    }
    return figure;
}

// The nearest bone with several children, else the root.
int NearestFork(const Skeleton& skeleton, const Vec3& point) {
    int nearest = skeleton.root;
    float least = INFINITY;
    for (int id = 0; id < CountBones(skeleton); id++) {
        const float distance = Vec3LengthSquared(skeleton.bones[id].pivot - point);
        if (skeleton.bones[id].children.size() > 1 && distance < least) {
            nearest = id;
            least = distance;
        }
    }
    return nearest;
}

Figure CorrectedFigure(const Figure& whole, int top) {
    Figure figure = FigureOfTree(whole, std::move(*DuplicateObject3D(whole.object)), top);
    for (ObjectVertex& vertex : figure.object.vertices) {
        if (IsUnbound(vertex)) {
            BindVertex(vertex, {}, NearestFork(figure.skeleton, Position(vertex)));
        }
    }
    return figure;
}

// One of the joined meshes.
struct FigurePart {
    std::string name;
    int firstFace = 0, endFace = 0;
};

// The faces of the part that hang on the last tree that has any. No value: none has.
std::optional<Figure> FigureOfPart(Figure& whole, const FigurePart& part,
                                   const std::vector<int>& tops) {
    for (auto top = tops.rbegin(); top != tops.rend(); ++top) {
        std::vector<char> inTree(whole.skeleton.bones.size());
        WalkBones(whole.skeleton, *top, [&](int bone, int) { inTree[bone] = true; });
        const auto hangs = [&](int index) {
            const ObjectVertex& vertex = whole.object.vertices[index];
            return inTree[vertex.bones[0]] && (vertex.weights[1] == 0 || inTree[vertex.bones[1]]);
        };
        const auto faces =
            std::span(whole.object.faces).subspan(part.firstFace, part.endFace - part.firstFace);
        bool found = false;
        for (ObjectFace& face : faces) {
            face.tag = hangs(face.n0) || hangs(face.n1) || hangs(face.n2) ? 1 : 0;
            found = found || face.tag == 1;
        }
        if (found) {
            const std::unique_ptr<Object3D> object = ExtractTaggedFaces(whole.object, 1);
            std::ranges::for_each(faces, [](ObjectFace& face) { face.tag = 0; });
            std::ranges::for_each(object->faces, [](ObjectFace& face) { face.tag = 0; });
            return FigureOfTree(whole, std::move(*object), *top);
        }
    }
    return std::nullopt;
}

void AddCompiledTree(ModelScene& scene, Figure whole, const std::vector<FigurePart>& parts,
                     bool withAlternatives) {
    const std::string name = "COMPILED TREE (" + std::to_string(parts.size()) + ")";
    const std::vector<int> tops = TopBones(whole.skeleton);
    std::vector<std::pair<std::string, Figure>> alternatives;
    if (withAlternatives && tops.size() == 1) {
        if (std::ranges::any_of(whole.object.vertices, IsUnbound)) {
            alternatives.emplace_back("*CORECTED " + name, CorrectedFigure(whole, tops[0]));
        }
    } else if (withAlternatives && tops.size() == scene.nodes.size()) {
        for (const FigurePart& part : parts) {
            if (std::optional<Figure> figure = FigureOfPart(whole, part, tops)) {
                alternatives.emplace_back("*TREE " + part.name, std::move(*figure));
            }
        }
    }
    AddFigure(scene, name, std::move(whole));
    for (auto& [alternativeName, figure] : alternatives) {
        AddFigure(scene, alternativeName, std::move(figure)).isAlternative = true;
    }
}

// ---- Limbs alone

void AddTreeWithoutObject(const FbxAssembly& assembly, ModelResult& result) {
    constexpr float boneSizeOfWhole = 0.05f;
    constexpr float shortestLinkInFile = 0.1f;
    const FbxRig rig = BuildFbxRig(assembly.state, {}, false);
    const Skeleton skeleton = BuildFbxSkeleton(assembly.state, rig, assembly.toSystem);
    const PivotExtents extents = ComputePivotExtents(skeleton, skeleton.root);
    Object3D object = BuildBoneMeshObject(
        skeleton, boneSizeOfWhole * Vec3Length(extents.largest - extents.smallest),
        Vec3Length(Transformed({shortestLinkInFile, 0, 0}, assembly.toSystem)));
    if (!object.faces.empty()) {
        std::ranges::for_each(object.faces, [](ObjectFace& face) { face.nt = -1; });
        AddFigure(result.scene, "Tree without Object",
                  BuildFigure(assembly, rig, std::move(object), result));
    }
}

} // namespace

bool AddFbxFigures(const FbxAssembly& assembly, std::span<const FbxShownMesh> shown,
                   ModelResult& result) {
    const FbxImportState& state = assembly.state;
    std::vector<FbxShownMesh> skinned;
    std::vector<ModelNode*> plainNodes;
    for (size_t i = 0; i < shown.size(); i++) {
        if (!shown[i].geometry->influences.empty() && !state.slots[shown[i].slot].isLowerLevel) {
            skinned.push_back(shown[i]);
            plainNodes.push_back(&result.scene.nodes[i]);
        }
    }
    if (shown.empty()) {
        AddTreeWithoutObject(assembly, result);
    }
    if (skinned.empty()) {
        return true;
    }

    const bool inOwnNode = state.isText && skinned.size() == 1;
    const FbxRig rig = BuildFbxRig(state, skinned, inOwnNode);
    MeshMerger merger;
    std::vector<FigurePart> parts;
    for (size_t i = 0; i < skinned.size(); i++) {
        const auto& [slot, geometry] = skinned[i];
        std::optional<PolygonObject> built = BuildFbxGeometryObject(
            state, slot, *geometry, assembly.materials, {rig.rest, assembly.toSystem});
        if (!built) {
            return false;
        }
        ApplyFbxClusterWeights(state, rig, *geometry, *built);
        const int firstFace = static_cast<int>(merger.faces.size());
        parts.push_back({plainNodes[i]->name, firstFace, firstFace + FaceCount(built->object)});
        MeshMergerAddObject(merger, built->object);
        plainNodes[i]->isAlternative = !inOwnNode;
    }
    Figure figure = BuildFigure(assembly, rig, std::move(*MeshMergerToObject(merger)), result);
    if (inOwnNode) {
        PutFigure(result.scene, plainNodes[0]->id, parts[0].name, std::move(figure));
    } else {
        AddCompiledTree(result.scene, std::move(figure), parts,
                        !state.isText && rig.slotOfBone[0] < 0);
    }
    return true;
}
