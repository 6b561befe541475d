// Volumes of voxels: filled, combined and loaded.

#include "engine/formats/erl/erl_files.h"
#include "engine/game/draw_sequence.h"
#include "engine/render/vertex_buffer.h"
#include "engine/runtime/volumes/volume_smoothing.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/voxels/script_volumes.h"

namespace {

VoxelVolume* FindVolume(const ScriptCall& call, int argument) {
    return FindElement(call, argument, RunShare<ScriptVolumes>(call).volumes);
}

bool IsSide(int side) {
    return side > 0 && side <= maximumVolumeSide;
}

VoxelPlace PlaceFrom(const ScriptCall& call, int argument) {
    const Vec3 point = call.Vector(argument);
    return {TruncateToInt(point.x), TruncateToInt(point.y), TruncateToInt(point.z)};
}

// The handler of a function whose first argument is a volume. `work` gives the result, or nothing.
template <auto work>
int32_t OfVolume(ScriptCall& call) {
    VoxelVolume* volume = FindVolume(call, 0);
    if (volume == nullptr) {
        return -1;
    }
    if constexpr (std::is_void_v<decltype(work(call, *volume))>) {
        work(call, *volume);
        return 0;
    } else {
        return static_cast<int32_t>(work(call, *volume));
    }
}

// ---- Coming and going

int Create(const ScriptCall& call, VoxelVolume& volume) {
    if (!IsSide(call.Int(1))) {
        return call.Fail(invalidParameter);
    }
    volume = MakeVolume(call.Int(1), call.Vector(2), call.Vector(3));
    return 0;
}

int CreateForSurface(const ScriptCall& call, VoxelVolume& volume) {
    ScriptVolumes& volumes = RunShare<ScriptVolumes>(call);
    const int side = call.Int(1);
    if (volumes.workingDimension != -1 && volumes.workingDimension != side) {
        return -1;
    }
    if (!IsSide(side)) {
        return call.Fail(invalidParameter);
    }
    volumes.workingDimension = side;
    volumes.workField.clear();
    volume = MakeVolume(side, {-1, -1, -1}, {1, 1, 1});
    return 0;
}

void Clear(const ScriptCall&, VoxelVolume& volume) {
    if (volume.cells != nullptr) {
        std::ranges::fill(*volume.cells, 0);
    }
}

// Banks keep what they hold.
int32_t FreeAll(ScriptCall& call) {
    ScriptVolumes& volumes = RunShare<ScriptVolumes>(call);
    volumes.volumes = {};
    volumes.workingDimension = -1;
    volumes.workField = {};
    volumes.surface = {};
    volumes.buffer.reset();
    volumes.wasMade = false;
    RunShare<DrawnMeshes>(call).meshes.erase(drawnVolume);
    return 0;
}

template <int ease>
int32_t StartAnew(ScriptCall& call) {
    FreeAll(call);
    ScriptVolumes& volumes = RunShare<ScriptVolumes>(call);
    volumes.morphEase = ease;
    volumes.position = volumes.rotation = {};
    volumes.scale = {1, 1, 1};
    return 0;
}

// ---- Voxels

void FillBall(const ScriptCall& call, VoxelVolume& volume) {
    FillVolumeBall(volume, PlaceFrom(call, 1), call.Int(2), static_cast<uint8_t>(call.Int(3)));
}

template <void (*Fill)(VoxelVolume&, const VoxelPlace&, const VoxelPlace&, uint8_t)>
void FillBetween(const ScriptCall& call, VoxelVolume& volume) {
    Fill(volume, PlaceFrom(call, 1), PlaceFrom(call, 2), static_cast<uint8_t>(call.Int(3)));
}

void PokeAt(const VoxelVolume& volume, const VoxelPlace& place, int value) {
    if (uint8_t* voxel = VoxelAt(volume, place)) {
        *voxel = static_cast<uint8_t>(value);
    }
}

void Poke(const ScriptCall& call, VoxelVolume& volume) {
    PokeAt(volume, {call.Int(1), call.Int(2), call.Int(3)}, call.Int(4));
}

void PokeVector(const ScriptCall& call, VoxelVolume& volume) {
    PokeAt(volume, PlaceFrom(call, 1), call.Int(2));
}

int PeekAt(const VoxelVolume& volume, const VoxelPlace& place) {
    const uint8_t* voxel = VoxelAt(volume, place);
    return voxel != nullptr ? *voxel : 0;
}

int Peek(const ScriptCall& call, VoxelVolume& volume) {
    return PeekAt(volume, {call.Int(1), call.Int(2), call.Int(3)});
}

int PeekVector(const ScriptCall& call, VoxelVolume& volume) {
    return PeekAt(volume, PlaceFrom(call, 1));
}

template <VolumeOperation operation>
int Combine(const ScriptCall& call, VoxelVolume& volume) {
    const VoxelVolume* a = FindVolume(call, 1);
    const VoxelVolume* b = FindVolume(call, 2);
    if (a == nullptr || b == nullptr) {
        return -1;
    }
    return CombineVolumes(volume, *a, *b, operation) ? 0 : call.Fail(notInitialized);
}

void Smooth(const ScriptCall&, VoxelVolume& volume) {
    if (volume.cells != nullptr) {
        volume.cells =
            std::make_shared<std::vector<uint8_t>>(SmoothVolume(volume.dimension, *volume.cells));
    }
}

// ---- Boxes and settings

int GetDimension(const ScriptCall&, VoxelVolume& volume) {
    return volume.dimension;
}

template <Vec3 VoxelVolume::*corner>
void GetCorner(const ScriptCall& call, VoxelVolume& volume) {
    call.SetVector(1, volume.*corner);
}

template <Vec3 VoxelVolume::*corner>
void SetCorner(const ScriptCall& call, VoxelVolume& volume) {
    volume.*corner = VectorFrom(call, 1);
}

template <Vec3 ScriptVolumes::*field>
int32_t SetPlace(ScriptCall& call) {
    RunShare<ScriptVolumes>(call).*field = VectorFrom(call, 0);
    return 0;
}

int32_t SetRefineSteps(ScriptCall& call) {
    constexpr int most = 32; // more than a float can tell apart
    RunShare<ScriptVolumes>(call).refineSteps = std::clamp(call.Int(0), 0, most);
    return 0;
}

int32_t SetLevel(ScriptCall& call) {
    constexpr float aboveLevel = 0.1f;
    RunShare<ScriptVolumes>(call).isoLevel = static_cast<float>(call.Int(0)) + aboveLevel;
    return 0;
}

// ---- Banks and files

int32_t StoreInBank(ScriptCall& call) {
    ScriptVolumes& volumes = RunShare<ScriptVolumes>(call);
    volumes.banks[call.Int(0)] = volumes;
    return 0;
}

int32_t TakeFromBank(ScriptCall& call) {
    ScriptVolumes& volumes = RunShare<ScriptVolumes>(call);
    const auto bank = volumes.banks.find(call.Int(0));
    if (bank == volumes.banks.end()) {
        return call.Fail(notInitialized);
    }
    static_cast<VolumeSet&>(volumes) = bank->second;
    return 0;
}

int Load(const ScriptCall& call, VoxelVolume& volume) {
    const std::optional<std::vector<uint8_t>> bytes =
        FindFileBytes(call, 1, ProjectFilePath(call, 1));
    std::optional<ErlVolume> read = bytes ? ReadErlVolume(*bytes) : std::nullopt;
    ScriptVolumes& volumes = RunShare<ScriptVolumes>(call);
    if (!read || (volumes.workingDimension != -1 && volumes.workingDimension != read->n)) {
        return -1;
    }
    volumes.workingDimension = read->n;
    volumes.workField.clear();
    volume = {read->n, read->min, read->max,
              std::make_shared<std::vector<uint8_t>>(SmoothVolume(read->n, read->filled))};
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"volumCreate", OfVolume<Create>},
    {"volumNew", OfVolume<CreateForSurface>},
    {"volumClear", OfVolume<Clear>},
    {"volumFree", FreeAll, Gate::Device},
    {"volumInit", StartAnew<2>, Gate::Device},
    {"volumInitAdequation", StartAnew<4>, Gate::Device},

