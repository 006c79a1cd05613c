#pragma once

// What a program defines in place of main(). It runs on a stack below 4 GB, so
// that addresses of locals fit into 32-bit words; the process ends with its result.
int PlatformMain(int argc, char** argv);

// All users of the machine can read a program's arguments, and an address may hold a ticket or a login. Cuts them off
// there; GetCommandLineW must have been called before.
void HideAddresses(int argc, char** argv);
