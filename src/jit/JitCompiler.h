#pragma once

#include "vm/exec/ExecutionManager.h"

// What the host puts into ExecutionSettings::compiler, for any number of machines. Null: the system lets no program
// make code, as on some kiosks, and scripts are interpreted.
CompilerHooks* GetJitCompiler();
