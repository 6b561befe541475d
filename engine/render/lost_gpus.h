#pragma once

// How many GPUs the program has lost so far. Targets that were made before the last loss are dead;
// the device makes those anew that it has at that time. The interface thread.
int LostGpus();
