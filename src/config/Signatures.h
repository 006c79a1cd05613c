#pragma once
bool IsSignatureCheckAvailable();
