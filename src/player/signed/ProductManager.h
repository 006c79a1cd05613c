#pragma once

#include "memory/CharString.h"
#include "memory/FixedSizeHeap.h"

#include <cstdint>

class CorePlayer;
class ProductManager;
class ProductTask;
struct NativeCallRecord;

// Small companion programs of the makers: downloaded signed, checked, started.

enum ProductResult : int {
    kProductDone = 0,
    kProductFailed = 3,
    kProductNoMemory = 4,
    kProductRefused = 6, // the signature or the image is wrong
};

bool IsValidProductName(const char* name); // 1 to 31 ASCII letters and digits

bool ProductIsRunning(const char* name, CorePlayer* player);
bool ProductIsValid(const char* name, CorePlayer* player, bool inAddIns);
bool ProductLaunch(const char* name, const char* commandLine, CorePlayer* player, bool inAddIns);
int ProductInstall(const char* name, const uint8_t* blob, uint32_t length, CorePlayer* player);
int ProductWriteDigest(const char* name, const uint8_t* bytes, uint32_t count, CorePlayer* player);
void ProductVersionText(CharString& out, const char* name, CorePlayer* player, bool inAddIns); // empty: none
ProductManager* ProductManagerNew(CorePlayer* player);

// An object that the manager may be asked to release. A product with objects of its own would derive from it.
class ReleasableProductObject {
public:
    virtual ~ReleasableProductObject() = default;
    virtual void Release(int argument, int flag) = 0;
};

class ProductManagerBase : public FixedObject {
public:
    explicit ProductManagerBase(CorePlayer* player)
        : m_player(player)
    {
    }

    virtual ~ProductManagerBase() { ResetMembers(); }
    virtual void ReleaseObject(ReleasableProductObject* object, int argument) = 0; // that product would call it
    virtual void ResetMembers();                                                   // ends its tasks
    virtual ProductTask* CreateProductTask(CorePlayer* player);                    // null when there is no memory

protected:
    CorePlayer* const m_player;
    ProductTask* m_tasks = nullptr;
};

// The downloads of one player.
class ProductManager : public ProductManagerBase {
public:
    using ProductManagerBase::ProductManagerBase;

    void ReleaseObject(ReleasableProductObject* object, int argument) override;
};

// The natives behind System.Product. The first argument is the name:
//   0 is it running, 1 installed, 2 launch, 4 installed version; 5, 6 and 7 are 1, 2 and
//   4 for products among the add-ins; 3 download (object, name, caption, file name)
void DispatchProductNative(NativeCallRecord* call);
