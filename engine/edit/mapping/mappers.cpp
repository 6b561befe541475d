#include "engine/edit/mapping/mappers.h"

#include <algorithm>
#include <array>
#include <functional>
#include <utility>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/core/shown_boxes.h"
#include "engine/edit/core/workbench.h"
#include "engine/image/slot_pictures.h"
#include "engine/image/triangle_texels.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/mapping.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/mapping/axis_mapping.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/modeller/mapping/kept_normals.h"
#include "engine/modeller/mapping/map_parts.h"
#include "engine/modeller/mapping/map_projection.h"
#include "engine/modeller/mapping/map_relaxation.h"
#include "engine/modeller/mapping/region_mapping.h"
#include "engine/modeller/mapping/texture_islands.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "platform/jobs/jobs.h"

namespace {

struct MapperRow {
    const char* line; // of the journal
    const char* tip;
    void (*map)(Object3D&);
    bool takesLong = false; // for large meshes, so the scene is drawn meanwhile
};

void ScaleYPlusHalf(Object3D& mesh) {
    MapScaleTagged(mesh, 1, 0.5f);
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.v += vertex.tag != 0 ? 0.5f : 0;
    }
}

constexpr MapperRow rows[] = {
    {"MAPPER INVERTX", "", MapInvertU},
    {"MAPPER INVERTY", "", MapInvertV},
    {"MAPPER INVERTLOCALX", "", MapInvertLocalU},
    {"MAPPER INVERTLOCALY", "", MapInvertLocalV},
    {"MAPPER ROTATELEFT90", "", MapRotateTagged90},
    {"MAPPER ROTATERIGHT90", "", MapRotateTagged270},
    {"MAPPER ROTATELOCALLEFT90", "", MapRotateLocal90},
    {"MAPPER ROTATELOCALRIGHT90", "", MapRotateLocal270},
    {"MAPPER ROTATELOCALLEFT45", "", [](Object3D& mesh) { MapRotateAngle(mesh, 45); }},
    {"MAPPER ROTATELOCALRIGHT45", "", [](Object3D& mesh) { MapRotateAngle(mesh, -45); }},
    {"MAPPER XZ", "", [](Object3D& mesh) { MapPlanarAxis(mesh, 0); }},
    {"MAPPER YZ", "", [](Object3D& mesh) { MapPlanarAxis(mesh, 1); }},
    {"MAPPER XY", "", [](Object3D& mesh) { MapPlanarAxis(mesh, 2); }},
    {"MAPPER SCALE2", "", [](Object3D& mesh) { MapScaleTagged(mesh, 2, 2); }},
    {"MAPPER SCALE4", "", [](Object3D& mesh) { MapScaleTagged(mesh, 4, 4); }},
    {"MAPPER SCALE8", "", [](Object3D& mesh) { MapScaleTagged(mesh, 8, 8); }},
    {"MAPPER SCALEDIV2", "", [](Object3D& mesh) { MapScaleTagged(mesh, 0.5f, 0.5f); }},
    {"MAPPER SCALEY2", "", [](Object3D& mesh) { MapScaleTagged(mesh, 1, 2); }},
    {"MAPPER SCALEYDIV2", "", [](Object3D& mesh) { MapScaleTagged(mesh, 1, 0.5f); }},
    {"MAPPER SCALEYDIV2ANDHALF", "", ScaleYPlusHalf},
    {"MAPPER AUTOMATIC", "OBJECT MAPPER", [](Object3D& mesh) { AutomaticMapper(mesh); }},
    {"MAPPER SPHERICAL", "APPLY MAPPING", MapSpherical},
    {"MAPPER CYLINDRICAL", "APPLY MAPPING", MapCylindrical},
    {"MAPPER CYLINDRICAL CENTRED", "APPLY MAPPING", MapCylindricalCentred},
    {"MAPPER CYLINDRICALORTHO", "APPLY MAPPING", MapCylindricalOrtho},
    {"MAPPER PLANAR", "APPLY MAPPING", MapPlanar},
    {"MAPPER CLOSE", "APPLY MAPPING CLOSE", MapPlanarConnected},
    {"MAPPER PLANAR RADIAL", "APPLY MAPPING RADIAL", MapPlanarRadial},
    {"MAPPER CLOSE RADIAL", "APPLY MAPPING CLOSE", MapPlanarConnectedRadial},
    {"MAPPER BOUND", "APPLY MAPPING", MapPlanarBounds},
    {"MAPPER BOUND ORTHO", "APPLY MAPPING ORTHO", MapPlanarBoundsOrtho},
    {"MAPPING BOUND", "APPLY MAPPING", MapPlanarBounds},
    {"MAPPER PARADIZE", "APPLY DOZOZIR ERUVIZUR", MappingParadize, true},
    {"MAPPER PARADIZE HEAVENLY", "APPLY DOZOZIR ERUVIZUR", MappingHeavenly, true},
};
static_assert(std::size(rows) == static_cast<size_t>(Mapper::Heavenly) + 1);

