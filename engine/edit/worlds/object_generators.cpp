#include "engine/edit/worlds/object_generators.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <numbers>
#include <numeric>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/core/losses.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/creation.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/worlds/ground_sampling.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mirror_planes.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/random_table.h"
#include "platform/basics/text_numbers.h"
#include "platform/jobs/jobs.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

constexpr int maximumFaces = 10'000'000; // of all copies

bool IsBall(const Object3D& mesh) {
    return mesh.status == positiveBallStatus || mesh.status == negativeBallStatus;
}

const Object3D* FindSource(const Edit& edit, int bank) {
    if (bank >= 0) {
        const auto& banks = edit.bench.banks->bankObjects;
        return bank < std::ssize(banks) ? banks[bank].get() : nullptr;
    }
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    return current ? &MeshOf(edit.scene, *current) : nullptr;
}

Outcome MissingSource(int bank) {
    return bank >= 0 ? NoBankObjects() : NothingToDo();
}

// Banks and added objects store their faces as rooms do; here they are to be seen from outside.
Mesh CopyForWorld(const Object3D& source, bool isWorldObject) {
    if (isWorldObject || IsBall(source)) {
        return DuplicateObject3D(source);
    }
    Mesh copy = DuplicateObjectFlipped(source);
    copy->status = exteriorStatus;
    return copy;
}

struct PlannedCopy {
    Vec3 position, rotation = {};
    std::optional<Mat4> shape = {};
    bool turnsNormals = false; // by the shape's matrix
};

// Plans the copies of one run, and makes them as long work.
class Copier {
public:
    Copier(Edit& edit, const Object3D& source, std::string name, bool isFromBank)
        : source(CopyForWorld(source, !isFromBank && !edit.scene.editTargetAdded)),
          isFromBank(isFromBank) {
        this->source->name = std::move(name);
        ResetFaceMarks(*this->source);
        PutCopy(*this->source, {});
        if (!isFromBank && this->source->status == roomStatus &&
            IsStoredInsideOut(edit.scene, *CurrentObject(edit.scene))) {
            this->source->status = exteriorStatus; // a figure: its copies have no bones to tell so
        }
        const bool freesPlace = !isFromBank && !edit.scene.editTargetAdded;
        room = maximumSceneObjects - WorldObjectCount(edit.scene) + (freesPlace ? 1 : 0);
    }

    void Place(const PlannedCopy& copy) { planned.push_back(copy); }
    bool IsFull() const { return std::ssize(planned) >= room; }

    // The copies take the place of an object that is in no bank.
    Outcome Finish(bool isAroundCentre = true) {
        struct Copies {
            Mesh source;
            std::vector<PlannedCopy> planned;
            std::vector<Mesh> made;
        };
        const auto make = [](Copies& all, JobControl& control) {
            all.made.resize(all.planned.size());
            std::atomic<int> count = 0;
            ParallelFor(static_cast<int>(all.planned.size()), 1, [&](int begin, int end) {
                for (int i = begin; i < end && !control.cancelled; i++) {
                    all.made[i] = MakeCopy(*all.source, all.planned[i]);
                    control.progress =
                        static_cast<float>(++count) / static_cast<float>(all.planned.size());
                }
            });
        };
        const auto place = [isFromBank = isFromBank, isAroundCentre](Edit& edit, Copies& all) {
            Vec3 centre;
            if (isAroundCentre) {
                centre = isFromBank
                             ? GetPrimitivePlacementPoint(edit)
                             : PlaceOf(ObjectOf(edit.scene, *CurrentObject(edit.scene))).position;
            }
            const Belongings before = CountBelongings(edit.scene);
            if (!isFromBank) {
                (edit.scene.editTargetAdded ? DeleteCurrentAddedObject
                                            : DeleteCurrentWorldObject)(edit.scene);
            }
            for (size_t i = 0; i < all.made.size(); i++) {
                Object3D& copy = *all.made[i];
                const auto& [position, rotation, shape, turnsNormals] = all.planned[i];
                PutCopy(copy, {centre + position, rotation}); // with its planes
                PutObject(copy, {position, rotation});
                StandInWorld(copy, centre);
                if (!AddNewObject(edit.scene, false, std::move(all.made[i]))) {
                    break;
                }
            }
            edit.scene.orbitAngles.distance = newObjectOrbitDistance;
            edit.bench.metaballsDirty |= IsBall(*all.source);
            return TellLosses(edit.scene, before, Done());
        };
        return Later("Copies...", Copies{std::move(source), std::move(planned), {}}, make, place);
    }

