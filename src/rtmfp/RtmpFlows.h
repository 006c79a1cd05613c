#pragma once

#include "memory/TCMessage.h"

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

// How a connection's messages travel in flows. Each flow belongs to one stream.

std::string MakeFlowMetadata(uint32_t streamId);
bool ReadFlowMetadata(std::string_view metadata, uint32_t& streamId); // false: the flow is for something else

std::string MakeFlowMessage(int type, uint32_t timestamp, std::string_view payload);
std::unique_ptr<TCMessage> ReadFlowMessage(std::string_view bytes, uint32_t streamId); // null: damaged
