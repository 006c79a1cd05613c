#pragma once

#include "vm/VMObject.h"

class URLRequestObject;

// The functions of zyrel.net.
class NetFunctions {
public:
    static void navigateToURL(VMObject* global, URLRequestObject* request, String* window);
    static void sendToURL(VMObject* global, URLRequestObject* request); // nobody reads the answer
};
