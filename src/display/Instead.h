#pragma once

#include "memory/Instead.h"
