#include "editor/panels/informations.h"

#include <algorithm>
#include <set>

#include "editor/dialogs/lighting_dialogs.h"
#include "editor/panels/panel_parts.h"
#include "editor/panels/scene_memory.h"
#include "editor/projects/game_commands.h"
#include "editor/viewport/bone_overlay.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/core/targets.h"
#include "engine/game/run_shares.h"
#include "engine/game/scene_render.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/vegetation_object.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"
#include "platform/system/machine.h"

namespace {

using Lines = decltype(PanelTexts::informationLines);

constexpr double kibi = 1024, mebi = kibi * kibi, gibi = mebi * kibi;

struct Informations {
    double linesRewritten = 0, contextRewritten = 0; // seconds
    float fpsSmoothed = 0;
};

std::string Three(const Vec3& v, int decimals, const char* gap) {
    return Joined(FormatFixed(v.x, decimals), gap, FormatFixed(v.y, decimals), gap,
                  FormatFixed(v.z, decimals));
}

// Of the current object, if there is one: itself, and what is seen of it.
struct Described {
    const Object3D *object = nullptr, *mesh = nullptr;

    Vec3 Position() const { return StandingPosition(*object); }
};

// ---- "Informations"

void WriteCounts(Lines& lines, const SceneRecord& scene, const RenderDevice& device,
                 const DrawingState& drawing) {
    constexpr int flatBumpSize = 32;
    const auto used = [](const auto& slots) {
        return std::ranges::count_if(slots, &SceneTextureSlot::used);
    };
    const auto realBumps = std::ranges::count_if(scene.bumpSlots, [](const SceneTextureSlot& slot) {
        return slot.used && std::min(slot.picture->width, slot.picture->height) > flatBumpSize;
    });
    lines[0] = Joined("Objects:", WorldObjectCount(scene), "  Added:", AddedObjectCount(scene),
                      "  Lights:", device.lightCount,
                      drawing.lightPassCount > 0
                          ? Joined("+", drawing.lightShadowPassCount, "/", drawing.lightPassCount)
                          : "",
                      " Clones:", scene.clones.size());
    lines[1] = Joined("Vegetals:", scene.vegetals.size(), "  Textures:", used(scene.textureSlots),
                      "  Bumps:", realBumps, "/", used(scene.bumpSlots));
}

// Of an object with a skeleton, treeKey tells the key and the bone.
void WriteSelection(Lines& lines, const SceneRecord& scene, const Described& current,
                    const std::string& treeKey) {
    const Object3D* const mesh = current.mesh;
    lines[3] = Joined("Selected:(", scene.selectedObjectIndex[0], ") Old:(",
                      scene.selectedObjectIndex[1], ") Scene:");
    for (const char* gap = ""; const GroupSelection& group : scene.groupSelections) {
        lines[3] += Joined(std::exchange(gap, " "), group.object);
    }
    const std::string marked =
        scene.multiSelectMode
            ? Joined(MarkedObjects(scene).size(),
                     scene.editTargetAdded ? " Added Selected" : " World Selected")
            : "No Multiple Selection";
    if (mesh == nullptr) {
        lines[4] = "Coo: ...   Dim: ...";
        lines[5] = "Selected Faces:0  Vertices:0";
        lines[6] = "Selected object: (nv=0,nf=0)";
        lines[7] = "None - " + marked;
        return;
    }
    const ObjectBounds bounds = mesh->vertices.empty() ? ObjectBounds() : VertexBounds(*mesh);
    lines[4] = Joined("Coo: ", Three(current.Position(), 3, " "),
                      "   Dim: ", Three(bounds.max - bounds.min, 2, " "));
    lines[5] = Joined("Selected Faces:", std::ranges::count_if(mesh->faces, &ObjectFace::mark),
                      "  Vertices:", std::ranges::count_if(mesh->vertices, &ObjectVertex::keyFlag));
    lines[6] =
        scene.editTargetAdded
            ? Joined("Selected object added: (", VertexCount(*mesh), ",", FaceCount(*mesh),
                     mesh->lod != nullptr ? Joined("/", FaceCount(*mesh->lod)) : "", ")")
            : Joined("Selected object: (nv=", VertexCount(*mesh), ",nf=", FaceCount(*mesh), ")");
    const std::string keys =
        !treeKey.empty() ? treeKey
        : mesh->keys.empty()
            ? "No Morph/Tree Object"
            : Joined("Morph Key selected: ", StateOf(scene, *CurrentObject(scene)).morphKey1,
                     " of ", KeyCount(*mesh));
    lines[7] = Joined(keys, " - ", marked);
}

struct Total {
    int64_t sum = 0;
    int largest = 0;
};

void Add(Total& total, int count) {
    total.sum += count;
    total.largest = std::max(total.largest, count);
}

std::string WorldTotal(const SceneRecord& scene, const char* caption,
                       int (*count)(const Object3D&)) {
    Total own, baked;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const Object3D* copy = scene.worldStates[i].precalculated.get();
        Add(own, count(*scene.worldObjects[i]));
        Add(baked, copy != nullptr ? count(*copy) : 0);
    }
    return own.sum == 0 ? Joined(caption, own.sum, " (max:", own.largest, ")")
                        : Joined(caption, "(", own.sum, "/", baked.sum, ") (max:", own.largest, "/",
                                 baked.largest, ")");
}

