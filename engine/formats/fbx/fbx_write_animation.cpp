#include "engine/formats/fbx/fbx_write_animation.h"

#include <algorithm>
#include <bit>

#include "engine/formats/fbx/fbx_write_bones.h"
#include "engine/formats/model/model_axes.h"

namespace {

constexpr std::array<std::string_view, 3> curveNodeNames = {"T", "R", "S"};
constexpr std::array<std::string_view, 3> axisProperties = {"d|X", "d|Y", "d|Z"};
constexpr std::array components = {&Vec3::x, &Vec3::y, &Vec3::z};
constexpr float fullPercent = 100;

// How readers run from one value to the next: cubic, with slopes that they compute, or straight.
enum CurveKind : int32_t { smoothCurve = 8456, straightCurve = 4 };

struct Writing {
    FbxWriteNode& objects;
    FbxExportTables& tables;
    const FbxExportClip& clip;
    FbxWriteNode curves = {}; // they follow all curve nodes
};

struct NumberTrack {
    std::vector<int64_t> times;
    std::vector<float> values;
};

int64_t WriteCurve(Writing& writing, CurveKind kind, double defaultValue,
                   const NumberTrack& track) {
    // The third number packs the usual weights of the slopes.
    constexpr std::array<float, 4> tangents = {0, 0, std::bit_cast<float>(218434821), 0};
    const int64_t id = DrawFbxId(writing.tables);
    FbxWriteNode& curve =
        AddFbxNode(writing.curves, "AnimationCurve", id, FbxObjectName("", "AnimCurve"), "");
    AddFbxNode(curve, "Default", defaultValue);
    AddFbxNode(curve, "KeyVer", 4008);
    AddFbxNode(curve, "KeyTime", track.times);
    AddFbxNode(curve, "KeyValueFloat", track.values);
    AddFbxNode(curve, "KeyAttrFlags", std::array<int32_t, 1>{kind});
    AddFbxNode(curve, "KeyAttrDataFloat", tangents);
    AddFbxNode(curve, "KeyAttrRefCount", std::array{static_cast<int32_t>(track.values.size())});
    return id;
}

// Adds the node without its curves, and returns its rows.
FbxWriteNode& AddCurveNode(Writing& writing, std::string_view name, int64_t target,
                           std::string_view property) {
    const int64_t id = DrawFbxId(writing.tables);
    writing.tables.curveNodes.push_back({id, writing.clip.layer, target, property, {}});
    return AddFbxNode(AddFbxNode(writing.objects, "AnimationCurveNode", id,
                                 FbxObjectName(name, "AnimCurveNode"), ""),
                      "Properties70");
}

// The scaling only where a frame has any.
void WritePlaces(Writing& writing, CurveKind kind, int64_t model, const ClipTrack& track,
                 const std::vector<FbxPlaceValues>& values, const FbxPlaceValues& standing) {
    const bool scales = std::ranges::any_of(values, [](const FbxPlaceValues& frame) {
        return frame[2] != Vec3{1, 1, 1};
    });
    for (size_t vector = 0; vector < (scales ? 3 : 2); vector++) {
        FbxWriteNode& rows =
            AddCurveNode(writing, curveNodeNames[vector], model, fbxPlaceProperties[vector]);
        for (size_t axis = 0; axis < components.size(); axis++) {
            const double defaultValue = standing[vector].*components[axis];
            NumberTrack numbers;
            for (size_t i = 0; i < values.size(); i++) {
                numbers.times.push_back(FbxTicks(track.frames[i].seconds));
                numbers.values.push_back(values[i][vector].*components[axis]);
            }
            AddFbxRow(rows, axisProperties[axis], fbxNumberRow, defaultValue);
            writing.tables.curveNodes.back().curves.emplace_back(
                WriteCurve(writing, kind, defaultValue, numbers), axisProperties[axis]);
        }
    }
}

void WriteLimbs(Writing& writing, const FbxExportMesh& mesh, const ClipTrack& track) {
    const Skeleton& skeleton = *mesh.node->skeleton;
    for (const FbxExportBone& bone : mesh.bones) {
        std::vector<FbxPlaceValues> values;
        for (const ClipFrame& frame : track.frames) {
            values.push_back(FbxValuesOfPose(mesh, bone, PoseInFrame(skeleton, frame, bone.id),
                                             frame.placement * SystemToFile(FileAxes::ZUp),
                                             values.empty() ? Vec3() : values.back()[1]));
        }
        const FbxPlaceValues standing =
            FbxValuesOfPose(mesh, bone, skeleton.bones[bone.id], mesh.toFile);
        WritePlaces(writing, smoothCurve, bone.model, track, values, standing);
    }
}

// Its vertices are turned as it stands.
void WriteModelPlaces(Writing& writing, const FbxExportMesh& mesh, const ClipTrack& track) {
    Mat4 turn;
    Mat4RotationPart(mesh.toFile, turn);
    const Mat4 unturned = InverseOrIdentity(turn);
    std::vector<FbxPlaceValues> values;
    for (const ClipFrame& frame : track.frames) {
        const Mat4 local = unturned * frame.placement * SystemToFile(FileAxes::ZUp);
        values.push_back({TranslationOf(local),
                          FbxEulerAngles(local, values.empty() ? Vec3() : values.back()[1]),
                          {1, 1, 1}});
    }
    WritePlaces(writing, straightCurve, mesh.model, track, values,
                {TranslationOf(mesh.toFile), Vec3(), {1, 1, 1}});
}

// Each key is written where it begins to show, stands alone and is gone, not in all frames.
void WriteShapeShares(Writing& writing, const FbxExportMesh& mesh, const ClipTrack& track) {
    for (const FbxExportShape& shape : mesh.shapes) {
        NumberTrack numbers;
        const int count = static_cast<int>(track.frames.size());
        const auto share = [&](int i) {
            return ShareOfVertexKey(track.frames[std::clamp(i, 0, count - 1)], shape.key);
        };
        for (int i = 0; i < count; i++) {
            if (i == 0 || i == count - 1 || share(i - 1) != share(i) || share(i) != share(i + 1)) {
                numbers.times.push_back(FbxTicks(track.frames[i].seconds));
                numbers.values.push_back(fullPercent * share(i));
            }
        }
        constexpr std::string_view property = "DeformPercent";
        FbxWriteNode& rows = AddCurveNode(writing, property, shape.channel, property);
        AddFbxRow(rows, "d|DeformPercent", fbxNumberRow, 0.0);
        writing.tables.curveNodes.back().curves.emplace_back(
            WriteCurve(writing, straightCurve, 0, numbers), "d|DeformPercent");
    }
}

void WriteStack(FbxWriteNode& objects, FbxExportTables& tables, FbxExportClip& clip) {
    clip.stack = DrawFbxId(tables);
    FbxWriteNode& stack = AddFbxNode(objects, "AnimationStack", clip.stack,
                                     FbxObjectName(clip.name, "AnimStack"), "");
    FbxWriteNode& rows = AddFbxNode(stack, "Properties70");
    for (const std::string span : {"Local", "Reference"}) {
        AddFbxRow(rows, span + "Start", fbxTimeRow, int64_t{0});
        AddFbxRow(rows, span + "Stop", fbxTimeRow, FbxStopTime(clip));
    }
    clip.layer = DrawFbxId(tables);
    AddFbxNode(objects, "AnimationLayer", clip.layer, FbxObjectName("Layer0", "AnimLayer"), "");
}

} // namespace

