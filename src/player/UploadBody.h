#pragma once

// Whether a POST body is multipart form data that carries a file.
bool PostContainsUpload(const char* contentType, const void* body, int length);
