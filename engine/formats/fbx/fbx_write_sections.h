#pragma once

// The sections of a written FBX file around its objects. Each is added to the document.

#include "engine/formats/fbx/fbx_export_tables.h"

// From "FBXHeaderExtension" to "References".
void WriteFbxHeader(FbxWriteNode& document, FbxExportTables& tables);
// How many objects of each kind there are, and what their properties are unless they say otherwise.
void WriteFbxDefinitions(FbxWriteNode& document, const FbxWriteNode& objects);
void WriteFbxConnections(FbxWriteNode& document, const FbxExportTables& tables);
void WriteFbxTakes(FbxWriteNode& document, const FbxExportTables& tables);
