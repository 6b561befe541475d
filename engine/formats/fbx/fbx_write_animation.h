#pragma once

// The objects of a written FBX file that move its models: a stack with one layer for each clip, and
// the curves of limbs, of plain models and of shapes.

#include "engine/formats/fbx/fbx_export_tables.h"

// Notes the new ids in the tables.
void WriteFbxAnimation(FbxWriteNode& objects, FbxExportTables& tables);
void ConnectFbxAnimation(FbxWriteNode& connections, const FbxExportTables& tables);
