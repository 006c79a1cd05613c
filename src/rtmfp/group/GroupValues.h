#pragma once

#include <cstdint>
#include <string>
#include <string_view>

class SerialStream;

// Values of AMF 0, as far as members of groups need them among themselves. Those of scripts stand last in a
// message and stay as they are.

constexpr uint64_t kMostGroupNumber = uint64_t(1) << 53;

void AppendNumber(std::string& out, double number);
void AppendText(std::string& out, std::string_view text);

// The stream has failed where there is no such value, or the number is none of 0 to kMostGroupNumber.
double ReadNumber(SerialStream& in);
std::string_view ReadText(SerialStream& in);
