#pragma once

#include <cstddef>

// Memory for generated routines. It begins writable, becomes executable once and never is both.

void* AllocGeneratedCode(size_t size); // 16-byte aligned; null when memory is exhausted
bool ProtectGeneratedCode(void* code);
void FreeGeneratedCode(void* code); // null is ignored
