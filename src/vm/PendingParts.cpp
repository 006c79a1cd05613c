// What the machine's running half will bring along; these tests never get there.

#include "vm/Toplevel.h"

Atom Toplevel::readObject(int, DataInput*)
{
    HeapCheckFailed("No AMF yet");
}
void Toplevel::writeObject(int, DataOutput*, Atom)
{
    HeapCheckFailed("No AMF yet");
}
