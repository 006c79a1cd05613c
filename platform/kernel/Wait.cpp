#include "platform/kernel/Main.h"
