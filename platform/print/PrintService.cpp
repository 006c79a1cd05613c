#include "platform/print/PrintService.h"

#include <dlfcn.h>

static bool Load(PrintService& service)
{
    void* const library = dlopen("libcups.so.2", RTLD_NOW);
    bool hasAll = library;
#define FIND_CALL(name) hasAll = hasAll && (service.name = reinterpret_cast<decltype(&::name)>(dlsym(library, #name)));
    PRINT_SERVICE_CALLS(FIND_CALL)
#undef FIND_CALL
    return hasAll;
}

const PrintService* FindPrintService()
{
    static PrintService service;
    static const bool isLoaded = Load(service);
    return isLoaded ? &service : nullptr;
}
