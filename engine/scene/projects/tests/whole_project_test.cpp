// Whole files, of a project that uses every block.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/normals.h"
#include "engine/scene/projects/project_loading.h"
#include "engine/scene/projects/project_seal.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/projects/tests/whole_project_fixture.h"
#include "engine/scene/texture_loading.h"
#include "platform/basics/random.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"

class WholeProject : public testing::Test {
protected:
    std::vector<uint8_t> Save(Project& project, const ProjectSaveOptions& options = {}) {
        const std::string path = JoinPath(folder.Path(), "a.ovq");
        std::string error;
        EXPECT_TRUE(SaveProjectFile(project, path, options, error)) << error;
        return ReadWholeFile(path).value_or(std::vector<uint8_t>());
    }

    TemporaryFolder folder{testing::TempDir()};
};

// The file that a project is saved to by default tells whether two are equal.
TEST_F(WholeProject, RoundTripInEachForm) {
    Project project = MakeProject();
    const std::vector<uint8_t> usual = Save(project);
    struct Case {
        const char* name;
        ProjectSaveOptions options;
        bool isExact = true;
    };
    for (const Case& c : {Case{"usual", {}},
                          {"smaller", {.smaller = true}},
                          {"unpacked", {.unpackedBlocks = true}},
                          {"older", {.olderObjectForms = true}},
                          {"packed lightmaps", {.packedLightmaps = true}},
                          {"raw textures", {.rawTextures = true}},
                          {"16 bits", {.quantised16 = true}, false},
                          {"32 bits", {.quantised32 = true}, false}}) {
        const std::vector<uint8_t> bytes = Save(project, c.options);
        std::string error;
        std::optional<Project> read = ReadProject(bytes, {}, error);
        ASSERT_TRUE(read) << c.name << ": " << error;
        if (c.isExact) {
            EXPECT_TRUE(Save(*read) == usual) << c.name;
        }
        EXPECT_TRUE(Save(*read, c.options) == bytes) << c.name;
    }
    // None of the blocks is left out.
    ProjectHeader header;
    std::string error;
    ASSERT_TRUE(ReadProjectHeader(header, std::span(usual).first(projectHeaderSize), error));
    for (const int version :
         {header.descriptionPresent,  header.thumbnailPresent,   header.scriptsVersion,
          header.smoothingVersion,    header.linksVersion,       header.keyframesVersion,
          header.settingsVersion,     header.viewVersion,        header.vegetalsVersion,
          header.worldPrecalcVersion, header.lightmapsVersion,   header.worldObjectsVersion,
          header.addedObjectsVersion, header.miscVersion,        header.lightsVersion,
          header.skeletonsVersion,    header.boneLinksVersion,   header.vertexKeysPresent,
          header.lodObjectsPresent,   header.extrasVersion,      header.texturesVersion,
          header.bumpMapsVersion,     header.packedFilesVersion, header.precalcCopyMode + 1,
          header.treeShadows,         header.highPrecision,      header.runFlags,
          header.fullTexturesForGlow, header.shadersMethod,      header.viewerOptions}) {
        EXPECT_NE(version, 0);
    }
}

// In parts that run side by side.
constexpr size_t parts = 8;
struct PartOfBytes : WholeProject, testing::WithParamInterface<size_t> {};

TEST_P(PartOfBytes, EveryCutAndChangedByteIsRefused) {
    Project project = MakeProject();
    std::vector<uint8_t> bytes = Save(project);
    Project open = MakeProject();
    open.scene->description = "Open";
    const std::vector<uint8_t> before = Save(open);
    const auto isRefused = [&](std::span<const uint8_t> file) {
        const ProjectLoadResult result =
            LoadProject(*open.scene, {file.begin(), file.end()}, {.merge = file.size() % 2 == 0});
        return !result.placement && !result.error.empty();
    };
    for (size_t i = GetParam(); i < bytes.size(); i += parts) {
        ASSERT_TRUE(isRefused(std::span(bytes).first(i))) << "cut at " << i;
        // The seal's own bytes get all other values.
        const uint8_t saved = bytes[i];
        const bool isInSeal = i >= 240 && i < 260;
        for (int change = 1; change <= (isInSeal ? 255 : 1); change++) {
            bytes[i] = static_cast<uint8_t>(saved ^ (isInSeal ? change : 1 << i % 8));
            ASSERT_TRUE(isRefused(bytes)) << "byte " << i << " as " << int{bytes[i]};
        }
        bytes[i] = saved;
    }
    bytes.push_back(0);
    EXPECT_TRUE(isRefused(bytes));
    EXPECT_TRUE(Save(open) == before);
    bytes.pop_back();
    EXPECT_FALSE(isRefused(bytes));
}

