#pragma once

// The language of formulas: the script language with functions of its own, for waves, comparisons,
// pictures and what lies inside the objects of a scene. Surfaces and procedural textures are
// written in it.

#include <memory>
#include <string_view>

#include "engine/image/slot_pictures.h"
#include "engine/math/vectors.h"
#include "engine/script/auxiliary_programs.h"

struct Object3D;
struct SceneObjects;
struct SceneRecord;

AuxiliaryLanguage& FormulaLanguage();
// Its functions as they are declared, for the user.
std::vector<std::string_view> FormulaSignatures();
// Those with a float result are handlers for games, too. They ask for what UseFormulaSubjects
// gives.
ScriptFloatHandler FormulaFunction(std::string_view name);

// What the functions see. Whatever is null isn't there.
struct FormulaSubjects {
    const ImageBuffer* texture = nullptr; // of textureR and its kin
    const ImageBuffer* bump = nullptr;    // heights
    SlotPictures* pictures = nullptr;     // those with a number
    // Their calculated positions count, see CopyFormulaObjects.
    const SceneObjects* objects = nullptr;
    int32_t* alpha = nullptr; // that setAlpha writes
};

// Copies of the scene's objects, with their calculated positions. Null: the formulas ask for none.
std::unique_ptr<SceneRecord> CopyFormulaObjects(SceneRecord& scene, std::string_view formulas);

// For the formulas that this thread runs, until it ends.
class UseFormulaSubjects {
public:
    explicit UseFormulaSubjects(const FormulaSubjects& subjects);
    UseFormulaSubjects(const UseFormulaSubjects&) = delete;
    UseFormulaSubjects& operator=(const UseFormulaSubjects&) = delete;
    ~UseFormulaSubjects();

private:
    const FormulaSubjects* outer;
};

// Between an entry and the next exit of a line along any axis. Reversed: the faces look inward.
bool IsPointInsideObject(const Object3D& object, const Vec3& point, bool isReversed);

// One channel at map coordinates that repeat, blended between the pixels.
int SampleChannel(const ImageBuffer& picture, float x, float y, int channel);