std::string AddedTotal(const SceneRecord& scene, const char* caption,
                       int (*count)(const Object3D&)) {
    Total own, full;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        Add(own, count(*scene.addedObjects[i]));
        Add(full, count(MeshOf(scene, {true, i})));
    }
    return Joined(caption, own.sum, " (full): ", full.sum, " (max:", own.largest, ")");
}

void WriteTotals(Lines& lines, const SceneRecord& scene) {
    lines[9] = "Total World Objects:";
    lines[10] = WorldTotal(scene, "Vertices: ", VertexCount);
    lines[11] = WorldTotal(scene, "Faces: ", FaceCount);
    lines[12] = "Total Added Objects:";
    lines[13] = AddedTotal(scene, "Vertices: ", VertexCount);
    lines[14] = AddedTotal(scene, "Faces: ", FaceCount);
}

std::string ShortCount(int count) {
    return count > 999999 ? FormatFixed(count / 1e6, 2) + " M"
           : count > 999  ? FormatFixed(count / 1e3, 1) + " K"
                          : Joined(count);
}

void WriteDrawing(Lines& lines, EditorProgram& program) {
    constexpr std::array shadows = {"No Shadows", "Simple Shadows", "Multiple Shadows"};
    constexpr std::array methods = {"Edges Stencil", "Shadow Mapping", "Full Shadow Maps",
                                    "Soft Shadows"};
    const RenderDevice& device = program.device;
    const FrameStatistics& drawn = device.statistics;
    lines[16] =
        Joined("V:", ShortCount(drawn.vertices), " F:", ShortCount(drawn.trianglesDrawn), "/",
               ShortCount(drawn.trianglesAllocated - drawn.trianglesDrawn), " VBs:",
               drawn.draws > 9999 ? FormatFixed(drawn.draws / 1e3, 3) + " K" : Joined(drawn.draws));
    const int mode = SessionShare<ViewSwitches>(CurrentSession(program)).shadowsEnabled;
    lines[17] = Joined(shadows[std::clamp(mode, 0, 2)], " / ",
                       methods[std::clamp(CurrentScene(program).shadersMethod[0], 0, 3)],
                       CurrentEditor(program).viewOptions.hideImpostors ? " / No Imps" : "");
    lines[21] = Joined("Screen width:", device.screenWidth, " height:", device.screenHeight,
                       " Inches:", FormatFixed(program.host->screen.screenInches, 3));
}

// A unit is taken from a tenth of it on.
std::string MemoryText(double bytes) {
    return bytes > gibi / 10   ? FormatFixed(bytes / gibi, 2) + "Go"
           : bytes > mebi / 10 ? FormatFixed(bytes / mebi, 2) + "Mo"
                               : FormatFixed(bytes / kibi, 2) + "Ko";
}

std::string MeshMemoryText(double bytes) {
    return bytes > gibi ? FormatFixed(bytes / gibi, 2) + "Go" : FormatFixed(bytes / mebi, 2) + "Mo";
}

void WriteMemory(Lines& lines, const Scenes& scenes) {
    // Duplicates of a secondary scene share its record.
    std::set<const SceneRecord*> records = {scenes.mainScene.get()};
    for (const std::unique_ptr<SecondaryScene>& secondary : scenes.secondaryScenes) {
        if (secondary != nullptr && secondary->scene != nullptr) {
            records.insert(secondary->scene.get());
        }
    }
    double system = 0, video = 0, buffers = 0;
    for (const SceneRecord* scene : records) {
        const TextureMemory textures = EstimateSceneTextureMemory(*scene);
        system += textures.system;
        video += textures.video;
        buffers += EstimateSceneMeshMemory(*scene).video;
    }
    lines[19] = Joined("RAM: ", MemoryText(system), " VRAM: ", MemoryText(video),
                       " VBs: ", MemoryText(buffers));
    const MeshMemory meshes = EstimateSceneMeshMemory(*scenes.mainScene);
    lines[20] =
        Joined("World: ", MeshMemoryText(meshes.world), " Added: ", MeshMemoryText(meshes.added),
               " LODs: ", MeshMemoryText(meshes.lods));
}

