#include "engine/formats/fbx/fbx_write_sections.h"

#include <algorithm>

#include "engine/formats/fbx/fbx_nodes.h"
#include "engine/formats/fbx/fbx_write_animation.h"

namespace {

// ---- Header

// The id, the time and the file's footer belong together.
constexpr std::array<uint8_t, 16> fileId = {0x28, 0xb3, 0x2a, 0xeb, 0xb6, 0x24, 0xcc, 0xc2,
                                            0xbf, 0xc8, 0xb0, 0x2a, 0xa9, 0x2b, 0xfc, 0xf1};
constexpr std::string_view creationTime = "1970-01-01 10:00:00:000";

void WriteSceneInfo(FbxWriteNode& header) {
    FbxWriteNode& info =
        AddFbxNode(header, "SceneInfo", FbxObjectName("GlobalInfo", "SceneInfo"), "UserData");
    AddFbxNode(info, "Type", "UserData");
    AddFbxNode(info, "Version", 100);
    FbxWriteNode& metaData = AddFbxNode(info, "MetaData");
    AddFbxNode(metaData, "Version", 100);
    for (const char* name : {"Title", "Subject", "Author", "Keywords", "Revision", "Comment"}) {
        AddFbxNode(metaData, name, "");
    }
    FbxWriteNode& rows = AddFbxNode(info, "Properties70");
    AddFbxRows(rows, {"DocumentUrl", "SrcDocumentUrl"}, {"KString", "Url", ""}, "");
    for (const std::string group : {"Original", "LastSaved"}) {
        AddFbxRow(rows, group, fbxCompoundRow);
        for (const char* name : {"|ApplicationVendor", "|ApplicationName", "|ApplicationVersion"}) {
            AddFbxRow(rows, group + name, fbxStringRow, "");
        }
        AddFbxRow(rows, group + "|DateTime_GMT", {"DateTime", "", ""}, "");
        if (group == "Original") {
            AddFbxRow(rows, "Original|FileName", fbxStringRow, "");
        }
    }
}

void WriteHeaderExtension(FbxWriteNode& document) {
    FbxWriteNode& header = AddFbxNode(document, "FBXHeaderExtension");
    AddFbxNode(header, "FBXHeaderVersion", 1003);
    AddFbxNode(header, "FBXVersion", writtenFbxVersion);
    AddFbxNode(header, "EncryptionType", 0);
    constexpr std::pair<const char*, int> stampFields[] = {
        {"Version", 1000}, {"Year", 1970}, {"Month", 1},  {"Day", 1},
        {"Hour", 10},      {"Minute", 0},  {"Second", 0}, {"Millisecond", 0}};
    FbxWriteNode& stamp = AddFbxNode(header, "CreationTimeStamp");
    for (const auto& [name, value] : stampFields) {
        AddFbxNode(stamp, name, value);
    }
    AddFbxNode(header, "Creator", fbxCreator);
    WriteSceneInfo(header);
}

void WriteGlobalSettings(FbxWriteNode& document, const FbxExportTables& tables) {
    // Up is z, the front faces -y, and x runs to the right.
    constexpr std::pair<const char*, int> axes[] = {
        {"UpAxis", 2},    {"UpAxisSign", 1},    {"FrontAxis", 1},       {"FrontAxisSign", -1},
        {"CoordAxis", 0}, {"CoordAxisSign", 1}, {"OriginalUpAxis", -1}, {"OriginalUpAxisSign", 1}};
    constexpr double centimetresOfUnit = 100;
    constexpr int sixtyFramesASecond = 3;
    FbxWriteNode& settings = AddFbxNode(document, "GlobalSettings");
    AddFbxNode(settings, "Version", 1000);
    FbxWriteNode& rows = AddFbxNode(settings, "Properties70");
    for (const auto& [name, value] : axes) {
        AddFbxRow(rows, name, fbxIntRow, value);
    }
    AddFbxRows(rows, {"UnitScaleFactor", "OriginalUnitScaleFactor"}, fbxDoubleRow,
               centimetresOfUnit);
    AddFbxRow(rows, "AmbientColor", fbxColorRgbRow, Vec3());
    AddFbxRow(rows, "DefaultCamera", fbxStringRow, "Producer Perspective");
    AddFbxRow(rows, "TimeMode", fbxEnumRow, sixtyFramesASecond);
    AddFbxRow(rows, "TimeSpanStart", fbxTimeRow, int64_t{0});
    int64_t stop = 0;
    for (const FbxExportClip& clip : tables.clips) {
        stop = std::max(stop, FbxStopTime(clip));
    }
    AddFbxRow(rows, "TimeSpanStop", fbxTimeRow, stop > 0 ? stop : fbxTicksPerSecond);
    AddFbxRow(rows, "CustomFrameRate", fbxDoubleRow, -1.0);
}

// ---- Property templates

void WriteStackTemplate(FbxWriteNode& rows) {
    AddFbxRow(rows, "Description", fbxStringRow, "");
    AddFbxRows(rows, {"LocalStart", "LocalStop", "ReferenceStart", "ReferenceStop"}, fbxTimeRow,
               int64_t{0});
}

void WriteLayerTemplate(FbxWriteNode& rows) {
    AddFbxRow(rows, "Weight", fbxNumberRow, 100.0);
    AddFbxRows(rows, {"Mute", "Solo", "Lock"}, fbxBoolRow, 0);
    AddFbxRow(rows, "Color", fbxColorRgbRow, 0.8, 0.8, 0.8);
    AddFbxRows(rows, {"BlendNode", "RotationAccumulationMode", "ScaleAccumulationMode"}, fbxEnumRow,
               0);
    AddFbxRow(rows, "BlendModeBypass", {"ULongLong", "", ""}, int64_t{0});
}

// One row for each of the names with each of the axes behind it.
template <typename Value>
void AddAxisRows(FbxWriteNode& rows, std::initializer_list<std::string> names,
                 const FbxRowType& type, Value value) {
    for (const std::string& name : names) {
        AddFbxRows(rows, {name + "X", name + "Y", name + "Z"}, type, value);
    }
}

void AddLimitRows(FbxWriteNode& rows, const std::string& vector, const Vec3& maximum) {
    AddFbxRow(rows, vector + "Active", fbxBoolRow, 0);
    AddFbxRow(rows, vector + "Min", fbxVector3DRow, Vec3());
    AddFbxRow(rows, vector + "Max", fbxVector3DRow, maximum);
    AddAxisRows(rows, {vector + "Min", vector + "Max"}, fbxBoolRow, 0);
}

void WriteModelTemplate(FbxWriteNode& rows) {
    constexpr Vec3 zero, one = {1, 1, 1};
    AddFbxRow(rows, "QuaternionInterpolate", fbxEnumRow, 0);
    AddFbxRows(rows, {"RotationOffset", "RotationPivot", "ScalingOffset", "ScalingPivot"},
               fbxVector3DRow, zero);
    AddLimitRows(rows, "Translation", zero);
    AddFbxRow(rows, "RotationOrder", fbxEnumRow, 0);
    AddFbxRow(rows, "RotationSpaceForLimitOnly", fbxBoolRow, 0);
    AddAxisRows(rows, {"RotationStiffness"}, fbxDoubleRow, 0.0);
    AddFbxRow(rows, "AxisLen", fbxDoubleRow, 10.0);
    AddFbxRows(rows, {"PreRotation", "PostRotation"}, fbxVector3DRow, zero);
    AddLimitRows(rows, "Rotation", zero);
    AddFbxRow(rows, "InheritType", fbxEnumRow, 0);
    AddLimitRows(rows, "Scaling", one);
    AddFbxRows(rows, {"GeometricTranslation", "GeometricRotation"}, fbxVector3DRow, zero);
    AddFbxRow(rows, "GeometricScaling", fbxVector3DRow, one);
    AddAxisRows(
        rows,
        {"MinDampRange", "MaxDampRange", "MinDampStrength", "MaxDampStrength", "PreferedAngle"},
        fbxDoubleRow, 0.0);
    AddFbxRows(rows, {"LookAtProperty", "UpVectorProperty"}, fbxObjectRow);
    AddFbxRows(rows, {"Show", "NegativePercentShapeSupport"}, fbxBoolRow, 1);
    AddFbxRow(rows, "DefaultAttributeIndex", fbxIntRow, -1);
    AddFbxRows(rows, {"Freeze", "LODBox"}, fbxBoolRow, 0);
    AddFbxOwnRow(rows, "Lcl Translation", "A", zero);
    AddFbxOwnRow(rows, "Lcl Rotation", "A", zero);
    AddFbxOwnRow(rows, "Lcl Scaling", "A", one);
    AddFbxOwnRow(rows, "Visibility", "A", 1.0);
    AddFbxOwnRow(rows, "Visibility Inheritance", "", 1);
}

void WriteSkeletonTemplate(FbxWriteNode& rows) {
    AddFbxRow(rows, "Color", fbxColorRgbRow, 0.8, 0.8, 0.8);
    AddFbxRow(rows, "Size", fbxDoubleRow, 100.0);
    AddFbxRow(rows, "LimbLength", {"double", "Number", "H"}, 1.0);
}

void WriteMeshTemplate(FbxWriteNode& rows) {
    AddFbxRow(rows, "Color", fbxColorRgbRow, 0.8, 0.8, 0.8);
    AddFbxRows(rows, {"BBoxMin", "BBoxMax"}, fbxVector3DRow, Vec3());
    AddFbxRows(rows, {"Primary Visibility", "Casts Shadows", "Receive Shadows"}, fbxBoolRow, 1);
}

void WriteMaterialTemplate(FbxWriteNode& rows) {
    const auto addColour = [&](const std::string& name, const FbxRowType& type, double grey,
                               double factor) {
        AddFbxRow(rows, name + "Color", type, grey, grey, grey);
        AddFbxRow(rows, (name == "Transparent" ? "Transparency" : name) + "Factor", fbxDoubleRow,
                  factor);
    };
    AddFbxRow(rows, "ShadingModel", fbxStringRow, "Phong");
    AddFbxRow(rows, "MultiLayer", fbxBoolRow, 0);
    addColour("Emissive", fbxColorRow, 0, 1);
    addColour("Ambient", fbxColorRow, 0.2, 1);
    addColour("Diffuse", fbxColorRow, 0.8, 1);
    AddFbxRows(rows, {"Bump", "NormalMap"}, fbxVector3DRow, Vec3());
    AddFbxRow(rows, "BumpFactor", fbxDoubleRow, 1.0);
    addColour("Transparent", fbxColorRow, 0.8, 0);
    addColour("Displacement", fbxColorRgbRow, 0.8, 0);
    addColour("VectorDisplacement", fbxColorRgbRow, 0.8, 0);
    addColour("Specular", fbxColorRow, 0.8, 0);
    AddFbxRow(rows, "ShininessExponent", fbxNumberRow, 20.0);
    addColour("Reflection", fbxColorRow, 0.8, 0);
}

void WriteTextureTemplate(FbxWriteNode& rows) {
    AddFbxRow(rows, "TextureTypeUse", fbxEnumRow, 0);
    AddFbxRow(rows, "Texture alpha", fbxNumberRow, 1.0);
    AddFbxRows(rows, {"CurrentMappingType", "WrapModeU", "WrapModeV"}, fbxEnumRow, 0);
    AddFbxRow(rows, "UVSwap", fbxBoolRow, 0);
    AddFbxRow(rows, "PremultiplyAlpha", fbxBoolRow, 1);
    AddFbxRows(rows, {"Translation", "Rotation"}, fbxVectorRow, Vec3());
    AddFbxRow(rows, "Scaling", fbxVectorRow, Vec3{1, 1, 1});
    AddFbxRows(rows, {"TextureRotationPivot", "TextureScalingPivot"}, fbxVectorRow, Vec3());
    AddFbxRow(rows, "CurrentTextureBlendMode", fbxEnumRow, 1);
    AddFbxRow(rows, "UVSet", fbxStringRow, "default");
    AddFbxRows(rows, {"UseMaterial", "UseMipMap"}, fbxBoolRow, 0);
}

void WriteVideoTemplate(FbxWriteNode& rows) {
    AddFbxRow(rows, "ImageSequence", fbxBoolRow, 0);
    AddFbxRow(rows, "ImageSequenceOffset", fbxIntRow, 0);
    AddFbxRow(rows, "FrameRate", fbxDoubleRow, 0.0);
    AddFbxRows(rows, {"LastFrame", "Width", "Height"}, fbxIntRow, 0);
    AddFbxRow(rows, "Path", fbxPathRow, "");
    AddFbxRows(rows, {"StartFrame", "StopFrame"}, fbxIntRow, 0);
    AddFbxRow(rows, "PlaySpeed", fbxDoubleRow, 0.0);
    AddFbxRow(rows, "Offset", fbxTimeRow, int64_t{0});
    AddFbxRow(rows, "InterlaceMode", fbxEnumRow, 0);
    AddFbxRows(rows, {"FreeRunning", "Loop"}, fbxBoolRow, 0);
    AddFbxRow(rows, "AccessMode", fbxEnumRow, 0);
}

void WriteCurveNodeTemplate(FbxWriteNode& rows) {
    AddFbxRow(rows, "d", fbxCompoundRow);
}

struct ObjectKind {
    std::string_view name;
    bool always; // else it is listed only when there are some
    std::string_view templateClass;
    void (*writeTemplate)(FbxWriteNode& rows);
};

constexpr ObjectKind objectKinds[] = {
    {"GlobalSettings", true, "", nullptr},
    {"AnimationStack", false, "FbxAnimStack", WriteStackTemplate},
    {"AnimationLayer", false, "FbxAnimLayer", WriteLayerTemplate},
    {"Model", true, "FbxNode", WriteModelTemplate},
    {"NodeAttribute", false, "FbxSkeleton", WriteSkeletonTemplate},
    {"Geometry", true, "FbxMesh", WriteMeshTemplate},
    {"Pose", false, "", nullptr},
    {"Deformer", false, "", nullptr},
    {"Material", true, "FbxSurfacePhong", WriteMaterialTemplate},
    {"Texture", true, "FbxFileTexture", WriteTextureTemplate},
    {"Video", true, "FbxVideo", WriteVideoTemplate},
    {"AnimationCurve", false, "", nullptr},
    {"AnimationCurveNode", false, "FbxAnimCurveNode", WriteCurveNodeTemplate},
};

// ---- Connections

constexpr int64_t sceneId = 0;

void ConnectLimbs(FbxWriteNode& connections, const FbxExportMesh& mesh) {
    for (const FbxExportBone& bone : mesh.bones) {
        ConnectFbx(connections, bone.attribute, bone.model);
    }
    for (const FbxExportBone& bone : mesh.bones) {
        const auto parent =
            std::ranges::lower_bound(mesh.bones, bone.parent, {}, &FbxExportBone::id);
        ConnectFbx(connections, bone.model, bone.parent < 0 ? sceneId : parent->model);
    }
}

void ConnectSkin(FbxWriteNode& connections, const FbxExportMesh& mesh) {
    ConnectFbx(connections, mesh.skin, mesh.geometry);
    for (const FbxExportBone& bone : mesh.bones) {
        if (bone.cluster != 0) {
            ConnectFbx(connections, bone.cluster, mesh.skin);
            ConnectFbx(connections, bone.model, bone.cluster);
        }
    }
}

} // namespace