    {"volumSphere", OfVolume<FillBall>},
    {"volumCube", OfVolume<FillBetween<FillVolumeBox>>},
    {"volumLine", OfVolume<FillBetween<FillVolumeLine>>},
    {"volumPatch", OfVolume<Poke>},
    {"volumPokeV", OfVolume<PokeVector>},
    {"volumPeek", OfVolume<Peek>},
    {"volumPeekV", OfVolume<PeekVector>},
    {"volumBoolAdd", OfVolume<Combine<VolumeOperation::Add>>},
    {"volumBoolAddStrict", OfVolume<Combine<VolumeOperation::Average>>},
    {"volumBoolSub", OfVolume<Combine<VolumeOperation::Subtract>>},
    {"volumBoolSubStrict", OfVolume<Combine<VolumeOperation::CutAway>>},
    {"volumSmooth", OfVolume<Smooth>},

    {"volumGetDimension", OfVolume<GetDimension>},
    {"volumGetMin", OfVolume<GetCorner<&VoxelVolume::min>>},
    {"volumGetMax", OfVolume<GetCorner<&VoxelVolume::max>>},
    {"volumSetMin", OfVolume<SetCorner<&VoxelVolume::min>>},
    {"volumSetMax", OfVolume<SetCorner<&VoxelVolume::max>>},
    {"volumXYZ", SetPlace<&ScriptVolumes::position>},
    {"volumRXYZ", SetPlace<&ScriptVolumes::rotation>},
    {"volumScaleXYZ", SetPlace<&ScriptVolumes::scale>},
    {"volumIter", SetRefineSteps},
    {"volumEqui", SetLevel},

    {"volumBankStore", StoreInBank},
    {"volumBankRead", TakeFromBank},
    {"volumLoad", OfVolume<Load>},
};

} // namespace

void BindVoxelsVolumeFunctions(Session& session) {
    BindHandlers(session, handlers);
}
