#pragma once

#include "vm/VMObject.h"

class MovieToplevel;
class URLRequestObject;

// The functions of zyrel.net.
class NetFunctions {
public:
    static void navigateToURL(VMObject* global, URLRequestObject* request, String* window);
    static void sendToURL(VMObject* global, URLRequestObject* request); // nobody reads the answer
};

// Whether the browser may open the address when nobody can be asked about it any more.
bool MayOpenLater(MovieToplevel* toplevel, const String* url);
