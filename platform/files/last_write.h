#pragma once

// Since anything was last written through a FileWriter, in seconds. Whoever ends work waits for
// what is still being saved. Any thread.
double SecondsSinceLastWrite();
