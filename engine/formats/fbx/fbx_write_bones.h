#pragma once

// The objects of a written FBX file that make a skeleton and its skin. Each function adds to
// "Objects" and notes the new ids in the tables.

#include <array>

#include "engine/formats/fbx/fbx_export_tables.h"

// Translation, rotation and scaling, relative to the parent.
using FbxPlaceValues = std::array<Vec3, 3>;
constexpr std::array<std::string_view, 3> fbxPlaceProperties = {"Lcl Translation", "Lcl Rotation",
                                                                "Lcl Scaling"};

// Of all angles about x, y and z that give the rotation, those nearest to the ones before: readers
// blend the angles, not the rotations.
Vec3 FbxEulerAngles(const Mat4& matrix, const Vec3& before);
// toFile: from the object's space to the file's world.
FbxPlaceValues FbxValuesOfPose(const FbxExportMesh& mesh, const FbxExportBone& bone, BonePose pose,
                               const Mat4& toFile, const Vec3& rotationBefore = {});

// Whether the limbs of one can move the other in all clips, as those of two parts of one figure.
bool HaveFbxMeshesTheSameLimbs(const FbxExportTables& tables, const FbxExportMesh& a,
                               const FbxExportMesh& b);

void WriteFbxBoneAttribute(FbxWriteNode& objects, FbxExportTables& tables,
                           const FbxExportMesh& mesh, FbxExportBone& bone);
void WriteFbxBoneModel(FbxWriteNode& objects, FbxExportTables& tables, const FbxExportMesh& mesh,
                       FbxExportBone& bone);
void WriteFbxBindPose(FbxWriteNode& objects, FbxExportTables& tables, const FbxExportMesh& mesh);
// With a cluster for each bone that moves vertices.
void WriteFbxSkin(FbxWriteNode& objects, FbxExportTables& tables, FbxExportMesh& mesh);
