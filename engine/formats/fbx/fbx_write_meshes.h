#pragma once

// The objects of a written FBX file that make meshes and their looks. Each function adds to
// "Objects" and notes the new ids in the tables.

#include "engine/formats/fbx/fbx_export_tables.h"

// Adds a model of this type, and returns its rows for those of its place.
FbxWriteNode& AddFbxModel(FbxWriteNode& objects, int64_t id, std::string_view name,
                          std::string_view type);

// The object's rotation goes into its vertices, and its position into its model.
void WriteFbxGeometry(FbxWriteNode& objects, FbxExportTables& tables, FbxExportMesh& mesh);
void WriteFbxMeshModel(FbxWriteNode& objects, FbxExportTables& tables, FbxExportMesh& mesh);
// Each vertex key behind the first one, as what it adds to the mesh.
void WriteFbxShapes(FbxWriteNode& objects, FbxExportTables& tables, FbxExportMesh& mesh);

// Of this entry of the tables' materials, and of one of its pictures.
void WriteFbxMaterial(FbxWriteNode& objects, FbxExportTables& tables, size_t number);
void WriteFbxTexture(FbxWriteNode& objects, FbxExportTables& tables, size_t number,
                     FbxExportPicture& picture);
void WriteFbxVideo(FbxWriteNode& objects, FbxExportTables& tables, size_t number,
                   FbxExportPicture& picture);
