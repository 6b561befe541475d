#pragma once

// The objects that are put aside to be copied: the four banks of the workbench, which are counted
// from 0, and the replicate with the three before it. They are stored as they are seen.

#include "engine/edit/core/edit.h"

struct Object3D;

enum class Stock { Bank1, Bank2, Bank3, Bank4, Replicate };

// The replicate may be an instance of an added object, whose mesh it is then. Null: there is none.
const Object3D* FindStock(const Edit& edit, Stock stock);
// For the place of an object that is stored inside out or isn't.
std::unique_ptr<Object3D> CopyOfStock(const Edit& edit, Stock stock, bool isInward);

// ---- Filling them. A copy takes the place of the bank's object.

Outcome StoreIntoBank(Edit& edit, int bank); // the current object
Outcome StoreReplicateIntoBank(Edit& edit, int bank);
Outcome StoreLodIntoBank(Edit& edit, int bank); // the lower detail of the current added object
Outcome SetBankToReplicate(Edit& edit, int bank);
Outcome EmptyBanks(Edit& edit);
Outcome EmptyReplicates(Edit& edit);

// A new world object, where a primitive would go.
Outcome CreateFromBank(Edit& edit, int bank);
