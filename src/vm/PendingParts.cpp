// What the machine's running half will bring along; these tests never get there.

#include "vm/Toplevel.h"
#include "vm/exec/ExecutionManager.h"

ExecutionManager::ExecutionManager(VMCore* core)
    : m_core(core)
{
}
ExecutionManager::~ExecutionManager() = default;
void ExecutionManager::initMethodInfo(MethodInfo*) { }
void ExecutionManager::onSignatureResolved(MethodInfo*, MethodSignatureRecord*) { }
void ExecutionManager::onEnvironmentCreated(MethodEnvironment*) { }
void ExecutionManager::onAbcEnvironmentCreated(AbcEnvironment*) { }
void ExecutionManager::setupInterfaceTable(ScriptVTable*) { }
Atom ExecutionManager::apply(MethodEnvironment*, Atom, VMObject*)
{
    HeapCheckFailed("No interpreter yet");
}
Atom ExecutionManager::call(MethodEnvironment*, Atom, int, const Atom*)
{
    HeapCheckFailed("No interpreter yet");
}

Atom Toplevel::readObject(int, DataInput*)
{
    HeapCheckFailed("No AMF yet");
}
void Toplevel::writeObject(int, DataOutput*, Atom)
{
    HeapCheckFailed("No AMF yet");
}