INSTANTIATE_TEST_SUITE_P(Bytes, PartOfBytes, testing::Range(size_t{0}, parts));

// Mapped objects have seams, which are as smooth or as hard as before, whatever kind of object it
// is.
TEST_F(WholeProject, ObjectsKeepTheirShading) {
    const auto makeRing = [](bool isSmooth, bool hasKeys) {
        auto ring = std::make_unique<Object3D>();
        CreateTorusMesh(*ring, 3, 1, 9);
        CopyVertexMapsToFaces(*ring);
        for (size_t i = 0; i < ring->faces.size(); i += 3) {
            ring->faces[i].map = {Vec2{5, 5}, Vec2{6, 5}, Vec2{5, 6}};
        }
        ShareVerticesByFaceMaps(*ring);
        if (hasKeys) {
            AddKeys(*ring);
            for (KeyVertex& vertex : ring->keys[1].vertices) {
                vertex.position.x *= 4;
            }
        }
        isSmooth ? ComputeSmoothVertexNormals(*ring) : ComputeVertexNormals(*ring);
        return ring;
    };
    Project project;
    for (const auto& [isSmooth, hasKeys] :
         {std::pair{true, false}, {true, true}, {false, false}, {false, true}}) {
        AddWorldObject(*project.scene, makeRing(isSmooth, hasKeys));
        const int added = AddAddedObject(*project.scene, makeRing(isSmooth, hasKeys));
        project.scene->addedObjects[added]->lod = makeRing(isSmooth, false);
    }
    // A level of detail from a bank may have keys, which aren't stored.
    const int last = AddAddedObject(*project.scene, makeRing(true, false));
    project.scene->addedObjects[last]->lod = makeRing(true, true);
    const auto normalsOf = [](const Object3D& object) {
        std::vector<Vec3> normals;
        for (const ObjectVertex& vertex : object.vertices) {
            normals.push_back(object.keys.empty() ? vertex.normal : Vec3());
        }
        for (const VertexKey& key : object.keys) {
            std::ranges::transform(key.vertices, std::back_inserter(normals), &KeyVertex::normal);
        }
        return normals;
    };
    const auto expectAlike = [&](const Object3D& read, const Object3D& saved) {
        const std::vector<Vec3> a = normalsOf(read), b = normalsOf(saved);
        ASSERT_EQ(a.size(), b.size());
        for (size_t i = 0; i < a.size(); i++) {
            ASSERT_LT(Vec3Length(a[i] - b[i]), 0.002f) << i;
        }
    };
    for (const bool isQuantised : {false, true}) {
        const std::vector<uint8_t> bytes = Save(project, {.quantised16 = isQuantised});
        for (const bool merge : {false, true}) {
            SceneRecord opened;
            AddNumberedObjects(opened, 2, 1);
            ASSERT_TRUE(LoadProject(opened, bytes, {.merge = merge}).placement);
            for (int i = 0; i < 4; i++) {
                SCOPED_TRACE(testing::Message() << i << (merge ? ", merged" : ""));
                const Object3D& added = *opened.addedObjects[i + (merge ? 1 : 0)];
                const Object3D& saved = *project.scene->addedObjects[i];
                expectAlike(*opened.worldObjects[i + (merge ? 2 : 0)],
                            *project.scene->worldObjects[i]);
                expectAlike(added, saved);
                expectAlike(*added.lod, *saved.lod);
            }
        }
    }
}

TEST_F(WholeProject, PicturesAreSavedWhileTheyComeIn) {
    Project project = MakeProject(), open;
    const std::vector<uint8_t> bytes = Save(project);
    ASSERT_TRUE(LoadProject(*open.scene, bytes, {.flags = decodeTexturesLater}).placement);
    ASSERT_NE(open.scene->textureLoading, nullptr);
    const std::vector<uint8_t> early = Save(open);
    while (LoadDeferredTextures(*open.scene)) {
    }
    std::string error;
    std::optional<Project> read = ReadProject(early, {}, error);
    ASSERT_TRUE(read) << error;
    DecodeAllSlots(*read->scene, 0);
    for (const int slot : {2, 7}) {
        for (const SceneRecord* scene : {read->scene.get(), open.scene.get()}) {
            EXPECT_TRUE(scene->textureSlots[slot].picture.Held()->pixels ==
                        MakePicture(40 + slot, false).pixels);
            EXPECT_TRUE(scene->bumpSlots[slot].picture.Held()->pixels ==
                        MakePicture(64, true).pixels);
        }
    }
}

