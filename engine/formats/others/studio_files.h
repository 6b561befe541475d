#pragma once

// 3D Studio files (.3ds). Up is +z. They are chunks within chunks:
//
//   u16 id | u32 length, these six bytes included | data | further chunks

#include "engine/formats/model/model_files.h"

enum class StudioChunk : uint16_t {
    Main = 0x4D4D,
    Editor = 0x3D3D,
    Object = 0x4000,
    TriangleMesh = 0x4100,
    VertexList = 0x4110,
    FaceList = 0x4120,
    FaceMaterial = 0x4130,
    Mapping = 0x4140,
    Smoothing = 0x4150,
    LocalAxes = 0x4160,
    Material = 0xAFFF,
    MaterialName = 0xA000,
    TextureMap = 0xA200,
    MapName = 0xA300,
    MapScaleU = 0xA354,
    MapScaleV = 0xA356,
    MapOffsetU = 0xA358,
    MapOffsetV = 0xA35A,
    MapAngle = 0xA35C,
    Keyframer = 0xB000,
    FirstNode = 0xB001,
    ObjectNode = 0xB002,
    LastNode = 0xB007,
    NodeHeader = 0xB010,
    InstanceName = 0xB011,
    Pivot = 0xB013,
    PositionTrack = 0xB020,
    RotationTrack = 0xB021,
    ScaleTrack = 0xB022,
    NodeId = 0xB030,
    End = 0xFFFF,
};

// The meshes as they stand in the first frame, one object for each time that one is placed. A scene
// whose farthest vertex is not between 4 and 32 from the origin is scaled to 32.
ModelResult Read3dsScene(const ModelSource& source);

// Meshes and their maps. An object with more than 65,535 vertices or faces becomes several.
std::vector<uint8_t> Write3dsFile(const ModelScene& scene);
