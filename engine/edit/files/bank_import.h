#pragma once

// Fills the banks, from which generators and placing tools copy new objects.

#include "engine/edit/core/edit.h"
#include "engine/formats/all/model_import.h"

// Where the origin of a bank's object lies.
enum class BankOrigin { OfModel, Centroid, Top };

// The selected names of a model that was read from this path become the bank's one object.
Outcome ImportBankObjects(Edit& edit, const std::string& path, const ModelImport& model, int bank,
                          BankOrigin origin = BankOrigin::OfModel);