// A limit on the size of files stands in for a full disk.
TEST_F(WholeProject, FullDiskKeepsTheOldFileAndItsBackup) {
    Project project = MakeProject();
    const ProjectSaveOptions options = {.backupFolder = JoinPath(folder.Path(), "backups")};
    const std::vector<uint8_t> first = Save(project, options);
    project.scene->description = "Halls";
    const std::vector<uint8_t> second = Save(project, options);
    const std::string path = JoinPath(folder.Path(), "a.ovq");
    const std::string backup = std::filesystem::directory_iterator(options.backupFolder)->path();
    rlimit normal{};
    getrlimit(RLIMIT_FSIZE, &normal);
    for (size_t missing = 1; missing < second.size(); missing += second.size() / 20) {
        const auto handler = std::signal(SIGXFSZ, SIG_IGN);
        const rlimit full{second.size() - missing, normal.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
        std::string error;
        const bool isSaved = SaveProjectFile(project, path, options, error);
        setrlimit(RLIMIT_FSIZE, &normal);
        std::signal(SIGXFSZ, handler);
        ASSERT_TRUE(!isSaved && !error.empty()) << missing;
        ASSERT_TRUE(ReadWholeFile(path) == second) << missing;
        ASSERT_TRUE(ReadWholeFile(backup) == first) << missing;
    }

    // The very last step fails: the new file is gone when it is to get its name.
    ProjectSaveOptions disturbed = options;
    disturbed.progress = [&](float) {
        std::filesystem::remove(JoinPath(folder.Path(), ".brackfen-0.part"));
    };
    std::string error;
    EXPECT_FALSE(SaveProjectFile(project, path, disturbed, error));
    EXPECT_TRUE(ReadWholeFile(path) == second);
    EXPECT_TRUE(ReadWholeFile(backup) == first);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(options.backupFolder), {}), 1);
}

TEST_F(WholeProject, StaysWhenItsNeededBackupHasNoRoom) {
    Project project = MakeProject();
    const std::vector<uint8_t> first = Save(project, {});
    const std::string path = JoinPath(folder.Path(), "a.ovq");
    project.scene->description = "Halls";
    std::string error;
    // A file is in the way of the folder.
    ProjectSaveOptions options = {.backupFolder = path, .needsBackup = true};
    EXPECT_FALSE(SaveProjectFile(project, path, options, error));
    EXPECT_THAT(error, testing::HasSubstr("Nothing was saved"));
    EXPECT_TRUE(ReadWholeFile(path) == first);
    options.backupFolder = JoinPath(folder.Path(), "backups");
    EXPECT_TRUE(SaveProjectFile(project, path, options, error)) << error;
    const std::string backup = std::filesystem::directory_iterator(options.backupFolder)->path();
    EXPECT_TRUE(ReadWholeFile(backup) == first);
}

// Else users whose backups have no room could never replace what another program has written.
TEST_F(WholeProject, NeededBackupsWithoutRoomGoBesideTheProject) {
    Project project = MakeProject();
    const std::vector<uint8_t> first = Save(project, {});
    const std::string path = JoinPath(folder.Path(), "a.ovq");
    project.scene->description = "Halls";
    std::string error;
    const ProjectSaveOptions options = {.backupFolder = JoinPath(path, "replaced"),
                                        .needsBackup = true};
    EXPECT_TRUE(SaveProjectFile(project, path, options, error)) << error;
    const std::filesystem::directory_iterator backups(JoinPath(folder.Path(), "replaced"));
    EXPECT_TRUE(ReadWholeFile(backups->path().string()) == first);
}

