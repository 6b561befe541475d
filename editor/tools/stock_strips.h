#pragma once

// A strip over the middle of the view with the objects of the banks, or the replicate and the
// three before it. A click on them, Space or Escape closes it, and "Clean" empties the places.

struct EditorProgram;

enum class StockStrip { None, Banks, Replicates };

void ShowStockStrip(EditorProgram& program, StockStrip strip);

// In each frame. While a strip is open it takes all clicks in the view.
void DrawStockStrip(EditorProgram& program);