void WriteFbxHeader(FbxWriteNode& document, FbxExportTables& tables) {
    WriteHeaderExtension(document);
    AddFbxNode(document, "FileId", fileId);
    AddFbxNode(document, "CreationTime", creationTime);
    AddFbxNode(document, "Creator", fbxCreator);
    WriteGlobalSettings(document, tables);

    FbxWriteNode& documents = AddFbxNode(document, "Documents");
    AddFbxNode(documents, "Count", 1);
    FbxWriteNode& scene = AddFbxNode(documents, "Document", DrawFbxId(tables), "", "Scene");
    FbxWriteNode& rows = AddFbxNode(scene, "Properties70");
    AddFbxRow(rows, "SourceObject", fbxObjectRow);
    AddFbxRow(rows, "ActiveAnimStackName", fbxStringRow,
              tables.clips.empty() ? "" : tables.clips.front().name);
    AddFbxNode(scene, "RootNode", sceneId);
    AddFbxNode(document, "References");
}

void WriteFbxDefinitions(FbxWriteNode& document, const FbxWriteNode& objects) {
    FbxWriteNode& definitions = AddFbxNode(document, "Definitions");
    AddFbxNode(definitions, "Version", 100);
    // The settings count as an object.
    AddFbxNode(definitions, "Count", static_cast<int32_t>(objects.children.size()) + 1);
    for (const ObjectKind& kind : objectKinds) {
        const auto count = static_cast<int32_t>(
            kind.name == "GlobalSettings"
                ? 1
                : std::ranges::count(objects.children, kind.name, &FbxWriteNode::name));
        if (count == 0 && !kind.always) {
            continue;
        }
        FbxWriteNode& type = AddFbxNode(definitions, "ObjectType", kind.name);
        AddFbxNode(type, "Count", count);
        if (kind.writeTemplate != nullptr) {
            kind.writeTemplate(AddFbxNode(AddFbxNode(type, "PropertyTemplate", kind.templateClass),
                                          "Properties70"));
        }
    }
}

