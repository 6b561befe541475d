#include "platform/basics/free_memory.h"

#include <malloc.h>

void ReturnFreedMemory() {
    malloc_trim(0);
}
