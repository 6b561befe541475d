#include "engine/scriptapi/arguments/scene_arguments.h"

#include "engine/mesh/object_swap.h"
#include "engine/render/render_targets.h"
#include "engine/scene/instance_places.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/bone_arguments.h"

namespace {

template <class T>
T* OrFail(const ScriptCall& call, T* found, std::string_view message) {
    if (found == nullptr) {
        call.Fail(message);
    }
    return found;
}

template <class T>
T* OwnedAt(const ScriptCall& call, int argument, const std::vector<std::unique_ptr<T>>& table) {
    const std::unique_ptr<T>* owner = ElementAt(call, argument, table);
    return owner != nullptr ? owner->get() : nullptr;
}

Object3D* Woken(const ScriptCall& call, Object3D* object) {
    if (object != nullptr && !EnsureObjectLoaded(*object)) {
        call.Fail(notInitialized);
        return nullptr;
    }
    return object;
}

SceneTextureSlot* IfUsed(SceneTextureSlot* slot) {
    return slot != nullptr && slot->used ? slot : nullptr;
}

} // namespace

SceneRecord& CurrentScene(const ScriptCall& call) {
    return *call.session->scenes->currentScene;
}

SceneRecord& TextureScene(const ScriptCall& call) {
    return *call.session->scenes->textureScene;
}

SceneRecord* FindScene(const ScriptCall& call, int argument) {
    return OrFail(call, SceneAt(call, argument), notInitialized);
}

SceneRecord* SceneAt(const ScriptCall& call, int argument) {
    const Scenes& scenes = *call.session->scenes;
    const int number = call.Int(argument);
    if (number == moduleSceneNumber && scenes.currentModuleScene != nullptr) {
        return scenes.currentModuleScene->scene.get();
    }
    if (number == moduleSceneNumber || number == mainSceneNumber) {
        return scenes.mainScene.get();
    }
    const SecondaryScene* secondary = SecondaryAt(call, argument);
    return secondary != nullptr ? secondary->scene.get() : nullptr;
}

SecondaryScene* FindSecondary(const ScriptCall& call, int argument) {
    return OrFail(call, SecondaryAt(call, argument), notInitialized);
}

SecondaryScene* SecondaryAt(const ScriptCall& call, int argument) {
    SecondaryScene* secondary = FindSecondaryScene(*call.session->scenes, call.Int(argument));
    return secondary != nullptr && secondary->scene != nullptr ? secondary : nullptr;
}

Object3D* FindWorldObject(const ScriptCall& call, int argument) {
    return OrFail(call, WorldObjectAt(call, argument), noSuchWorldObject);
}

Object3D* FindAddedObject(const ScriptCall& call, int argument) {
    return OrFail(call, AddedObjectAt(call, argument), noSuchAddedObject);
}

Object3D* WorldObjectAt(const ScriptCall& call, int argument) {
    return OwnedAt(call, argument, CurrentScene(call).worldObjects);
}

Object3D* AddedObjectAt(const ScriptCall& call, int argument) {
    return OwnedAt(call, argument, CurrentScene(call).addedObjects);
}

Object3D* FindWorldMesh(const ScriptCall& call, int argument) {
    return Woken(call, FindWorldObject(call, argument));
}

Object3D* FindAddedMesh(const ScriptCall& call, int argument) {
    const SceneRecord& scene = CurrentScene(call);
    if (!CheckAddedObject(call, argument, scene)) {
        return nullptr;
    }
    const ObjectRef shown = ShownObject(scene, {true, call.Int(argument)});
    return Woken(call, scene.addedObjects[shown.index].get());
}

Object3D* FindAddedMeshToChange(const ScriptCall& call, int argument) {
    if (FindAddedMesh(call, argument) == nullptr) {
        return nullptr;
    }
    KeepShownShape(CurrentScene(call), {true, call.Int(argument)});
    return FindAddedMesh(call, argument);
}

WorldObjectState* FindWorldState(const ScriptCall& call, int argument) {
    return OrFail(call, ElementAt(call, argument, CurrentScene(call).worldStates),
                  noSuchWorldObject);
}

AddedObjectState* FindAddedState(const ScriptCall& call, int argument) {
    return OrFail(call, ElementAt(call, argument, CurrentScene(call).addedStates),
                  noSuchAddedObject);
}

bool CheckWorldObject(const ScriptCall& call, int argument, const SceneRecord& scene) {
    return OrFail(call, ElementAt(call, argument, scene.worldObjects), noSuchWorldObject) !=
           nullptr;
}

bool CheckAddedObject(const ScriptCall& call, int argument, const SceneRecord& scene) {
    return OrFail(call, ElementAt(call, argument, scene.addedObjects), noSuchAddedObject) !=
           nullptr;
}

Clone* FindClone(const ScriptCall& call, int argument) {
    return FindElement(call, argument, CurrentScene(call).clones);
}

Clone* CloneAt(const ScriptCall& call, int argument) {
    return ElementAt(call, argument, CurrentScene(call).clones);
}

const Clone* FindCloneOrFree(const ScriptCall& call, int argument) {
    static const Clone free;
    if (!CheckIndex(call, argument, maximumClones)) {
        return nullptr;
    }
    const Clone* clone = CloneAt(call, argument);
    return clone != nullptr ? clone : &free;
}

Skeleton* FindSkeleton(const ScriptCall& call, int argument) {
    return OrFail(call, SkeletonAt(call, argument), notABonesTree);
}

Skeleton* SkeletonAt(const ScriptCall& call, int argument) {
    const SceneRecord& scene = CurrentScene(call);
    return CheckWorldObject(call, argument, scene) ? OwnedAt(call, argument, scene.worldSkeletons)
                                                   : nullptr;
}

SceneTextureSlot* FindTextureSlot(const ScriptCall& call, int argument) {
    return OrFail(call, ElementAt(call, argument, TextureScene(call).textureSlots),
                  "Texture out of bounds.");
}

SceneTextureSlot* TextureAt(const ScriptCall& call, int argument) {
    return IfUsed(ElementAt(call, argument, TextureScene(call).textureSlots));
}

SceneTextureSlot* BumpAt(const ScriptCall& call, int argument) {
    return IfUsed(ElementAt(call, argument, TextureScene(call).bumpSlots));
}

int DeviceTexture(const ScriptCall& call, int argument) {
    const int number = call.Int(argument);
    return RenderTargetIndex(number) >= 0 ? RenderTargetTextureIndex(number) : number;
}

ScriptShader* FindShaderSlot(const ScriptCall& call, int argument) {
    return OrFail(call, ElementAt(call, argument, CurrentScene(call).scriptShaders),
                  "Error not a shader.");
}

ScriptShader* FindShader(const ScriptCall& call, int argument) {
    ScriptShader* shader = FindShaderSlot(call, argument);
    const bool isLoaded = shader != nullptr && shader->buffer != nullptr;
    return OrFail(call, isLoaded ? shader : nullptr, "Error shader not loaded.");
}
