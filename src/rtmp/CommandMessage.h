#pragma once

#include <cstdint>

// A command's message: its name, the transaction, an object, and the arguments.

constexpr int kFirstArgument = 3; // behind name, transaction and an object
constexpr uint32_t kConnectTransaction = 1;