    Mesh source;

private:
    static Mesh MakeCopy(const Object3D& source, const PlannedCopy& planned) {
        Mesh copy = DuplicateObject3D(source);
        if (planned.shape) {
            BakeMatricesIntoObject(*copy, *planned.shape,
                                   planned.turnsNormals ? *planned.shape : Mat4());
            MovePlanes(*copy, *planned.shape);
        }
        return copy;
    }

    bool isFromBank;
    int room;
    std::vector<PlannedCopy> planned;
};

Mat4 ScaledBy(float factor) {
    Mat4 matrix;
    Mat4Scale(matrix, factor, factor, factor);
    return matrix;
}

// Asks before a scene is filled to its last place. Nothing: go on.
std::optional<Outcome> CheckCount(Edit& edit, double count, const Object3D& source) {
    const int room = maximumSceneObjects - WorldObjectCount(edit.scene);
    if (!(count >= 1)) {
        return Refused(badParametersMessage);
    }
    if (room <= 0) {
        return TooManyObjects(false);
    }
    if (std::min<double>(count, room) * FaceCount(source) > maximumFaces) {
        return TooManyFaces();
    }
    if (count > room) {
        const std::optional<int> answer = TakeAnswer(edit);
        if (!answer) {
            return Question(
                Joined("These are more objects than the scene has room for. Make the first ", room,
                       "?"),
                {"Ok", "Forget"});
        }
        if (*answer != 0) {
            return Cancelled();
        }
    }
    return std::nullopt;
}

struct FractalGrowth {
    const FractalOptions& options;
    Copier& copier;
    float sourceRadius;
    RandomCursor random;

    // Parents before children, and each branch to its end: so the numbers of the table are taken.
    void Grow(int depth, float scale, const Vec3& position) {
        if (depth >= options.depth || copier.IsFull()) {
            return;
        }
        const auto degrees = [&] { return static_cast<float>(NextTableRandom(random) % 360); };
        const float x = degrees(), y = degrees(), z = degrees();
        copier.Place({position, {x, y, z}, ScaledBy(scale / sourceRadius)});

        const float percent = static_cast<float>(options.percent) / 100;
        const float distance = (1 + (options.isWide ? 2 : 1) * percent) * scale;
        for (int i = 0; i < options.branches && !copier.IsFull(); i++) {
            const float a = degrees() * degreesToRadians, b = degrees() * degreesToRadians;
            const Vec3 towards = {std::cos(a) * std::sin(b), std::sin(a) * std::sin(b),
                                  std::cos(b)};
            Grow(depth + 1, percent * scale, position + towards * distance);
        }
    }
};

double CountOfTree(int depth, int branches) {
    double count = 0, level = 1;
    for (int i = 0; i < depth && count <= maximumSceneObjects; i++, level *= branches) {
        count += level;
    }
    return count;
}

} // namespace

Outcome GenerateFractal(Edit& edit, const FractalOptions& options) {
    constexpr float largestScale = 1e6f, smallestScale = 1e-6f;
    const Object3D* source = FindSource(edit, options.bank);
    if (source == nullptr) {
        return MissingSource(options.bank);
    }
    const float radius = ObjectRadius(*source);
    const float lastScale = radius * std::pow(static_cast<float>(options.percent) / 100,
                                              static_cast<float>(std::max(options.depth - 1, 0)));
    if (options.branches < 0 || options.percent <= 0 || !(radius > 0) ||
        !(lastScale < largestScale) || !(lastScale > smallestScale)) {
        return Refused(badParametersMessage);
    }
    if (auto refusal = CheckCount(edit, CountOfTree(options.depth, options.branches), *source)) {
        return std::move(*refusal);
    }
    JournalLine(edit, Joined("FRACTAL ", options.depth, " ", options.branches, " ", options.percent,
                             " ", options.seed, options.isWide ? " 1 " : " 0 ", options.bank));
    Copier copier(edit, *source, "FRACTAL", options.bank >= 0);
    FractalGrowth growth = {options, copier, ObjectRadius(*copier.source), {}};
    SkipTableRandom(growth.random, options.seed);
    growth.Grow(0, radius, {});
    return copier.Finish();
}

