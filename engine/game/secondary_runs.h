#pragma once

// Plays the game of a secondary scene inside the running one. Its functions run in the context of
// the script that asks for it, so their errors end the whole game. Any of them may free the scene.

struct ScriptContext;
struct SecondaryScene;

// Readies its objects as the start of a game does, and runs OPEN.
void OpenSecondaryScene(ScriptContext& context, SecondaryScene& secondary);

struct SecondaryStep {
    bool camera = false; // the game looks through the scene's camera
    bool animate = false;
};

// LOOP, the objects' methods, and the keyframes. True: a single play is over.
bool RunSecondarySceneLoop(ScriptContext& context, SecondaryScene& secondary,
                           const SecondaryStep& step);

// Runs CLOSE, and brings back its figures and its light. Its clones go.
void CloseSecondaryScene(ScriptContext& context, SecondaryScene& secondary);
