#pragma once

class CorePlayer;
class SecurityContext;
class SObject;

// Whose content the mouse is over: that of the object there. Movies that draw no background are used on their bare
// stage, too, so where only the host's own background lies it is the guest whose frame holds the mouse.
SecurityContext* OwnerAtMouse(CorePlayer& player);

// What lies there: the object, or in the second case the guest.
SObject* ContentAtMouse(CorePlayer& player);