void WriteFbxConnections(FbxWriteNode& document, const FbxExportTables& tables) {
    FbxWriteNode& connections = AddFbxNode(document, "Connections");
    for (const FbxExportMesh& mesh : tables.meshes) {
        ConnectFbx(connections, mesh.model, sceneId);
    }
    for (const FbxExportMesh& mesh : tables.meshes) {
        ConnectFbx(connections, mesh.geometry, mesh.model);
    }
    for (const FbxExportMesh& mesh : tables.meshes) {
        if (mesh.limbsOf < 0) {
            ConnectLimbs(connections, mesh);
        }
        if (!mesh.bones.empty()) {
            ConnectSkin(connections, mesh);
        }
        if (!mesh.shapes.empty()) {
            ConnectFbx(connections, mesh.blendShape, mesh.geometry);
        }
        for (const FbxExportShape& shape : mesh.shapes) {
            ConnectFbx(connections, shape.channel, mesh.blendShape);
            ConnectFbx(connections, shape.geometry, shape.channel);
        }
    }
    ConnectFbxAnimation(connections, tables);
    // Every model has all materials, so that their numbers mean the same in every mesh.
    for (const FbxExportMesh& mesh : tables.meshes) {
        for (const FbxExportMaterial& material : tables.materials) {
            ConnectFbx(connections, material.material, mesh.model);
        }
    }
    for (const FbxExportMaterial& material : tables.materials) {
        for (const FbxExportPicture& picture : material.pictures) {
            ConnectFbx(connections, picture.texture, material.material, picture.property);
        }
    }
    for (const FbxExportMaterial& material : tables.materials) {
        for (const FbxExportPicture& picture : material.pictures) {
            ConnectFbx(connections, picture.video, picture.texture);
        }
    }
}

void WriteFbxTakes(FbxWriteNode& document, const FbxExportTables& tables) {
    FbxWriteNode& takes = AddFbxNode(document, "Takes");
    const std::vector<FbxExportClip> none = {{{fbxTakeName, {}}}};
    const std::vector<FbxExportClip>& clips = tables.clips.empty() ? none : tables.clips;
    AddFbxNode(takes, "Current", clips.front().name);
    for (const FbxExportClip& clip : clips) {
        FbxWriteNode& take = AddFbxNode(takes, "Take", clip.name);
        AddFbxNode(take, "LocalTime", int64_t{0}, FbxStopTime(clip));
        AddFbxNode(take, "ReferenceTime", int64_t{0}, FbxStopTime(clip));
    }
}
