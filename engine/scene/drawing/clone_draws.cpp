#include "engine/scene/drawing/clone_draws.h"

#include <unordered_set>

#include "engine/animation/bone_pose.h"
#include "engine/render/batch_2d.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/scene/clone_places.h"
#include "engine/scene/drawing/clone_batches.h"
#include "engine/scene/drawing/light_candidates.h"
#include "engine/scene/drawing/object_draws.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/shadow_building.h"
#include "engine/scene/object_prefetch.h"
#include "engine/scene/room_lookups.h"

namespace {

constexpr float shadowReach = 1.5f;        // of the source's radius: shadows reach into the view
constexpr float sameRoomDistance = 0.001f; // squared: the clone needs no new room

// ---- Which clones are seen

// Near and Far compare the distance, too; InView only looks if it is in front of the far plane.
enum class SeenAt : uint8_t { Nowhere, Near, Far, InView, AnyDistance, Everywhere };

// What forceDraw asks for.
struct CloneMode {
    SeenAt seenAt = SeenAt::Near;
    bool depthTest = true;
    float zfarFactor = 1;
};

CloneMode ModeOf(const Clone& clone) {
    const int mode = clone.forceDraw;
    switch (mode) {
        case -666:
            return {SeenAt::Far};
        case -1:
            return {SeenAt::Nowhere};
        case 1:
            return {SeenAt::AnyDistance};
        case 666:
            return {SeenAt::AnyDistance, false};
        case 888:
            return {SeenAt::Everywhere, false};
        default:
            return mode > 10  ? CloneMode{SeenAt::Nowhere}
                   : mode > 1 ? CloneMode{SeenAt::InView, true, static_cast<float>(mode)}
                              : CloneMode{};
    }
}

bool IsInView(const Viewpoint& view, const Clone& clone, const Vec3& place, float radius,
              bool hasFarPlane) {
    if (clone.optimizedOcclusion && clone.prop == nullptr) {
        const auto test = hasFarPlane ? IsBoxInView : IsBoxInViewNoFar;
        return test(view, place + clone.boxOffset, radius, radius);
    }
    const auto test = hasFarPlane ? TestSphereOcclusion : TestSphereOcclusionNoFar;
    return test(view, place, radius);
}

Mat4 MatrixOf(const Clone& clone, const Mat4& placement) {
    Mat4 own, matrix;
    Mat4ScaleVec(own, clone.scale);
    if (const Prop* body = MovingBodyOf(clone)) {
        Mat4PostMultiply(own, body->displayMatrix);
    } else {
        Mat4RotateEulerDegreesVec(own, clone.rotation);
        Mat4TranslateVec(own, clone.position);
    }
    return Mat4Multiply(matrix, own, placement);
}

// Where the figure is: its keys may carry it away from its origin.
Vec3 PlaceOfFigure(const SceneRecord& scene, const Clone& clone) {
    const Skeleton* skeleton = scene.worldSkeletons[clone.source].get();
    if (skeleton != nullptr && clone.keyA >= 0 &&
        clone.keyA < static_cast<int>(skeleton->keyMaxTranslation.size())) {
        return Transformed(skeleton->keyMaxTranslation[clone.keyA], clone.matrix);
    }
    return TranslationOf(clone.matrix);
}

void FindRoom(const SceneRecord& world, const SceneRecord& scene, Clone& clone, const Vec3& place) {
    const Clone::FoundFor now = {&world, world.roomsVersion + scene.roomsVersion, clone.source};
    const bool isResting =
        !clone.insiderDirty && clone.foundFor == now &&
        Vec3LengthSquared(place - clone.insiderTestPosition) <= sameRoomDistance &&
        clone.insider < WorldObjectCount(world);
    if (!isResting) {
        clone.insider = FindWorldObjectInsider(world, place);
        clone.insiderTestPosition = place;
        clone.insiderDirty = false;
        clone.foundFor = now;
        clone.shadeMethod = -1;
    }
}

// Only asked where there is daylight.
bool IsInShade(const SceneRecord& world, Clone& clone, const Object3D& source) {
    if (clone.shadeMethod < 0 || clone.shadeMethod != world.shadersMethod[0]) {
        clone.shadeMethod = world.shadersMethod[0];
        clone.inShade =
            ShowsAddedObject(clone.kind) && IsHiddenFromSun(world, source, clone.matrix);
    }
    return clone.inShade;
}

float ScaleOf(const Clone& clone) {
    const auto& [x, y, z] = clone.scale;
    return std::max({1.0f, std::abs(x), std::abs(y), std::abs(z)});
}

// Around the clone in its pose, in the world. The radius is that of the source, or what a script
// has chosen for the clone as it stands. Most clones stay near their origin: so the matrix is only
// asked for where keys carry one away.
template <typename FindMatrix>
PosedBall PosedBallOf(const SceneRecord& scene, const Clone& clone, const Vec3& origin,
                      float radius, bool isChosen, FindMatrix findMatrix) {
    if (clone.kind == CloneKind::SkinnedWorldObject && clone.paletteMode != ClonePose::Keys &&
        !clone.palette.empty()) {
        const PosedBall ball = CarriedBall(*scene.worldObjects[clone.source], clone.palette);
        return clone.paletteMode == ClonePose::Palette ? ball : MovedBall(ball, findMatrix());
    }
    const PosedBall own = OwnBallOfClone(scene, clone, radius);
    return own.centre == Vec3() ? PosedBall{origin, own.radius * (isChosen ? 1 : ScaleOf(clone))}
                                : MovedBall(own, findMatrix());
}

// In the world that is seen, which may be another scene.
void PlaceClone(Viewpoint view, const SceneRecord& scene, Clone& clone, const Object3D& source,
                const Mat4& placement) {
    const SceneRecord& world = view.scene;
    const CloneMode mode = ModeOf(clone);
    const Vec3 origin = Transformed(PlaceOf(clone).position, placement);
    const bool hasOwnRadius = scene.occlusionAggressive && clone.visibilityRadius > 0;
    const auto [place, radius] =
        PosedBallOf(scene, clone, origin, hasOwnRadius ? clone.visibilityRadius : source.radius,
                    hasOwnRadius, [&] { return MatrixOf(clone, placement); });

    view.zfar *= mode.zfarFactor;
    const bool isNear = Vec3Length(place - view.eye) < view.zfar + 1.5f * radius;
    const bool hasFarPlane = mode.seenAt == SeenAt::Near || mode.seenAt == SeenAt::InView;
    if (mode.seenAt == SeenAt::Nowhere || (mode.seenAt == SeenAt::Near && !isNear) ||
        (mode.seenAt == SeenAt::Far && isNear)) {
        return;
    }
    clone.visible =
        mode.seenAt == SeenAt::Everywhere || IsInView(view, clone, place, radius, hasFarPlane);
    clone.shadowVisible =
        clone.visible ||
        TestSphereOcclusion(view, place, shadowReach * std::max(radius, source.radius));
    if (!clone.shadowVisible) {
        return;
    }
    clone.matrix = MatrixOf(clone, placement);
    const bool isKeyedFigure =
        clone.kind == CloneKind::SkinnedWorldObject && clone.paletteMode == ClonePose::Keys;
    const Vec3 litPlace = isKeyedFigure ? PlaceOfFigure(scene, clone) : place;
    FindRoom(world, scene, clone, litPlace);
    const bool takesDaylight = !ShowsAddedObject(clone.kind) || TakesDaylight(source);
    clone.lights = ChooseLights(world, clone.insider, takesDaylight, litPlace);
    if (clone.lights[0] == daylightNumber && IsInShade(world, clone, source)) {
        clone.lights = {clone.lights[1], clone.lights[2], -1};
    }
}

// ---- Which clones the pass draws

bool IsForShadows(const ScenePass& pass) {
    return DrawsCasters(pass) || pass.purpose == DrawPurpose::ShadowMarks;
}

// Where the water's surface is a mirror, it shows only what is above it.
bool IsUnderWater(const ScenePass& pass, const Clone& clone) {
    const SceneRecord& scene = pass.scene;
    return scene.reflectionCull && scene.waterEffectLevel > 0 &&
           !(clone.matrix[13] - clone.height <
             -scene.reflectionPlaneEquation.w - scene.waterEffectLevel);
}

// But for those with effects of scripts.
bool IsGlassClone(const SceneRecord& scene, const Clone& clone) {
    return clone.kind == CloneKind::AddedObject && clone.shader < 0 &&
           IsAddedObject(scene, clone.source) && IsGlass(MeshOf(scene, {true, clone.source}));
}

bool IsDrawn(const ScenePass& pass, const SceneRecord& scene, const Clone& clone) {
    const Object3D* source = SourceOfClone(scene, clone);
    const bool isSeen =
        DrawsCasters(pass) ? clone.shadowVisible : clone.visible && !clone.onlyShadow;
    if (source == nullptr || !isSeen ||
        (IsForShadows(pass) && clone.kind == CloneKind::AddedObject && !clone.castShadow) ||
        (pass.purpose != DrawPurpose::Everything && IsGlassClone(scene, clone)) ||
        (TakesDaylight(*source) && IsUnderWater(pass, clone))) {
        return false;
    }
    const bool hasLight =
        pass.purpose != DrawPurpose::Everything && pass.purpose != DrawPurpose::Ambient;
    if (!hasLight) {
        return true;
    }
    const auto [place, radius] = BallOfClone(scene, clone, clone.matrix);
    return IsReached(pass, clone.lights, place, radius) &&
           (pass.purpose != DrawPurpose::ShadowMap || IsSphereInShadowView(pass, place, radius));
}

// ---- Poses

// Clones borrow the skeletons of their sources, which are figures, too.
class BorrowedSkeletons {
public:
    explicit BorrowedSkeletons(SceneRecord& scene) : scene(scene) {}
    ~BorrowedSkeletons() {
        for (Saved& each : saved) {
            Skeleton* skeleton = IsWorldObject(scene, each.object)
                                     ? scene.worldSkeletons[each.object].get()
                                     : nullptr;
            if (skeleton == each.skeleton && CountBones(*skeleton) == each.boneCount()) {
                std::ranges::copy(each.poses, skeleton->bones.begin());
                skeleton->boneMatrices = std::move(each.matrices);
                skeleton->poseCursor = each.poseCursor;
            }
        }
    }
    BorrowedSkeletons(const BorrowedSkeletons&) = delete;
    BorrowedSkeletons& operator=(const BorrowedSkeletons&) = delete;

