#pragma once

// The Windows calls that the program makes, served by platform/.

#include "commdlg.h"
#include "dbghelp.h"
#include "mmsystem.h"
#include "objbase.h"
#include "oleauto.h"
#include "shellapi.h"
#include "shlobj.h"
#include "winbase.h"
#include "windef.h"
#include "wingdi.h"
#include "winnls.h"
#include "winreg.h"
#include "winuser.h"
#include "winver.h"
