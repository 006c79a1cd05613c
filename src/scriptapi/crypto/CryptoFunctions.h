#pragma once

#include "vm/VMObject.h"

class ByteArrayObject;

class CryptoFunctions {
public:
    static ByteArrayObject* generateRandomBytes(VMObject* global, uint32_t count); // 1024 at most; null for 0
};
