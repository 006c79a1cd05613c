#pragma once

struct CrackedURL;

// Ports of services that would take a request for commands of their own.
bool IsForbiddenPort(const CrackedURL& url);
