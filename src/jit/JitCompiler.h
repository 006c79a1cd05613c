#pragma once

#include "vm/exec/ExecutionManager.h"

// What the host puts into ExecutionSettings::compiler, for any number of machines.
CompilerHooks* GetJitCompiler();
