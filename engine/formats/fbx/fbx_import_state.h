#pragma once

// What an FBX file holds, with its connections resolved into numbers of these lists. It points into
// the file's nodes, and everything is still in the file's axes and units.

#include <array>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "engine/formats/fbx/fbx_curves.h"
#include "engine/formats/fbx/fbx_nodes.h"
#include "engine/formats/model/far_places.h"
#include "engine/formats/model/model_scene.h"
#include "engine/math/vectors.h"

// How a model takes over its parent's scaling. The values are those of "InheritType".
enum class FbxInheritance { AlongOwnAxes, Whole, WithoutParentsOwn };

// Rotations are Euler degrees.
struct FbxTransform {
    Vec3 lclTranslation, lclRotation, lclScaling = {1, 1, 1}; // these can be animated
    ExactPoint exactTranslation = {};                         // the first, as the file has it
    Vec3 preRotation, postRotation;
    Vec3 rotationOffset, rotationPivot, scalingOffset, scalingPivot;
    int rotationOrder = 0;
    // The order, the pre- and the post-rotation count only for an active rotation whose space isn't
    // for its limits alone.
    bool rotationActive = true, rotationSpaceForLimitOnly = false;
    FbxInheritance inheritance = FbxInheritance::Whole;
    // These move the model's mesh, but not its children.
    Vec3 geometricTranslation, geometricRotation, geometricScaling = {1, 1, 1};
};

// A model: something that has a place in the scene.
struct FbxModelSlot {
    std::string name;
    FbxTransform transform;
    int parent = -1;
    int meshIndex = -1; // several models may show one mesh
    bool isLimb = false;
    bool isLevelGroup = false; // its children show one thing, each with less detail than the last
    bool isLowerLevel = false; // not the finest of these, or below one
    std::vector<int> materialList; // polygons name their materials by the place in this list
    std::vector<int> textureList;  // and in old files their textures in this one
};

struct FbxMeshEntry {
    const FbxNode* node = nullptr;
    std::vector<int> skins;
    std::string_view uvSet = {}; // the layer of map coordinates that its pictures ask for
};

// The share of one bone in a skin.
struct FbxCluster {
    const FbxNode* node = nullptr; // has the "Indexes" of control points and their "Weights"
    int model = -1;                // the bone
    Mat4 transform;                // from the mesh's space to the bone's
    Mat4 transformLink;            // from the bone's space to the world, when the skin was bound
    ExactPoint linkPlace = {};     // the translation of that, as the file has it
};

struct FbxMaterialEntry {
    Vec3 colour = {0.8f, 0.8f, 0.8f};
    int texture = -1;
    int textureRank = 0; // how well the texture serves as the material's colour
};

struct FbxTextureEntry {
    std::string fileName;
    Vec3 translation, scaling = {1, 1, 1}; // of the map coordinates
    std::string_view uvSet;
    int video = -1;
    int firstLayer = -1; // the texture that stands for a layered one
};

struct FbxVideoEntry {
    std::string fileName;
    const FbxNode* content = nullptr; // the embedded picture
};

// The numbers of lclTranslation, lclRotation and lclScaling, in this order.
constexpr int fbxChannelCount = 9;

struct FbxChannel {
    int curve = -1;
    std::optional<float> defaultValue; // without one the model's own value holds
};
using FbxTrack = std::array<FbxChannel, fbxChannelCount>;

struct FbxTake {
    std::string name;
    double start = 0, stop = 0;     // in seconds, as the file states them
    std::map<int, FbxTrack> tracks; // by model
};

constexpr double centimetresToUnits = 0.01; // floats err by decimetres on maps

struct FbxImportState {
    bool isText = false;
    bool isOurs = false; // this program wrote it: see fbxCreator
    ColourScale colourScale = ColourScale::Screen;
    // Rows: where the file's x, y and z point in the usual space, whose y is up and z to the front.
    Mat4 axes;
    double unitScale = 1; // centimetres to the unit
    // Where the whole scene stands if it has the coordinates of a map, in the file's axes but in
    // the system's units. All else in here is relative to it.
    Vec3 place;
    double framesPerSecond = 30;

    std::vector<FbxModelSlot> slots;
    std::vector<int> parentsFirst; // all slots, each behind its parent
    std::vector<FbxMeshEntry> meshes;
    std::vector<std::vector<int>> skins; // the clusters of each
    std::vector<FbxCluster> clusters;
    std::vector<FbxMaterialEntry> materials;
    std::vector<FbxTextureEntry> textures;
    std::vector<FbxVideoEntry> videos;
    std::vector<FbxKeyList> curves;
    std::vector<FbxTake> takes;
    std::set<std::string> leftOut; // kinds of things that an import doesn't take: "blend shapes"
};

// No value: the file is damaged.
std::optional<FbxImportState> ReadFbxImportState(const FbxNode& document, bool isText);