    void Borrow(int object) {
        Skeleton* skeleton = scene.worldSkeletons[object].get();
        if (borrowed.insert(skeleton).second) {
            saved.push_back(
                {object, skeleton, skeleton->bones, skeleton->boneMatrices, skeleton->poseCursor});
        }
    }

private:
    struct Saved {
        int object;
        Skeleton* skeleton;
        std::vector<Bone> poses;
        std::vector<Mat4> matrices;
        int poseCursor;

        int boneCount() const { return static_cast<int>(poses.size()); }
    };
    SceneRecord& scene;
    std::vector<Saved> saved;
    std::unordered_set<const Skeleton*> borrowed;
};

// ---- Scripts

// How the scripts of clones wanted them to be shown in the frame's first pass, by their numbers. A
// run share of each scene.
struct ShownClone {
    int object = -1;      // -1: none
    int cull = 0;         // the scene's currentCloneCull
    bool isWhole = false; // with its transparent faces
};
struct ShownClones {
    std::vector<ShownClone> clones;
};

bool HasScript(const Clone& clone) {
    return clone.preShader != nullptr ||
           (clone.shader == polledScriptShader && clone.shaderFunction != nullptr);
}

// While the clones rest.
ShownClone HowCloneIsShown(const SceneRecord& scene, int index) {
    const Clone& clone = scene.clones[index];
    if (!HasScript(clone)) {
        return {clone.source};
    }
    const ShownClones* shown = scene.runShares.IfMade<ShownClones>();
    return shown != nullptr && index < std::ssize(shown->clones) ? shown->clones[index]
                                                                 : ShownClone();
}

bool IsFirstPass(const ScenePass& pass) {
    return pass.purpose == DrawPurpose::Everything || pass.purpose == DrawPurpose::Ambient;
}

// The object that the script wants to be shown for the clone; -1: none.
int RunCloneScript(ScenePass& pass, SceneRecord& scene, int index) {
    const Clone& clone = scene.clones[index];
    const bool isForMap = pass.purpose == DrawPurpose::ShadowMap;
    scene.currentCloneIndex = index;
    scene.currentClonePosition = clone.position;
    scene.currentCloneRotation = clone.rotation;
    scene.currentCloneDraw = true;
    scene.currentCloneCull = 0;
    scene.currentCloneObject = clone.source;
    scene.cloneShadowMappedAdded = -1;
    const bool hasOwnScript = isForMap && clone.preShaderShadows != nullptr;
    const ScriptFunction* script = hasOwnScript ? clone.preShaderShadows : clone.preShader;
    if (script != nullptr) {
        const ScopedValue drawingShadows(scene.drawingCloneShadows, isForMap);
        RunHook(pass, scene, script);
    }
    if (!scene.currentCloneDraw || index >= static_cast<int>(scene.clones.size())) {
        return -1;
    }
    const Clone& after = scene.clones[index];
    if (isForMap && after.kind == CloneKind::AddedObject && scene.cloneShadowMappedAdded >= 0) {
        return scene.cloneShadowMappedAdded;
    }
    return scene.currentCloneObject >= 0 ? scene.currentCloneObject : after.source;
}

// The function gives the effect whatever it needs; what scripts set before stays, too.
bool DrawWithScriptShader(ScenePass& pass, SceneRecord& scene, int index, int object) {
    RenderDevice& device = pass.device;
    const Clone& clone = scene.clones[index];
    if (clone.shader >= scriptShaderCount) {
        return false;
    }
    const std::shared_ptr<VertexBuffer> effect = scene.scriptShaders[clone.shader].buffer;
    SetWorldMatrix(device, clone.matrix);
    SetWinding(pass);
    SetEffectWorld(effect.get(), "WORLD");
    SetEffectViewProj(effect.get(), "VIEWPROJ");
    SetEffectMatrix(effect.get(), "REFLEC", MirrorOfEffects(device, device.reflectionMatrix));
    SetEffectVector4(effect.get(), "VSParams", clone.vsParams);
    SetEffectVector4(effect.get(), "PSParams", clone.psParams);
    RunHook(pass, scene, clone.shaderFunction);
    if (effect == nullptr || !IsAddedObject(scene, object) ||
        scene.addedStates[object].buffer == nullptr) {
        return false;
    }
    SetCurrentEffectBuffer(device, effect.get());
    SetCurrentVertexBuffer(device, scene.addedStates[object].buffer.get());
    DrawVertexBuffer(device);
    SetCurrentEffectBuffer(device, nullptr);
    return true;
}

bool DrawSkinnedClone(ScenePass& pass, SceneRecord& scene, const Clone& clone, int object,
                      const ObjectFrame& frame, BorrowedSkeletons& skeletons) {
    if (!IsWorldObject(scene, object) || scene.worldSkeletons[object] == nullptr) {
        return false;
    }
    if (pass.notes != nullptr) { // poses are drawn anew anyway
        return DrawSkinnedObject(pass, scene, object, frame, clone.paletteMode);
    }
    skeletons.Borrow(object);
    Skeleton& skeleton = *scene.worldSkeletons[object];
    if (clone.paletteMode == ClonePose::Keys) {
        PoseCloneSkeleton(scene, clone, object);
        skeleton.poseCursor = -1; // the figure itself may be in another pose
    } else {
        const size_t count = std::min(clone.palette.size(), skeleton.boneMatrices.size());
        std::copy_n(clone.palette.begin(), count, skeleton.boneMatrices.begin());
    }
    return DrawSkinnedObject(pass, scene, object, frame, clone.paletteMode);
}

// The object that is to be shown for the clone; -1: none.
int ChooseObject(ScenePass& pass, SceneRecord& scene, int index) {
    if (pass.clonesRest) {
        const ShownClone shown = HowCloneIsShown(scene, index);
        scene.currentCloneCull = shown.cull;
        return shown.object;
    }
    int object = RunCloneScript(pass, scene, index);
    if (object >= 0 && IsFirstPass(pass) && scene.clones[index].shader == polledScriptShader) {
        scene.currentCloneObject = object;
        RunHook(pass, scene, scene.clones[index].shaderFunction);
        object = scene.currentCloneObject; // it may have chosen another one
    }
    return index < static_cast<int>(scene.clones.size()) ? object : -1;
}

// Their faces can't be drawn apart.
bool IsDrawnWhole(const SceneRecord& scene, const Clone& clone, int object) {
    const bool isGlass = clone.kind == CloneKind::AddedObject && IsAddedObject(scene, object) &&
                         IsGlass(MeshOf(scene, {true, object}));
    return clone.shader >= 0 || !ModeOf(clone).depthTest || isGlass;
}

// The clone's script may have given them constants that only hold for its draw.
bool HasEffectsOfScripts(const ScenePass& pass, const SceneRecord& scene, const Clone& clone,
                         int object) {
    const ObjectRef shown = {ShowsAddedObject(clone.kind), object};
    return (ObjectExists(scene, shown) && StateOf(scene, shown).shaderContexts != nullptr) ||
           !scene.materialShaderContexts.empty() ||
           pass.scene.effectSet.effects != pass.scene.effectSet.builtIn;
}

bool DrawShownClone(ScenePass& pass, SceneRecord& scene, int index, int object,
                    BorrowedSkeletons& skeletons) {
    const Clone& clone = scene.clones[index];
    const ObjectFrame frame = {.matrix = clone.matrix,
                               .room = clone.insider,
                               .lights = clone.lights,
                               .inView = clone.visible,
                               .inRange = clone.shadowVisible};
    const MorphPose pose = {clone.keyA, clone.keyB, clone.t};
    switch (clone.kind) {
        case CloneKind::SkinnedWorldObject:
            return DrawSkinnedClone(pass, scene, clone, object, frame, skeletons);
        case CloneKind::KeyedWorldObject:
            return DrawKeyedWorldObject(pass, scene, object, frame, pose);
        case CloneKind::KeyedAddedObject:
            return DrawKeyedAddedObject(pass, scene, object, frame, pose);
        case CloneKind::AddedObject:
            break;
    }
    if (clone.shader >= 0 && !IsForShadows(pass)) {
        const bool isOfMovingLamp =
            pass.purpose == DrawPurpose::Light && pass.reach == LightReach::Distance;
        return !isOfMovingLamp && DrawWithScriptShader(pass, scene, index, object);
    }
    return DrawAddedObject(pass, scene, object, frame);
}

// The pass is the caller's for this clone alone.
bool DrawClone(ScenePass& pass, SceneRecord& scene, int index, BorrowedSkeletons& skeletons) {
    RenderDevice& device = pass.device;
    const bool mayChangeStates = !pass.clonesRest && HasScript(scene.clones[index]);
    const std::array<int, textureStageCount> stages = device.selection.textureStages;
    const std::optional<DrawStates> states =
        mayChangeStates ? std::optional(device.drawStates) : std::nullopt;
    const int object = ChooseObject(pass, scene, index);
    const bool hasOwnStates =
        mayChangeStates && object >= 0 &&
        (device.drawStates != *states || device.selection.textureStages != stages ||
         HasEffectsOfScripts(pass, scene, scene.clones[index], object));
    const bool isWhole =
        object >= 0 && (hasOwnStates || IsDrawnWhole(scene, scene.clones[index], object));
    if (mayChangeStates && IsFirstPass(pass) && index < std::ssize(scene.clones)) {
        std::vector<ShownClone>& shown = scene.runShares.Get<ShownClones>().clones;
        shown.resize(std::max(shown.size(), scene.clones.size()));
        shown[index] = {object, scene.currentCloneCull, isWhole};
    }
    if (object < 0) {
        return false;
    }
    if (isWhole && pass.faces == FaceGroups::Opaque) {
        ChooseFaces(pass, FaceGroups::All);
        const bool isDrawn = DrawShownClone(pass, scene, index, object, skeletons);
        ChooseFaces(pass, FaceGroups::Opaque);
        return isDrawn;
    }
    return DrawShownClone(pass, scene, index, object, skeletons);
}

// What draws need of the clone, as scripts may move the record meanwhile.
void CopyLook(Clone& look, const Clone& clone) {
    look.vsParams = clone.vsParams;
    look.psParams = clone.psParams;
    look.drawEnviroOn = clone.drawEnviroOn;
}

} // namespace

