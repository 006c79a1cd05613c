#pragma once

// The Windows calls that the program makes, served by platform/.

#include "mmsystem.h"
#include "winbase.h"
#include "windef.h"
