#pragma once

#include <cstdint>

// A command's message: its name, the transaction, an object, and the arguments.

constexpr int kCommand = 20;
constexpr int kCommand3 = 17;     // with a zero byte in front
constexpr int kFirstArgument = 3; // behind name, transaction and an object
constexpr uint32_t kConnectTransaction = 1;