Outcome ChangeCurrent(Edit& edit, const std::function<void(Object3D&)>& change,
                      std::string_view tip = {}) {
    return ChangeMeshes(edit, SingleTarget(edit.scene), change, tip);
}

// Projects all objects as if they were one.
Outcome MapWithSharedBounds(Edit& edit, const std::vector<ObjectRef>& objects,
                            std::string_view tip) {
    std::vector<Vec3> places;
    for (const ObjectRef object : objects) {
        if (IsInstance(edit.scene, object)) {
            continue; // it shows the map of its source
        }
        Object3D& mesh = ObjectOf(edit.scene, object);
        TransformObjectVertices(mesh);
        for (const ObjectVertex& vertex : mesh.vertices) {
            places.push_back(vertex.calcPosition);
        }
    }
    const auto [low, high] = FindPositionBox(places);
    return ChangeMeshes(
        edit, objects, [&](Object3D& mesh) { MapPlanarBoundsBox(mesh, low, high); }, tip);
}

// One sequence for all, so that doing it again gives another result.
struct DispatchRandom {
    RandomCursor cursor;
};

void Dispatch(Edit& edit, Object3D& mesh, const DispatchOptions& options) {
    DispatchMappingCoordinates(mesh, options, edit.bench.shares.Get<DispatchRandom>().cursor);
}

// Selects the faces for which the test holds, and no others. Returns whether there are any.
template <typename Test>
bool SelectFaces(Object3D& mesh, Test test) {
    bool any = false;
    for (ObjectFace& face : mesh.faces) {
        face.mark = test(face) ? 1 : 0;
        any = any || face.mark != 0;
    }
    return any;
}

// ---- Parts that show clear texels

struct TexturedTriangle {
    int texture = 0;
    MapTriangle map;
};

// An object, and its level of detail.
struct ClearParts {
    ObjectRef object;
    std::array<std::vector<TexturedTriangle>, 2> faces;
    std::array<std::vector<bool>, 2> isClear; // by face; empty: there is none
};

struct ClearPartsSearch {
    SceneTextures textures;
    std::vector<ClearParts> objects;
};

std::vector<TexturedTriangle> TrianglesOf(const Object3D& mesh) {
    std::vector<TexturedTriangle> triangles;
    for (const ObjectFace& face : mesh.faces) {
        triangles.push_back({face.nt, VertexMaps(mesh, face)});
    }
    return triangles;
}

void FindClearParts(ClearPartsSearch& search, JobControl& control) {
    SlotPictures pictures(search.textures);
    float done = 0;
    for (ClearParts& object : search.objects) {
        for (size_t i = 0; i < object.faces.size() && !control.cancelled; i++) {
            std::vector<bool>& isClear = object.isClear[i];
            for (const auto& [texture, map] : object.faces[i]) {
                isClear.push_back(UvTriangleHasTransparentTexels(pictures[texture], map));
            }
            if (std::ranges::count(isClear, true) == 0) {
                isClear.clear();
            }
        }
        ReportProgress(&control, ++done / static_cast<float>(search.objects.size()));
    }
}

Outcome DispatchClearParts(Edit& edit, std::vector<ClearParts>& parts, int threshold) {
    std::erase_if(parts, [](const ClearParts& object) {
        return object.isClear[0].empty() && object.isClear[1].empty();
    });
    std::vector<ObjectRef> objects;
    for (const ClearParts& object : parts) {
        objects.push_back(object.object);
    }
    auto next = parts.begin();
    return ChangeMeshes(edit, objects, [&](Object3D& mesh) {
        const ClearParts& object = *next++;
        const std::array meshes = {&mesh, mesh.lod.get()};
        for (size_t i = 0; i < meshes.size(); i++) {
            if (const std::vector<bool>& isClear = object.isClear[i]; !isClear.empty()) {
                auto face = isClear.begin();
                SelectFaces(*meshes[i], [&](const ObjectFace&) { return *face++; });
                Dispatch(edit, *meshes[i], {.threshold = threshold});
            }
        }
    });
}

