#pragma once

// Spreads tags and marks over neighbouring faces. Floods only enter faces whose tag (or mark) is 0.
// They compare normals, so ComputeVertexNormals has to be up to date; degenerate faces, which have
// none, join where the text says so.

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/object3d.h"

// ---- Over the neighbour slots, which a builder of face_neighbours.h has to fill first

// Every face that is connected. `start` has no effect.
void TagFacesRecursive(Object3D& object, int face, int start, int tag);
// Faces whose normal is that of the reference face to within SMALL_EPSILON, and degenerate ones.
void TagCoplanarFaces(Object3D& object, int face, int reference, int tag);
// Each face turns by less than 41 degrees from the one before it (`from` for the first). Degenerate
// faces join.
void FloodTagSmooth(Object3D& object, int face, int from, int tag);
// Faces whose map coordinates continue across the edge. `start` has no effect.
void FloodTagMapConnected(Object3D& object, int face, int start, int tag);

// Numbers rings around the faces with the tag 1: their neighbours with the tag 0 get 2, the
// neighbours of those 3, and so on. Returns the first number that no face got.
int PropagateTagRings(Object3D& object);

// The lowest and the highest face that a flood reached.
struct FaceRange {
    int low, high;
};
// Marks faces of the tag whose normal is that of the reference face to within
// coplanarToleranceScale * TINY_EPSILON, and degenerate ones; needs
// BuildFaceNeighboursAndNormalLengths. Widens the range of faces, which starts at the first face.
void FloodMarkCoplanarRegion(Object3D& object, int face, int reference, int mark, int tag,
                             FaceRange& reached);

// ---- Over faces that share an edge in opposite directions, whatever the slots hold. Whoever
// floods one object again and again finds its neighbours once and hands them in
// (FindNeighbourFaces).

using FoundNeighbours = std::vector<FaceNeighbours>;

// Normals within SMALL_EPSILON of the reference face's; degenerate faces join.
void FloodTagCoplanar(Object3D& object, int face, int reference, int tag,
                      const FoundNeighbours* neighbours = nullptr);
// Within TINY_EPSILON.
void FloodTagCoplanarStrict(Object3D& object, int face, int reference, int tag,
                            const FoundNeighbours* neighbours = nullptr);
// Within a tenth of SMALL_EPSILON and with the same texture, index and closing. Degenerate faces
// stay out.
void FloodTagCoplanarSameMaterial(Object3D& object, int face, int reference, int tag,
                                  const FoundNeighbours* neighbours = nullptr);
// Marks instead of tags; degenerate faces stay out.
void FloodMarkCoplanar(Object3D& object, int face, int reference, int mark,
                       const FoundNeighbours* neighbours = nullptr);
// Coplanar faces that continue the vertices' map coordinates without a jump or a change of scale.
void FloodTagPlanarMapContinuous(Object3D& object, int face, int reference, int tag,
                                 const FoundNeighbours* neighbours = nullptr);

// ---- Whole objects

// Numbers groups of the faces with the tag 0 from 1, in their tags, and returns the next number.
// tagGroup(face, tag) tags the faces that belong to this one.
template <typename TagGroup>
int TagGroups(Object3D& object, TagGroup tagGroup) {
    int tag = 1;
    for (int i = 0; i < FaceCount(object); i++) {
        if (object.faces[i].tag == 0) {
            tagGroup(i, tag);
            object.faces[i].tag = tag; // also when its normal is out of date
            tag++;
        }
    }
    return tag;
}

// Tags the face and all untagged ones in its plane, connected or not.
void TagFacesInPlane(Object3D& object, int face, int tag);

// Numbers the connected parts from 1 in the faces' tags, and returns the next free number. When
// faces are marked, only those count and the others get 0. Computes normals and neighbours.
int TagConnectedParts(Object3D& object);
// Parts that only touch through vertices at the same place count as one.
int TagConnectedPartsWelded(Object3D& object);

// A copy with the faces grouped by flat regions, which share no vertices. Their numbers from 1 are
// the faces' tags, in the source too.
std::unique_ptr<Object3D> SplitCoplanarRegions(Object3D& source);
// The same, but a region also ends where the map coordinates break.
std::unique_ptr<Object3D> SplitPlanarMapRegions(Object3D& source);

// Clears what mesh operations leave in faces: tags, marks, and reference values above 2.
void ResetFaceMarks(Object3D& object);

// Clears all working fields: the tags of vertices and faces, and the faces' marks, textures,
// indices and reference values.
void ClearObjectTags(Object3D& object);

// What TagObjectFaces does; actions can be added together and with a value of up to 24 bits.
constexpr int tagFacesCoplanar = 0x1000000; // numbers the flat regions from 1, in the faces' tags
constexpr int tagFaces = 0x2000000;         // the value becomes every face's tag
constexpr int tagFaceRefs = 0x4000000;      // its low 8 bits: the reference value
constexpr int tagFaceMarks = 0x8000000;     // its low 16 bits: the mark
constexpr int tagVertices = 0x10000000;     // the value becomes every vertex's tag
constexpr int tagFacesByPlane = 0x20000000; // numbers the planes, whose faces needn't be connected

// Returns the next free number of regions or planes; 0 when they aren't numbered.
int TagObjectFaces(Object3D& object, int mode);

// Gives every face this texture.
void SetAllFaceTextures(Object3D& object, int16_t texture);