// The diagonal of their box, after a slash; empty: none is selected.
std::string SelectedVerticesSize(const Object3D& mesh) {
    Object3D selected;
    std::ranges::copy_if(mesh.vertices, std::back_inserter(selected.vertices),
                         &ObjectVertex::keyFlag);
    const ObjectBounds bounds = VertexBounds(selected);
    return selected.vertices.empty() ? ""
                                     : "/" + FormatFixed(Vec3Length(bounds.max - bounds.min), 6);
}

void WriteView(Lines& lines, EditorProgram& program, const Described& current) {
    const SceneRecord& scene = CurrentScene(program);
    const EditorState& editor = CurrentEditor(program);
    const Picked& hover = ViewOf(program).hover;
    Vec3 direction = editor.camera.cameraTarget - editor.camera.cameraEye;
    Vec3Normalize(direction);
    lines[24] = editor.infoStatusText.empty() ? "..." : editor.infoStatusText;
    lines[26] = "Target View: " + Three(direction, 3, " ");
    lines[27] = "Curs: " + Three(hover.grabPoint, 2, ",");
    if (current.mesh != nullptr) {
        lines[27] += Joined(scene.vertexSelectMode ? SelectedVerticesSize(*current.mesh) : "",
                            " at ", Three(hover.grabPoint - current.Position(), 2, ","));
    }
    const BoneTools& tools = CurrentEditor(program).shares.Get<BoneTools>();
    lines[28] = Joined("Virtual: Y=", FormatFixed(tools.virtualGroundHeight, 1), "/",
                       Three(tools.virtualGroundProbe, 1, ","), " Textures: ", hover.pickedTexture,
                       "/", hover.pickedTexture2);
    lines[30] = CurrentSession(program).project.hasChanges ? "Scene Modified." : "Scene Saved.";
}

std::string Degrees(int angle) {
    constexpr int turn = 4096;
    return FormatFixed(angle % turn * 360.0 / turn, 1);
}

std::string Padded(std::string text) {
    constexpr size_t width = 5;
    return std::string(width - std::min(text.size(), width), ' ') + text;
}

void WriteQuickLines(Lines& lines, EditorProgram& program, float frameRate) {
    static const int threadCount = ProcessorCount();
    Session& session = CurrentSession(program);
    const GameRun& game = *session.game;
    const OrbitAngles& orbit = CurrentScene(program).orbitAngles;
    lines[23] =
        Joined("FPS:", FormatFixed(frameRate, 0), " Threads:", threadCount,
               game.gameRunActive
                   ? Joined(" Spent:", Padded(FormatFixed(game.frameStepFactor / 60, 1)), "s")
                   : "",
               " Distance:", FormatFixed(program.device.projectionDistance, 1));
    const double microseconds = 1e6 * SessionShare<GameStepTime>(session).seconds;
    lines[29] = Joined("Theta=", Degrees(orbit.yaw), " Phi=", Degrees(orbit.pitch),
                       " Z=", FormatFixed(orbit.distance, orbit.distance < nearestEye ? 3 : 1),
                       " Pro:", Padded(FormatFixed(microseconds, 2)));
}

// ---- "Contextual Informations"

constexpr size_t longestContext = 4096;

template <class Part, class Field>
std::string SelectedNumbers(const std::vector<Part>& parts, Field isSelected) {
    std::string text;
    for (size_t i = 0; i < parts.size() && text.size() <= longestContext; i++) {
        if (parts[i].*isSelected != 0) {
            text += Joined(i, " ");
        }
    }
    return text + "\n";
}

std::string TextureNumbers(const Object3D& mesh, int16_t ObjectFace::*texture) {
    std::array<bool, textureSlotCount> isUsed = {};
    for (const ObjectFace& face : mesh.faces) {
        if (IsTextureSlot(face.*texture)) {
            isUsed[face.*texture] = true;
        }
    }
    std::string text;
    for (int slot = 0; slot < textureSlotCount; slot++) {
        text += isUsed[slot] ? Joined(slot, "  ") : "";
    }
    return text + "\n";
}

std::string DescribeMarkedObjects(const SceneRecord& scene, RenderDevice& device) {
    const std::vector<ObjectRef> objects = MarkedObjects(scene);
    const bool added = scene.editTargetAdded;
    std::string text =
        Joined(added ? "Selection Additionnals: " : "Selection World: ", objects.size(), "\n");
    for (size_t i = 0; i < objects.size() && text.size() <= longestContext; i++) {
        const bool isValid = std::ranges::all_of(
            MeshOf(scene, objects[i]).faces,
            [&](const ObjectFace& face) { return TextureExists(device, face.nt); });
        text += Joined("Name: ", ObjectOf(scene, objects[i]).name, " <- ", objects[i].index,
                       isValid ? ""
                       : added ? " : TEXTURE INVALID"
                               : " TEXTURE INVALID",
                       "\n");
    }
    return text;
}