// As long work on copies. The objects keep all but their geometry.
Outcome MapLater(Edit& edit, const std::vector<ObjectRef>& objects,
                 const std::function<void(Object3D&)>& map, const std::string& tip) {
    if (Outcome checked = CheckOwnMeshes(edit.scene, objects); !IsDone(checked)) {
        return checked;
    }
    using Copies = std::vector<std::unique_ptr<Object3D>>;
    Copies copies;
    for (const ObjectRef object : objects) {
        Object3D& mesh = ObjectOf(edit.scene, object);
        EnsureObjectLoaded(mesh);
        copies.push_back(DuplicateObject3D(mesh));
    }
    const auto compute = [map](Copies& meshes, JobControl& control) {
        for (size_t i = 0; i < meshes.size() && !control.cancelled; i++) {
            map(*meshes[i]);
        }
    };
    const auto place = [objects, tip](Edit& later, Copies& meshes) {
        auto next = meshes.begin();
        const auto take = [&next](Object3D& mesh) { TakeGeometry(mesh, std::move(**next++)); };
        return ChangeMeshes(later, objects, take, tip);
    };
    return Later("Mapping...", std::move(copies), compute, place);
}

} // namespace

Outcome ApplyMapper(Edit& edit, const MapperOptions& options) {
    const MapperRow& row = rows[static_cast<int>(options.mapper)];
    const std::vector<ObjectRef> objects = Targets(edit.scene);
    const bool detach = options.detach && !edit.scene.multiSelectMode;
    const bool onlySelected = options.mapper == Mapper::Paradize && options.fromMenu &&
                              edit.scene.faceSelectMode && !edit.scene.multiSelectMode;
    JournalLine(edit,
                std::string(row.line) + (detach ? " SHIFT" : "") + (onlySelected ? " MENU" : ""));
    if (options.mapper == Mapper::PlanarBoundsShared && edit.scene.multiSelectMode) {
        return MapWithSharedBounds(edit, objects, row.tip);
    }
    const auto change = [detach,
                         map = onlySelected ? MappingParadizeSelection : row.map](Object3D& mesh) {
        if (detach) {
            DetachMarkedFaces(mesh);
        }
        map(mesh);
    };
    return row.takesLong ? MapLater(edit, objects, change, row.tip)
                         : ChangeMeshes(edit, objects, change, row.tip);
}

Outcome MapWholeWorld(Edit& edit) {
    JournalLine(edit, "MAPPER ALL");
    return ChangeMeshes(
        edit, AllObjects(edit.scene, false),
        [](Object3D& mesh) {
            std::vector<int16_t> marks; // all faces count, and the selected ones stay so
            for (ObjectFace& face : mesh.faces) {
                marks.push_back(std::exchange(face.mark, int16_t{0}));
            }
            AutomaticMapper(mesh, {.bothSides = true});
            for (int i = 0; i < FaceCount(mesh); i++) {
                mesh.faces[i].mark = marks[i];
            }
        },
        "WORLD MAPPER");
}

Outcome MapOriented(Edit& edit, const OrientedOptions& options) {
    const bool isDepth = options.mapper == OrientedMapper::CylindricalDepth ||
                         options.mapper == OrientedMapper::CylindricalDepthMore;
    ShownBoxes& shown = edit.bench.shares.Get<ShownBoxes>();
    shown = {CurrentObject(edit.scene).value_or(ObjectRef())};
    return ChangeCurrent(
        edit,
        [&](Object3D& mesh) {
            if (options.detach) {
                DetachMarkedFaces(mesh);
            }
            switch (options.mapper) {
                case OrientedMapper::Box:
                    MapOrientedBox(mesh);
                    break;
                case OrientedMapper::Cylindrical:
                    shown.boxes = MapOrientedCylindrical(mesh, options.keepU);
                    break;
                case OrientedMapper::CylindricalDepth:
                case OrientedMapper::CylindricalDepthMore:
                    shown.boxes = MapOrientedCylindricalDepth(
                        mesh, options.mapper == OrientedMapper::CylindricalDepthMore,
                        options.keepU);
                    break;
                case OrientedMapper::Normals:
                    MapOrientedNormals(mesh);
                    break;
            }
        },
        isDepth ? "APPLY MAPPING ORIENTED DEPTH" : "APPLY MAPPING ORIENTED");
}

Outcome MapAsFur(Edit& edit) {
    return ChangeCurrent(edit, PlanarCloseFur, "APPLY MAPPING CLOSE");
}

Outcome MapRings(Edit& edit) {
    JournalLine(edit, "RECURS MAPPING");
    return ChangeCurrent(edit, MapRingDistance);
}

Outcome OrganizeMapParts(Edit& edit) {
    return ChangeCurrent(edit, OrganizeMapping);
}

Outcome SetFaceMaps(Edit& edit) {
    JournalLine(edit, "SET MAPPING FACES");
    return ChangeCurrent(edit, CopyVertexMapsToFaces);
}