Mat4 CloneMatrix(const SceneRecord& scene, const Clone& clone) {
    return MatrixOf(clone, PlacementOf(scene));
}

bool IsCloneHidden(const Clone& clone) {
    return ModeOf(clone).seenAt == SeenAt::Nowhere;
}

void PlaceClones(SceneRecord& scene, const Viewpoint& view) {
    const Mat4 placement = PlacementOf(scene);
    for (size_t i = 0; i < scene.clones.size(); i++) {
        FetchRecordAhead(scene.clones, i + fetchRoundsAhead); // before its source is asked for
        if (i + fetchRoundsAhead < scene.clones.size()) {
            if (const Object3D* next = SourceOfClone(scene, scene.clones[i + fetchRoundsAhead])) {
                FetchFields<&Object3D::radius, &Object3D::boxCentre, &Object3D::status2>(*next);
            }
        }
        Clone& clone = scene.clones[i];
        clone.visible = clone.shadowVisible = false;
        const Object3D* source = SourceOfClone(scene, clone);
        if (source != nullptr) {
            PlaceClone(view, scene, clone, *source, placement);
        }
    }
}

bool DrawClones(ScenePass& pass, SceneRecord& scene, bool onlyGlass) {
    const bool isOtherCaster = DrawsCasters(pass) && pass.light->casterScene != nullptr;
    if (!scene.drawClones || !scene.sceneLoaded || isOtherCaster) {
        return false;
    }
    const ScopedValue currentClone(scene.currentCloneIndex, -1);
    BorrowedSkeletons skeletons(scene);
    Clone look;
    ScenePass drawing = pass;
    drawing.clone = &look;
    CloneBatches batches(drawing, scene);
    bool isAnyDrawn = false;
    const auto after = [&](int i) { return NextCandidate(pass, scene, SceneTable::Clones, i); };
    const auto isLeftOut = [&](int i) {
        return (onlyGlass && !IsGlassClone(scene, scene.clones[i])) ||
               (pass.faces == FaceGroups::Transparent && BufferOfCloneGlass(scene, i) == nullptr);
    };
    for (int i = after(-1); i < static_cast<int>(scene.clones.size()); i = after(i)) {
        const Clone& clone = scene.clones[i];
        if (isLeftOut(i) || !IsDrawn(pass, scene, clone) || batches.Take(i)) {
            continue;
        }
        CopyLook(look, clone);
        std::array<int, textureStageCount>& stages = pass.device.selection.textureStages;
        const std::array<int, textureStageCount> before = stages;
        const bool isInFront = !ModeOf(clone).depthTest && pass.light == nullptr;
        if (isInFront) { // and the light of what is behind it stays there
            SetRenderState(pass.device, renderDepth, depthAlways);
        }
        isAnyDrawn |= DrawClone(drawing, scene, i, skeletons);
        if (isInFront) {
            SetPassStates(pass);
        }
        if (stages != before) { // scripts choose textures for their clone only
            Flush2DBatch(pass.device);
            stages = before;
        }
    }
    look = {};
    return batches.Finish() || isAnyDrawn;
}

