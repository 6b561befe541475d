#pragma once

// The PNG copies that other threads make of a scene's pictures: see threadedPngEncoding.

struct SceneTextures;

// Once a frame: gives the slots the copies that are ready. Never waits.
void TakePngCopies(SceneTextures& textures);