Outcome SetVertexMaps(Edit& edit) {
    JournalLine(edit, "SET MAPPING VERTICES");
    return ChangeCurrent(edit, [](Object3D& mesh) {
        const KeptNormals kept(mesh);
        SplitVerticesByFaceMaps(mesh);
    });
}

Outcome TurnPartsUp(Edit& edit, bool topOnly) {
    return ChangeCurrent(edit, [topOnly](Object3D& mesh) { TurnPartsByMapUp(mesh, topOnly); });
}

Outcome MapFromCentre(Edit& edit, const SphericalMapOptions& options) {
    JournalCommand(edit, options.organic ? "MAPCOORD ORGANIC" : "MAPCOORD SPHERE",
                   std::string(1, "XYZ"[options.axis]));
    return ChangeCurrent(
        edit, [&](Object3D& mesh) { SphericalMapCoord(mesh, options.axis, options.organic); });
}

Outcome ProjectMapping(Edit& edit) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    const std::optional<ObjectRef> second = SecondObject(edit.scene);
    if (!current || !second || *current == *second) {
        return NothingToDo();
    }
    const std::unique_ptr<Object3D> source = CopyOfShown(edit.scene, *second);
    return ChangeMeshes(
        edit, {*current}, [&](Object3D& mesh) { ProjectMappingFromObject(mesh, *source); },
        "MAPPING PROJECTION");
}

Outcome DispatchMapping(Edit& edit, const DispatchSelectedOptions& options) {
    const bool bySelection =
        edit.scene.faceSelectMode && !edit.scene.multiSelectMode && !options.allFaces;
    if (options.seed) {
        edit.bench.shares.Get<DispatchRandom>().cursor.position =
            static_cast<uint16_t>(*options.seed);
    }
    return ChangeMeshes(edit, Targets(edit.scene), [&](Object3D& mesh) {
        const auto counts = [&](const ObjectFace& face) {
            return options.texture >= 0 ? face.nt == options.texture
                                        : !bySelection || face.mark != 0;
        };
        const bool isSelected = bySelection && options.texture < 0;
        if (SelectFaces(mesh, counts)) {
            Dispatch(edit, mesh, {.threshold = isSelected ? 0 : 500, .oneAxis = options.oneAxis});
        }
    });
}

Outcome DispatchTexture(Edit& edit, int texture, int threshold) {
    return ChangeMeshes(edit, AllObjects(edit.scene, true), [&](Object3D& mesh) {
        if (SelectFaces(mesh, [&](const ObjectFace& face) { return face.nt == texture; })) {
            Dispatch(edit, mesh, {.threshold = threshold});
        }
    });
}

Outcome DispatchTransparent(Edit& edit, int threshold) {
    const SceneRecord& scene = edit.scene;
    ClearPartsSearch search = {.textures = scene};
    for (const ObjectRef object : AllObjects(scene, scene.editTargetAdded)) {
        const Object3D& mesh = ObjectOf(scene, object);
        const bool isInstance = object.added && mesh.impostorIndex >= 0;
        if (!mesh.name.starts_with("NAV") && mesh.keys.empty() && !isInstance) {
            ClearParts& parts = search.objects.emplace_back();
            parts.object = object;
            parts.faces = {TrianglesOf(mesh), mesh.lod != nullptr
                                                  ? TrianglesOf(*mesh.lod)
                                                  : std::vector<TexturedTriangle>()};
        }
    }
    if (search.objects.empty()) {
        return NothingToDo();
    }
    return Later("Dispatch MapCoord with alpha...", std::move(search), FindClearParts,
                 [threshold](Edit& later, ClearPartsSearch& found) {
                     return DispatchClearParts(later, found.objects, threshold);
                 });
}

Outcome AdaptToClamp(Edit& edit, bool toOpaque) {
    SlotPictures pictures(edit.scene);
    return ChangeMeshes(edit, Targets(edit.scene), [&](Object3D& mesh) {
        if (toOpaque) {
            FitMappingToOpaqueTexels(mesh, std::ref(pictures));
        } else {
            AdaptMappingToClamp(mesh);
        }
    });
}

Outcome TessellateMaps(Edit& edit) {
    JournalLine(edit, "TESSELATECOOMAP");
    bool isTooLarge = false;
    Outcome outcome = RebuildMeshes(
        edit, Targets(edit.scene), ShapeIs::Same,
        [&](Object3D& mesh) {
            std::unique_ptr<Object3D> result = TessellateMapCoordinates(mesh);
            isTooLarge = isTooLarge || result == nullptr;
            return result;
        },
        "TESSELATE");
    return isTooLarge ? Refused(limitMessage) : outcome;
}
