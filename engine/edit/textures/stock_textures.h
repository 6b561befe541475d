#pragma once

// The textures of stored objects. All tabs and projects share the banks and replicates, but the
// numbers in faces are those of one scene. Before another one comes, their pictures are put aside
// under numbers that no scene has, and wherever a copy is placed, they take free slots.

#include <map>
#include <memory>
#include <span>

#include "engine/image/texture_slots.h"
#include "engine/scene/texture_use.h"

struct Object3D;
struct SceneRecord;
struct Workbench;

// The device shows pictures that were put aside at the same numbers, as nothing else uses these.
constexpr int firstStockTexture = 3072;

struct StockTexture {
    KeptTextureSlot picture, relief;
};
// Those of its stored copy, if the picture has none.
CopyOnWrite<ImageBuffer> StockPixels(const KeptTextureSlot& kept);

// A share of the workbench. Tabs have the pictures in common, as they have the banks.
struct StockTextures {
    std::shared_ptr<std::map<int, StockTexture>> aside =
        std::make_shared<std::map<int, StockTexture>>();
    // Whose slots all other numbers of stored objects are. Null: a game has used them in another
    // one, and the next frame calls FindStockTextures.
    std::shared_ptr<SceneRecord*> scene = std::make_shared<SceneRecord*>(nullptr);
};

constexpr TextureFlags allTextures = [] {
    TextureFlags all = {};
    all.fill(true);
    return all;
}();

// Lives while textures of a scene give way to others, or change for good: stored objects have the
// pictures of these slots aside, and take the slots that show them afterwards.
//
// One lives, too, while a game copies stored objects or stores its own. Games run behind the shown
// tab and in scenes of their own, whose slots the stored objects have left when it ends.
class StockScope {
public:
    StockScope(SceneRecord& scene, Workbench& bench, const TextureFlags& replaced = {});
    ~StockScope();
    StockScope(const StockScope&) = delete;
    StockScope& operator=(const StockScope&) = delete;

    // After a game has made copies. The stored objects keep their numbers.
    void PlaceTextures(Object3D& copy);
    void PlaceTextures(); // of all objects in the scene

private:
    SceneRecord& scene;
    Workbench& bench;
    bool hasPutAside;
};

// When another scene is shown: stored objects take the slots that have their pictures, and the
// device shows the rest.
void FindStockTextures(SceneRecord& scene, Workbench& bench);

// After copies were placed: gives slots to what they show of the pictures put aside. The stored
// objects take them, too, until the step is undone. False: no slot is free, and some faces are
// white.
[[nodiscard]] bool PlaceStockTextures(SceneRecord& scene, Workbench& bench);

// For a stored object that goes to a file: the textures whose numbers its faces have, in this scene
// or aside.
std::map<int, StockTexture> TexturesOfStock(SceneRecord& scene, Workbench& bench, Object3D& stored);
// The other way round. FindStockTextures has to follow.
void TakeTexturesOfStock(Workbench& bench, Object3D& stored,
                         const std::map<int, StockTexture>& textures);

// The last slot with the same picture and relief, or else a free one, which gets both. If none is
// free, one with the picture alone; -1: there is none of these.
int BringTexture(SceneRecord& scene, const StockTexture& texture);