void WriteFbxAnimation(FbxWriteNode& objects, FbxExportTables& tables) {
    for (FbxExportClip& clip : tables.clips) {
        WriteStack(objects, tables, clip);
        Writing writing = {objects, tables, clip};
        for (const FbxExportMesh& mesh : tables.meshes) {
            const auto found = clip.tracks.find(mesh.number);
            if (found == clip.tracks.end()) {
                continue;
            }
            const ClipTrack& track = found->second;
            if (!mesh.bones.empty() && (track.posed || track.placed)) {
                if (mesh.limbsOf < 0) {
                    WriteLimbs(writing, mesh, track);
                }
            } else if (track.placed) {
                WriteModelPlaces(writing, mesh, track);
            }
            if (track.morphed) {
                WriteShapeShares(writing, mesh, track);
            }
        }
        objects.children.splice(objects.children.end(), writing.curves.children);
    }
}

void ConnectFbxAnimation(FbxWriteNode& connections, const FbxExportTables& tables) {
    for (const FbxExportClip& clip : tables.clips) {
        ConnectFbx(connections, clip.layer, clip.stack);
    }
    for (const FbxCurveNodeIds& ids : tables.curveNodes) {
        ConnectFbx(connections, ids.node, ids.layer);
        for (const auto& [curve, axis] : ids.curves) {
            ConnectFbx(connections, curve, ids.node, axis);
        }
        ConnectFbx(connections, ids.node, ids.target, ids.property);
    }
}
