#pragma once

// Moves the geometry of sleeping objects out of memory: packed into a small block or, while a game
// runs, into temporary files. The record and its other versions stay, each without its vertices and
// faces, and EnsureObjectLoaded brings back everything exactly as it was.

#include <string>

struct Object3D;

// Where the files go: a folder of this process alone. Written once, when the program starts.
extern std::string swapFolder;

// When a game run starts and stops: whether there are files. What is swapped out stays where it is.
void ResetObjectSwapCounter();
void DisableObjectSwap();
bool IsObjectSwapActive();

// Return the bytes that the geometry takes from now on. 0: the object has no faces, is swapped out
// already or can't be written (a full disk), and stays as it is.
size_t SwapObjectOut(Object3D& object);
// The same without packing: faster, and larger.
size_t SwapObjectOutPlain(Object3D& object);

// Every operation that reads geometry and may meet a swapped object calls this first. False: the
// file is gone or damaged, and the object stays swapped out.
bool EnsureObjectLoaded(Object3D& object);
