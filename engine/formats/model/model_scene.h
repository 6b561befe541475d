#pragma once

// The container between model files and the editor's objects: every reader fills one, and every
// writer walks one.
//
// All in it follows the system's conventions, whatever the file's are: up is -y (model_axes.h),
// faces run as object3d.h says, and the map coordinate v runs from the picture's top down. A vertex
// stands in the model at its position * ModelNodePlacement(node).

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/animation/skeleton.h"
#include "engine/image/image_buffer.h"
#include "engine/image/texture_slots.h"
#include "engine/mesh/object3d.h"

// No reader makes more vertices, faces or key vertices than this: a small file that repeats its
// meshes must not ask for all memory.
constexpr int64_t maximumModelElements = 50'000'000;
// A face has 16 bits for the id of its material.
constexpr int maximumModelMaterials = 32767;

// A face names its material by the id, in `nt`; -1: none.
struct ModelMaterial {
    int id = 0;
    int textureId = -1; // -1: none
    int secondTextureId = -1;
    int reserved = -1;
    Vec3 firstColour;
    Vec3 secondColour = {1, 1, 1};
    Vec3 thirdColour = {1, 1, 1};
};

// The path of a texture for which the model has no picture: it gets a generated one.
constexpr std::string_view generatedPicturePath = "BLENDER";

// The picture is the first of these that is there: pixels, an embedded file, the file of the path.
struct ModelTexture {
    int id = 0;
    std::string path;              // as the model names it
    ImageBuffer picture;           // made by the reader, or handed to a writer
    std::vector<uint8_t> embedded; // a picture file inside the model; the path is its name
    std::string foundPath; // where the file of the path lies; empty: not found or looked for
    Vec3 tint = {1, 1, 1}; // multiplies the light of a picture from a file, not that of `picture`
    // Of a project's texture: opacity and glow, and the slot of its height map.
    TextureSettings settings;
    SceneTextureSlot relief;
    bool isGuessed = false; // no file names the picture, so nobody misses it
    bool hasAlpha = false;
    bool used = false; // by a node that is being imported
    int firstMode = 1, secondMode = 1;
    Vec4 rectangle = {0, 0, 1, 1};
    Mat4 mapping; // its upper left 2 x 2 part is applied to the maps by ModelSceneAddGroup
};

// Bits of ModelNode::flags, as the system's own files store them.
constexpr int modelNodeMesh = 1;
constexpr int modelNodeAroundPivot = 2; // its keys act around its pivot
constexpr int modelNodeSkinned = 4;     // it has influences
constexpr int modelNodeWithoutGeometry = 8;

struct ModelKey {
    int frame = 0;
    Quat rotation;
    Vec3 position;
};

// How another node moves a vertex.
struct ModelInfluence {
    Vec3 offset; // the vertex in that node's space
    float weight = 0;
    int nodeId = 0;
};
using ModelVertexWeights = std::vector<ModelInfluence>;

struct ModelNode {
    int id = 0; // unique in the scene
    std::string name;
    int flags = 0;
    int parentId = -1;                // -1 and 0: none
    std::unique_ptr<Object3D> object; // null: no mesh
    // Another form of faces that other nodes hold, too, such as a figure without its bones. Users
    // may choose it by name; an import of the whole model leaves it out.
    bool isAlternative = false;

    // Relative to the parent. The scales are stored in files and move nothing.
    Vec3 position, scale = {1, 1, 1};
    Quat rotation;
    Vec3 pivotPosition, pivotScale = {1, 1, 1};
    Quat pivotRotation;
    Mat4 resultTransform, resultRotation; // by ModelSceneEvaluate

    std::vector<ModelKey> keys;
    std::vector<ModelVertexWeights> influences; // of each vertex of a skinned node
    std::vector<ModelKey> frames; // where the object stands in each frame of the model

    std::unique_ptr<Skeleton> skeleton; // in the object's space; null: none
    bool boundByFile = false;           // the vertices' bones and weights are the file's
    std::string linkedFile;             // name of another model that this node stands for
};

struct ModelScene {
    std::deque<ModelNode> nodes; // appending leaves references valid
    std::vector<ModelMaterial> materials;
    std::vector<ModelTexture> textures;
};

// ---- Filling

ModelNode& ModelNodeAppend(ModelScene& scene, int id);
// The first node with this id, or a new one.
ModelNode& ModelNodeFindOrAdd(ModelScene& scene, int id);
ModelMaterial& ModelSceneNewMaterial(ModelScene& scene);
ModelTexture& ModelSceneNewTexture(ModelScene& scene);

// Gives the node of this id the object, with the matrix baked into it (TransformModelObject) and
// its position and rotation at 0; one that is very far away stands at a FarPlaceOf its vertices.
// Nodes and objects are named in UTF-8.
ModelNode& ModelSceneAddObject(ModelScene& scene, int id, std::string_view name, Object3D object,
                               const Mat4& matrix = {});
// The same as a new node, whose id is its place in the list.
ModelNode& ModelSceneAddObject(ModelScene& scene, std::string_view name, Object3D object,
                               const Mat4& matrix = {});

// Adds a texture and a material that shows it, both with this id.
ModelTexture& ModelSceneAddTexture(ModelScene& scene, int id, std::string_view path);

// What the numbers of a colour from 0 to 1 are: what screens get, or amounts of light, as in glTF.
enum class ColourScale : uint8_t { Screen, Light };
// Of plain colours in exported files, by the program that wrote them. Blender writes light.
ColourScale ScaleOfColours(std::string_view program);

// The same for a material without a picture: its texture is a small picture of the colour.
ModelTexture& ModelSceneAddColour(ModelScene& scene, int id, const Vec3& colour,
                                  ColourScale scale = ColourScale::Screen);

// Multiplies the picture's colours by an amount of light.
void TintPicture(ImageBuffer& picture, const Vec3& tint);

// ---- Finding; null: there is none

ModelNode* ModelSceneFindNode(ModelScene& scene, std::string_view name); // the first
// The last with the id.
const ModelMaterial* ModelSceneFindMaterial(const ModelScene& scene, int id);
const ModelTexture* ModelSceneFindTexture(const ModelScene& scene, int id);
ModelTexture* ModelSceneFindTexture(ModelScene& scene, int id);

// Without the alternatives.
std::vector<const ModelNode*> NodesWithObjects(const ModelScene& scene);
// An object may show the mesh of another node, whose place is its impostorIndex.
const Object3D& ShownMesh(const ModelScene& scene, const ModelNode& node);

// ---- Placing

// Gives each face the `ref` of its texture's alpha and each vertex its texture's id as the tag (-1:
// none), and applies the textures' mappings, which become the identity.
void ModelSceneAddGroup(ModelScene& scene);

// Computes the result matrices of all nodes, and the calculated positions and normals of skinned
// ones. Below frame 1 keys don't count. A node whose parent is missing, or that is its own
// ancestor, stands like one without a parent.
void ModelSceneEvaluate(ModelScene& scene, int frame = -1);

// The object's own position and rotation, then the node's result. The node has an object.
Mat4 ModelNodePlacement(const ModelNode& node);
