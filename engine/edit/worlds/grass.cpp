#include "engine/edit/worlds/grass.h"

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/worlds/ground_sampling.h"
#include "engine/edit/worlds/ground_squares.h"
#include "engine/mesh/normals.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/mesh_building.h"
#include "platform/basics/joined_text.h"

namespace {

constexpr int maximumBlades = 250'000;
constexpr float sizePerPercent = 0.025f;
constexpr int facesPerSide = 4, verticesPerSide = 8;

std::vector<GroundPoint> ChoosePlaces(SceneRecord& scene, const Ground& under,
                                      const std::vector<int>& counts, const GrassOptions& options,
                                      RandomCursor& random) {
    const Object3D& ground = *under.mesh;
    const std::vector<ObjectBounds> footprints = options.isThinUnderObjects
                                                     ? BoxesOfAddedObjects(scene, under.point)
                                                     : std::vector<ObjectBounds>();
    std::vector<GroundPoint> places;
    for (int i = 0; i < FaceCount(ground); i++) {
        const ObjectFace& face = ground.faces[i];
        const auto [a, b, c] = FaceCalcCorners(ground, face);
        const bool isCovered = counts[i] > 0 && IsCovered(footprints, (a + b + c) * (1 / 3.0f));
        for (int n = 0; n < counts[i]; n++) {
            const int first = NextTableRandom(random), second = NextTableRandom(random);
            const int chance = NextTableRandom(random) % 1000;
            if (isCovered && chance <= 1000 - options.force) {
                continue;
            }
            GroundPoint place = PointOnFace(ground, face, first, second);
            // Towards the inside of the ground: only rooms are stored the other way round.
            place.normal = ground.status == roomStatus ? -place.normal : place.normal;
            places.push_back(place);
        }
    }
    return places;
}

class FieldBuilder {
public:
    FieldBuilder(size_t bladeCount, const GrassOptions& options, float aspect)
        : options(options), aspect(aspect), mesh(std::make_unique<Object3D>()) {
        const int sides = static_cast<int>(bladeCount) * (options.sideX && options.sideZ ? 2 : 1);
        BeginMesh(*mesh, verticesPerSide * sides, facesPerSide * sides);
    }

    void AddBlade(const GroundPoint& place, RandomCursor& random) {
        constexpr float rarelyLarger = 1.7f;
        const auto isLarger = [&] { return NextTableRandom(random) % 1000 > 997; };
        const float size = sizePerPercent *
                           (static_cast<float>(NextTableRandom(random) % 10000) * 0.00003f + 0.7f);
        const float width =
            static_cast<float>(options.widthPercent) * size * (isLarger() ? rarelyLarger : 1);
        const float height =
            static_cast<float>(options.heightPercent) * size * (isLarger() ? rarelyLarger : 1);
        const float angle = static_cast<float>(NextTableRandom(random) % 10000) * 0.00015707963f;

        Mat4 turn;
        Mat4RotateAxisRadians(turn, place.normal, angle);
        const Vec3 rise = place.normal * (-height / aspect);
        for (const int side : {0, 1}) {
            if (side == 0 ? options.sideX : options.sideZ) {
                Vec3 along;
                Vec3PerpendicularBasis(along, place.normal, side);
                AddSide(place.position, Transformed(along, turn), width, rise);
            }
        }
    }

    std::unique_ptr<Object3D> Finish() {
        for (ObjectFace& face : mesh->faces) {
            face.nt = static_cast<int16_t>(options.texture);
            face.ref = 1;
        }
        ComputeVertexNormals(*mesh);
        return std::move(mesh);
    }

private:
    void AddSide(const Vec3& foot, const Vec3& along, float width, const Vec3& rise) {
        AddQuad(foot, along * width, rise);
        AddQuad(foot, along * -(width + COARSE_EPSILON), rise); // seen from behind
    }

    void AddQuad(const Vec3& foot, const Vec3& across, const Vec3& rise) {
        const float low = COARSE_EPSILON, high = 1 - COARSE_EPSILON;
        ObjectVertex* corners = &mesh->vertices[vertexCount];
        SetMappedVertex(corners[0], foot + across, {high, high});
        SetMappedVertex(corners[1], foot - across, {low, high});
        SetMappedVertex(corners[2], foot - across + rise, {low, low});
        SetMappedVertex(corners[3], foot + across + rise, {high, low});
        SetQuadFaces(*mesh, faceCount, vertexCount, vertexCount + 1, vertexCount + 2,
                     vertexCount + 3);
        vertexCount += 4;
        faceCount += 2;
    }

    const GrassOptions& options;
    float aspect;
    std::unique_ptr<Object3D> mesh;
    int vertexCount = 0, faceCount = 0;
};

float AspectOf(const SceneRecord& scene, int texture) {
    const PictureShape picture = *scene.textureSlots[texture].picture;
    return picture.width > 0 && picture.height > 0
               ? static_cast<float>(picture.width) / static_cast<float>(picture.height)
               : 1;
}

} // namespace

Outcome GenerateGrassBlades(Edit& edit, const GrassOptions& options) {
    const Ground ground = CurrentGround(edit);
    if (ground.mesh == nullptr) {
        return NothingToDo();
    }
    if (!IsTextureSlot(options.texture) || options.widthPercent <= 0 ||
        options.heightPercent <= 0 || options.density <= 0 || !(options.sideX || options.sideZ)) {
        return Refused(badParametersMessage);
    }
    const float perArea = 0.3f * static_cast<float>(options.density) *
                          (0.01f / (static_cast<float>(options.widthPercent) * sizePerPercent));
    const std::optional<std::vector<int>> counts =
        CountPerFace(*ground.mesh, perArea, maximumBlades);
    if (!counts) {
        return TooMuchToGenerate("blades", maximumBlades);
    }
    JournalCommand(edit, options.isThinUnderObjects ? "IMPOSTORS" : "IMPOSTORSNOUNDER",
                   Joined(options.texture, " ", options.widthPercent, " ", options.heightPercent,
                          " ", options.density, " ", options.partition, " ", options.sideX ? 1 : 0,
                          " ", options.sideZ ? 1 : 0, " ", options.force));

    RandomCursor random;
    SkipTableRandom(random, options.force);
    const std::vector<GroundPoint> places =
        ChoosePlaces(edit.scene, ground, *counts, options, random);
    FieldBuilder field(places.size(), options, AspectOf(edit.scene, options.texture));
    for (const GroundPoint& place : places) {
        field.AddBlade(place, random);
    }
    return AddGroundSquares(edit, field.Finish(), ground.point, facesPerSide, options.partition);
}