Outcome GenerateGrid(Edit& edit, const ObjectGridOptions& options) {
    const Object3D* source = FindSource(edit, options.bank);
    if (source == nullptr) {
        return MissingSource(options.bank);
    }
    const auto along = [](int half) { return 2.0 * half + 1; };
    const auto [fewest, most] = std::minmax({options.x, options.y, options.z});
    if (fewest < 0 || most > maximumSceneObjects) {
        return Refused(badParametersMessage);
    }
    const double count = along(options.x) * along(options.y) * along(options.z);
    if (auto refusal = CheckCount(edit, count, *source)) {
        return std::move(*refusal);
    }
    JournalLine(edit, Joined("GRID XYZ ", options.x, " ", options.y, " ", options.z, " PC ",
                             options.percent, " ", options.bank));
    Copier copier(edit, *source, "GRID", options.bank >= 0);
    const float gap = 1 + static_cast<float>(options.percent) / 100;
    const Vec3 step = {gap * ObjectExtentAlongAxis(*copier.source, 0),
                       gap * ObjectExtentAlongAxis(*copier.source, 1),
                       gap * ObjectExtentAlongAxis(*copier.source, 2)};
    for (int x = -options.x; x <= options.x && !copier.IsFull(); x++) {
        for (int y = -options.y; y <= options.y && !copier.IsFull(); y++) {
            for (int z = -options.z; z <= options.z && !copier.IsFull(); z++) {
                copier.Place({{step.x * static_cast<float>(x), step.y * static_cast<float>(y),
                               step.z * static_cast<float>(z)}});
            }
        }
    }
    return copier.Finish();
}

namespace {

// Each round walks over all pairs and swaps them by the table's numbers. With 1,000 places these
// are 500 million: without a branch in the loop it takes a third of the time.
std::vector<uint16_t> ShuffledPlaces(int count, RandomCursor& random) {
    std::array<uint16_t, randomTableSize> swaps = {}; // all bits set: swap
    std::ranges::transform(RandomTable(), swaps.begin(), [](int32_t number) {
        return static_cast<uint16_t>(number % 1000 > 500 ? 0xFFFF : 0);
    });
    std::vector<uint16_t> places(count);
    std::iota(places.begin(), places.end(), uint16_t{0});
    uint16_t position = random.position;
    for (int round = 0; round < count; round++) {
        for (int j = 0; j < count; j++) {
            uint16_t held = places[j];
            for (int p = j + 1; p < count; p++) {
                const uint16_t difference = (held ^ places[p]) & swaps[position++];
                held ^= difference;
                places[p] ^= difference;
            }
            places[j] = held;
        }
    }
    random.position = position;
    return places;
}

} // namespace

Outcome GeneratePopulated(Edit& edit, const PopulatedOptions& options) {
    const Object3D* source = FindSource(edit, options.bank);
    if (source == nullptr) {
        return MissingSource(options.bank);
    }
    const int n = options.count;
    if (n < 1 || n > maximumPopulatedCount || options.density < 1 || options.density > 100) {
        return Refused(badParametersMessage);
    }
    const int total = n * n * n, wanted = total * options.density / 100;
    if (auto refusal = CheckCount(edit, wanted, *source)) {
        return std::move(*refusal);
    }
    JournalLine(edit, Joined("POPULATED ", options.scale, " ", n, " ", options.density, " ",
                             options.seed, " ", options.bank));
    Copier copier(edit, *source, "POPULATED", options.bank >= 0);
    RandomCursor random;
    SkipTableRandom(random, options.seed);
    const float step =
        (static_cast<float>(options.scale) + 100) * ObjectRadius(*copier.source) / 100;
    const std::vector<uint16_t> places = ShuffledPlaces(total, random);
    const auto along = [&](int index) { return static_cast<float>(index - n / 2) * step; };
    for (int i = 0; i < wanted && !copier.IsFull(); i++) {
        const float factor = 1 + static_cast<float>(NextTableRandom(random) % 100) * 0.005f;
        const auto degrees = [&] { return static_cast<float>(NextTableRandom(random) % 360); };
        const float x = degrees(), y = degrees(), z = degrees();
        const int place = places[i];
        copier.Place({{along(place % n), along(place / n % n), along(place / n / n)},
                      {x, y, z},
                      ScaledBy(factor)});
    }
    return copier.Finish();
}

// ---- Along the shape path