const VertexBuffer* BufferOfCloneGlass(const SceneRecord& scene, int index) {
    const Clone& clone = scene.clones[index];
    const ShownClone shown = HowCloneIsShown(scene, index);
    const int object = shown.object;
    const bool isOfAdded = ShowsAddedObject(clone.kind);
    if (!scene.drawClones || !scene.sceneLoaded || SourceOfClone(scene, clone) == nullptr ||
        !(isOfAdded ? IsAddedObject(scene, object) : IsWorldObject(scene, object)) ||
        shown.isWhole || IsDrawnWhole(scene, clone, object)) {
        return nullptr;
    }
    const VertexBuffer* buffer =
        isOfAdded ? scene.addedStates[object].buffer.get() : scene.worldStates[object].buffer.get();
    return buffer != nullptr && HasTransparentFaces(*buffer) ? buffer : nullptr;
}

bool DrawCloneGlass(ScenePass& pass, SceneRecord& scene, int index) {
    if (index >= std::ssize(scene.clones) || BufferOfCloneGlass(scene, index) == nullptr ||
        !IsDrawn(pass, scene, scene.clones[index])) {
        return false;
    }
    BorrowedSkeletons skeletons(scene);
    Clone look;
    CopyLook(look, scene.clones[index]);
    ScenePass drawing = pass;
    drawing.clone = &look;
    return DrawClone(drawing, scene, index, skeletons);
}

PosedBall BallOfClone(const SceneRecord& scene, const Clone& clone, const Mat4& matrix) {
    return PosedBallOf(scene, clone, TranslationOf(matrix), SourceOfClone(scene, clone)->radius,
                       false, [&] { return matrix; });
}

void PoseCloneSkeleton(SceneRecord& scene, const Clone& clone, int object) {
    if (!IsWorldObject(scene, object) || scene.worldSkeletons[object] == nullptr) {
        return;
    }
    Skeleton& skeleton = *scene.worldSkeletons[object];
    if (clone.twoAnimations) {
        InterpolateBonesTwoKeys(skeleton, clone.keyA, clone.keyB, clone.t1, clone.sndKeyA,
                                clone.sndKeyB, clone.t2, clone.t);
    } else {
        InterpolateBonesKeys(skeleton, clone.keyA, clone.keyB, clone.t);
    }
}
