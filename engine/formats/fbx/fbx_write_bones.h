#pragma once

// The objects of a written FBX file that make a skeleton, its skin and its animation. Each function
// adds to "Objects" and notes the new ids in the tables.

#include "engine/formats/fbx/fbx_export_tables.h"

void WriteFbxBoneAttribute(FbxWriteNode& objects, FbxExportTables& tables,
                           const FbxExportMesh& mesh, FbxExportBone& bone);
void WriteFbxBoneModel(FbxWriteNode& objects, FbxExportTables& tables, const FbxExportMesh& mesh,
                       FbxExportBone& bone);
void WriteFbxBindPose(FbxWriteNode& objects, FbxExportTables& tables, const FbxExportMesh& mesh);
// With a cluster for each bone that moves vertices.
void WriteFbxSkin(FbxWriteNode& objects, FbxExportTables& tables, FbxExportMesh& mesh);
// One take for all skeletons.
void WriteFbxAnimation(FbxWriteNode& objects, FbxExportTables& tables);
