#pragma once

// Selects vertices and faces of the current object one by one, as clicks and regions of the view
// do. Vertices are meant while vertices are edited, and faces while faces are.

#include <span>

#include "engine/edit/core/edit.h"

// Those that exist; the others keep their marks. Only faces can be taken away.
Outcome TagParts(Edit& edit, std::span<const int> parts);
Outcome UntagParts(Edit& edit, std::span<const int> parts);
Outcome TagAllParts(Edit& edit);
// Adds all faces that are connected with this one. `welded`: seams between equal vertices don't
// part them.
Outcome TagConnectedPart(Edit& edit, int face, bool welded);

enum class TaggedParts { Vertices, Faces };

// Switches between selecting these parts and whole objects. Coming from the other kind of parts,
// they take its selection over, unless they keep their own.
Outcome TogglePartSelection(Edit& edit, TaggedParts parts, bool keepsMarks);
void SelectVerticesOfFaces(Object3D& mesh);
void SelectFacesOfVertices(Object3D& mesh);

// Writes the selection of the current object into the journal, with this word in front of each
// line.
void JournalSelection(Edit& edit, TaggedParts parts, std::string_view word);
