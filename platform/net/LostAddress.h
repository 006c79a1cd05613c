#pragma once

// Whether this machine no longer has the address from which a connection goes out, as when a cable was pulled. Nobody
// answers then, but the system goes on to wait.
bool HasLostAddress(int socket);
