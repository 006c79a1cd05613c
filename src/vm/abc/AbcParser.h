#pragma once

#include "vm/abc/AbcPool.h"

class NativeTableInitializer;

// Reads a block of code into a pool and checks its structure; the code itself is
// checked later, method by method. The first fault raises a VerifyError by number,
// with a toplevel whose classes exist; nothing of a refused block remains.
//
// natives: the native sides of an embedded block, else null. apiVersion: whose public
// names a block without them sees.
class AbcParser {
public:
    static AbcPool* decodeAbc(VMCore* core, AbcBuffer* buffer, Toplevel* toplevel, ScriptDomain* domain,
        const NativeTableInitializer* natives, uint32_t apiVersion);

private:
    class Reader;
};