namespace {

struct PathPoint {
    Vec3 position, direction;
};

// How far along the path it is; the direction has the segment's length.
PathPoint PointAlong(const std::vector<Vec3>& path, float distance) {
    for (size_t i = 0; i + 1 < path.size(); i++) {
        const Vec3 segment = path[i + 1] - path[i];
        const float length = Vec3Length(segment);
        if (distance <= length && length > 0) {
            return {path[i] + segment * (distance / length), segment};
        }
        distance -= length;
    }
    return {path.back(), path.back() - path[path.size() - 2]};
}

float LengthOf(const std::vector<Vec3>& path) {
    float length = 0;
    for (size_t i = 0; i + 1 < path.size(); i++) {
        length += Vec3Length(path[i + 1] - path[i]);
    }
    return length;
}

Mat4 TurnAcross(const Vec3& direction, int orientation) {
    const Vec3 side = {direction.z, 0, -direction.x};
    Mat4 turn;
    if (!(Vec3Length(side) > 0)) {
        return turn; // the path goes straight up
    }
    if (orientation == 1) {
        Mat4RotateEulerDegrees(turn, 90, 0, 0);
        Mat4OrientYAlong(turn, {}, side);
    } else if (orientation == 2) {
        Mat4OrientZAlong(turn, {}, side);
    } else if (orientation == 3) {
        Mat4RotateEulerDegrees(turn, 180, 0, 0);
        Mat4RotateEulerDegrees(turn, 0, 180, 0);
        Mat4OrientXAlong(turn, {}, side);
    }
    return turn;
}

Outcome NoShapePath() {
    return Refused("Draw a shape of two points or more first.");
}

// A replay works with the same path, and leaves the one of its user alone.
void JournalWithPath(Edit& edit, std::string_view line) {
    JournalLine(edit, "BACKUPSHAPE");
    JournalLine(edit, "RESETSHAPE");
    for (const Vec3& point : edit.bench.shapePath) {
        JournalLine(edit, Joined("SHAPE ", FormatFixed(point.x, 3), " ", FormatFixed(point.y, 3),
                                 " ", FormatFixed(point.z, 3)));
    }
    JournalLine(edit, line);
    JournalLine(edit, "RESTORESHAPE");
}

} // namespace

Outcome GenerateShaped(Edit& edit, const ShapedOptions& options) {
    const std::vector<Vec3>& path = edit.bench.shapePath;
    const Object3D* source = FindSource(edit, options.bank);
    if (source == nullptr) {
        return MissingSource(options.bank);
    }
    if (path.size() < 2) {
        return NoShapePath();
    }
    const float length = LengthOf(path), radius = ObjectRadius(*source);
    const float wanted =
        std::trunc(100 / (radius * (static_cast<float>(options.percent) + 100)) * length);
    if (options.percent <= -100 || !(radius > 0) || !(wanted >= 1)) {
        return Refused("The object is too large for this shape, or has no size.");
    }
    if (auto refusal = CheckCount(edit, wanted, *source)) {
        return std::move(*refusal);
    }
    JournalWithPath(
        edit, Joined("SHAPED ", options.bank, " ", options.percent, " ", options.orientation));
    Copier copier(edit, *source, "SHAPED", options.bank >= 0);
    for (int i = 0; i < static_cast<int>(wanted) && !copier.IsFull(); i++) {
        const PathPoint point = PointAlong(path, static_cast<float>(i) * length / wanted);
        const Mat4 turn = TurnAcross(point.direction, options.orientation);
        copier.Place({point.position, {}, turn, true});
    }
    return copier.Finish(false);
}

Outcome PlaceSampledCopies(Edit& edit, int bank) {
    SceneRecord& scene = edit.scene;
    const std::vector<Vec3>& path = edit.bench.shapePath;
    const Object3D* source = FindSource(edit, bank);
    if (source == nullptr) {
        return MissingSource(bank);
    }
    if (path.size() < 2) {
        return NoShapePath();
    }
    const int first = AddedObjectCount(scene);
    if (first + std::ssize(path) - 1 > maximumSceneObjects) {
        return TooManyObjects(true);
    }
    if ((static_cast<double>(path.size()) - 1) * FaceCount(*source) > maximumFaces) {
        return TooManyFaces();
    }
    // Banks keep their objects as added ones are stored, whatever their status is.
    const bool isTurned = bank < 0 && IsStoredInsideOut(scene, *CurrentObject(scene));
    const Mesh model = isTurned ? DuplicateObjectFlipped(*source) : DuplicateObject3D(*source);
    ResetFaceMarks(*model);
    model->name = Joined("SMAPLE", first);
    model->status = exteriorStatus;
    model->sceneId = scene.currentGroup;
    ClearObjectMarks(scene);
    float yaw = 0; // where the path goes straight up, copies stand as the one before
    for (size_t i = 0; i + 1 < path.size(); i++) {
        const Vec3 way = path[i + 1] - path[i];
        if (way.x != 0 || way.z != 0) {
            yaw = std::atan2(-way.x, way.z) * radiansToDegrees; // their z axis looks along the path
        }
        Mesh copy = DuplicateObject3D(*model);
        PutCopy(*copy, {path[i], {0, yaw, 0}});
        const int index = AddAddedObject(scene, std::move(copy));
        StateOf(scene, {true, index}).selected = true;
    }
    MakeCurrent(scene, {true, first});
    scene.multiSelectMode = true;
    return Done();
}