TEST_F(WholeProject, LongNamesHaveABackup) {
    const std::string longName(250, 'n'), path = JoinPath(folder.Path(), longName + ".ovq");
    const ProjectSaveOptions options = {.backupFolder = JoinPath(folder.Path(), "backups"),
                                        .needsBackup = true};
    Project project = MakeProject();
    std::string error;
    for (const char* text : {"first", "second", "second"}) { // nothing is new in the last one
        project.scene->description = text;
        EXPECT_TRUE(SaveProjectFile(project, path, options, error)) << text << ": " << error;
    }
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(options.backupFolder), {}), 1);
}

TEST_F(WholeProject, SummaryWithThumbnailsOfAnySize) {
    const TemporaryFolder temporary(testing::TempDir());
    const std::string file = temporary.Path() + "/summary.ovq";
    for (const size_t size : {100, 1 << 20}) {
        Project project;
        project.scene->thumbnailPng.assign(size, 7);
        std::string error;
        ASSERT_TRUE(SaveProjectFile(project, file, {}, error)) << error;
        EXPECT_EQ(ReadProjectSummary(file, error).value().scene->thumbnailPng.size(), size);
        EXPECT_EQ(error, "");
    }
}

// Their pieces are summed side by side.
TEST(ProjectSeal, LargeFilesHaveTheSumOfTheirBytes) {
    std::vector<uint8_t> bytes((5 << 20) + 77);
    RandomGenerator random;
    std::ranges::generate(bytes, [&] { return static_cast<uint8_t>(NextRandom(random)); });
    ProjectSeal atOnce, inTurn;
    AddToProjectSeal(atOnce, bytes);
    for (size_t i = 0; i < bytes.size(); i += 1000) {
        AddToProjectSeal(inTurn, {&bytes[i], std::min<size_t>(1000, bytes.size() - i)});
    }
    EXPECT_EQ(atOnce.checksum, inTurn.checksum);
}

TEST_F(WholeProject, OtherBannersAreNoSeals) {
    Project project = MakeProject();
    const std::vector<uint8_t> saved = Save(project);
    for (const int filling : {0x00, 0x20, 0xFF}) {
        std::vector<uint8_t> bytes = saved;
        std::fill_n(bytes.begin() + 4, 256, filling);
        std::string error;
        std::optional<Project> read = ReadProject(bytes, {}, error);
        ASSERT_TRUE(read) << error;
        EXPECT_TRUE(Save(*read) == saved);
    }
}

TEST_F(WholeProject, ShortenedFilesWithoutSealAreRefused) {
    Project project = MakeProject();
    std::vector<uint8_t> bytes = Save(project, {.unpackedBlocks = true});
    RemoveProjectSeal(bytes);
    SceneRecord open;
    AddNumberedObjects(open, 2, 1);
    for (size_t size = 0; size < bytes.size(); size += bytes.size() / 400 + 1) {
        const ProjectLoadResult result =
            LoadProject(open, {bytes.begin(), bytes.begin() + static_cast<int64_t>(size)}, {});
        EXPECT_FALSE(result.placement) << size << " of " << bytes.size() << " bytes";
        EXPECT_FALSE(result.error.empty());
    }
    EXPECT_EQ(WorldObjectCount(open), 2);
    EXPECT_EQ(open.addedObjects[0]->name, "added0");
}

// Without a seal each is refused, or read as something else that can be saved again.
TEST_F(WholeProject, ChangedBytesDoNoHarm) {
    constexpr int tries = 100;
    Project project = MakeProject();
    RandomGenerator random;
    for (const bool isUnpacked : {false, true}) {
        std::vector<uint8_t> bytes = Save(project, {.unpackedBlocks = isUnpacked});
        RemoveProjectSeal(bytes);
        for (int i = 0; i < tries; i++) {
            std::vector<uint8_t> changed = bytes;
            const size_t range = i % 2 == 0 ? projectHeaderSize : bytes.size();
            for (int j = 0; j < 3; j++) {
                const size_t place = (NextRandom(random) * size_t{32768} + NextRandom(random));
                changed[place % range] = static_cast<uint8_t>(NextRandom(random));
            }
            std::string error;
            std::optional<Project> read = ReadProject(changed, {}, error);
            EXPECT_NE(read.has_value(), !error.empty());
            if (read) {
                const std::string path = JoinPath(folder.Path(), "b.ovq");
                static_cast<void>(SaveProjectFile(*read, path, {}, error));
                SceneRecord scene;
                ProjectPlacement placement;
                static_cast<void>(PlaceProject(scene, std::move(*read), {}, placement, error));
            }
        }
    }
}
