#pragma once

// The files around a model: finding those that it names, loading its pictures, and saving what a
// writer made.

#include "engine/formats/model/model_files.h"

// The file by its name from the model's folder, or by the bare name in that folder; empty: there is
// none. Only libraries of materials and glTF's data may lie outside the folder.
std::string FindModelSideFile(std::string_view folder, std::string_view name);

// The picture by its name, then by the ends of its path ("maps/wood.jpg" and "wood.jpg" of
// "C:\art\maps\wood.jpg"), then in the folder "textures"; then all that with other pictures'
// endings; then all of it from the folder above the model's. Letter case doesn't count. Empty:
// there is none.
std::string FindModelPicture(std::string_view folder, std::string_view name);

// Sets the foundPath of the textures that need a file. Returns the names of those that faces show
// and that have none, each once; with the reason where a file is there, but of an unknown format.
std::vector<std::string> FindModelPictures(ModelScene& scene, std::string_view folder);

// From its pixels, or tinted from its embedded file or the one that was found. False: none is there
// or readable.
[[nodiscard]] bool LoadModelPicture(const ModelTexture& texture, ImageBuffer& picture);

// Saves them below the folder, and makes the folders in their names. Returns the path of the first
// that could not be written; no value: all were.
[[nodiscard]] std::optional<std::string> SaveModelFiles(std::string_view folder,
                                                        std::span<const ModelFile> files);
