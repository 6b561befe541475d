#pragma once

// The surface that the scene's balls would melt into, as a blue wireframe.

struct EditorProgram;
struct MetaballField;
struct SceneRecord;

// A tab's share. The divisions and the value are the scene's metaballSettings.
struct MetaballOptions {
    int metaballIterations = 4;
};

// Gives an empty field the scene's settings, a tube for each link, and the balls without one.
void FillMetaballField(MetaballField& field, const SceneRecord& scene, int iterations);

// It is computed again whenever a ball, a link or a setting has changed.
void DrawMetaballPreview(EditorProgram& program);