std::string DescribeTakes(const Skeleton* skeleton) {
    std::string text;
    for (size_t i = 0; skeleton != nullptr && i < skeleton->takes.size(); i++) {
        const AnimationTake& take = skeleton->takes[i];
        text += Joined(i == 0 ? "Animations:\n" : "", take.name, take.name.empty() ? "" : ": ",
                       "keys ", take.firstKey, " to ", take.firstKey + take.keyCount - 1, ", ",
                       FormatFixed(take.seconds, 2), " s\n");
    }
    return text;
}

std::string DescribeObject(EditorProgram& program, const Described& current) {
    const Object3D &object = *current.object, &mesh = *current.mesh;
    const SceneRecord& scene = CurrentScene(program);
    std::string text = Joined(scene.editTargetAdded ? "Selected Added : " : "Selected World : ",
                              scene.selectedObjectIndex[0], "\nName: ", object.name, "\n");
    if (scene.faceSelectMode) {
        return Joined(text, "Faces Selection\nFaces list of ", FaceCount(mesh), "\n",
                      SelectedNumbers(mesh.faces, &ObjectFace::mark));
    }
    if (scene.vertexSelectMode) {
        // With Shift, the information line describes the vertex under the pointer.
        const std::string pointed =
            HeldKeysOf(Keys(program)).shift
                ? Joined("\nOn the fly: ", CurrentEditor(program).infoStatusText)
                : "";
        return Joined(text, "Vertices Selection\nVertices list of ", VertexCount(mesh), pointed,
                      "\nAlready selected :\n",
                      SelectedNumbers(mesh.vertices, &ObjectVertex::keyFlag));
    }
    if (mesh.lod != nullptr) {
        text += Joined("Object with L.O.D.\nVertices: ", VertexCount(*mesh.lod),
                       "\nFaces: ", FaceCount(*mesh.lod), "\n");
    }
    return Joined(text, "Coo: ", Three(current.Position(), 3, " "),
                  "\nRot: ", Three(StandingRotation(object), 3, " "),
                  "\nTextures: ", TextureNumbers(mesh, &ObjectFace::nt),
                  mesh.envMapped ? "Envmaps: " + TextureNumbers(mesh, &ObjectFace::nt2) : "",
                  DescribeTakes(SkeletonOf(scene, *CurrentObject(scene))));
}

std::string DescribeSelectedLamp(const SceneRecord& scene) {
    const int number = scene.selectedLightIndex;
    const std::string count = Joined("Lights: ", scene.lightCount, "\n");
    if (!IsSceneLight(scene, number)) {
        return count;
    }
    const KeptLight& lamp = scene.lights[number];
    return Joined(count, "Selected ", DescribeLamp(number, lamp),
                  "\nCoo: ", Three(lamp.fixed.position, 3, " "), "\n");
}

std::string DescribeSelectedPlant(const SceneRecord& scene) {
    const int number = scene.selectedObjectIndex[0];
    if (number < 0 || number >= std::ssize(scene.vegetals)) {
        return "";
    }
    return Joined("Selected Green : ", number,
                  "\nCoo: ", Three(scene.vegetals[number].displayed->position, 3, " "), "\n");
}

} // namespace

void DrawInformationsPanel(EditorProgram& program) {
    constexpr int linesFrames = 5, contextFrames = 40;
    constexpr float shareOfNewRate = 0.7f;
    Informations& state = program.shares.Get<Informations>();
    PanelTexts& texts = program.shares.Get<PanelTexts>();
    Lines& lines = texts.informationLines;
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    const Described current =
        object ? Described{&ObjectOf(scene, *object), &MeshOf(scene, *object)} : Described();

    if (IsRewriteDue(program, informationsTitle, linesFrames, state.linesRewritten)) {
        state.fpsSmoothed += shareOfNewRate * (program.device.frameRate - state.fpsSmoothed);
        WriteCounts(lines, scene, program.device, *CurrentSession(program).drawing);
        WriteSelection(lines, scene, current, texts.treeKeyText);
        WriteTotals(lines, scene);
        WriteDrawing(lines, program);
        WriteMemory(lines, *CurrentSession(program).scenes);
        WriteView(lines, program, current);
    }
    WriteQuickLines(lines, program, state.fpsSmoothed);

    if (IsRewriteDue(program, contextualTitle, contextFrames, state.contextRewritten)) {
        std::string& text = texts.contextualInfoText;
        text = scene.lightEditMode     ? DescribeSelectedLamp(scene)
               : scene.vegetalEditMode ? DescribeSelectedPlant(scene)
                                       : "";
        text += scene.multiSelectMode ? DescribeMarkedObjects(scene, program.device)
                : object              ? DescribeObject(program, current)
                                      : "";
        if (text.size() > longestContext) {
            text = text.substr(0, text.find_last_of(" \n", longestContext)) + "\n...";
        }
    }
}
