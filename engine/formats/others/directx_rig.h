#pragma once

// The frames of a DirectX file, and the skins and animations by which they move meshes.

#include <optional>
#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/formats/model/model_files.h"
#include "engine/formats/model/polygon_mesh.h"
#include "engine/formats/others/directx_blocks.h"

// The first one is the file itself, which leads to the system's axes.
struct XFrame {
    std::string_view name;
    int parent = -1; // stands before it
    Mat4 local, world;
};

using XFrameNumbers = std::unordered_map<std::string_view, int>; // by their names

// How a frame moves a mesh.
struct XSkinWeights {
    int frame = 0;
    std::span<const double> vertices, weights;
    Mat4 fromMesh; // to the frame, as they were bound
};

struct XPlacedMesh {
    const XBlock* block = nullptr;
    int frame = 0;
    std::vector<XSkinWeights> skin; // empty: it moves with its own frame
};

struct XCurve {
    int frame = 0;
    int kind = 0;                 // as the file has it
    std::span<const double> keys; // of each: its time, and its values behind their number
};
struct XAnimation {
    std::string_view name;
    std::vector<XCurve> curves;
};
struct XAnimations {
    double ticksPerSecond = 4800;
    std::vector<XAnimation> list; // none without curves
};

// Both leave out what is damaged or names no frame, with a remark.
std::vector<XSkinWeights> ReadXSkin(const XBlock& mesh, const XFrameNumbers& frames,
                                    ModelResult& result);
XAnimations ReadXAnimations(const XBlock& file, const XFrameNumbers& frames, ModelResult& result);

// The bones: the frames that skins name or that move meshes, and all below them.
struct XRig {
    std::vector<int> frameOfBone;
    std::vector<int> boneOfFrame; // its own, or that of the nearest frame above it; -1: none
    std::vector<Mat4> rests;      // of each frame, its place in the shape at rest
};
XRig BuildXRig(std::span<const XFrame> frames, std::span<const XPlacedMesh> meshes,
               const XAnimations& animations);

// Where the file shows the mesh, at rest; of a skinned one, as its first bone moves it.
Mat4 PlaceOfXMesh(const XRig& rig, const XPlacedMesh& mesh);
bool IsMovedBy(const XRig& rig, const XPlacedMesh& mesh);
// Brings such a mesh into the shape at rest, and binds it.
void BindXMesh(const XRig& rig, const XPlacedMesh& mesh, PolygonObject& built);

// No value: the animations are refused, for the result's reason.
std::optional<Skeleton> BuildXSkeleton(const XRig& rig, std::span<const XFrame> frames,
                                       const XAnimations& animations, ModelBudget& budget,
                                       ModelResult& result);
