#pragma once

class CorePlayer;
class SecurityContext;

// Whose content the mouse is over: that of the object there. Movies that draw no background are used on their bare
// stage, too, so where only the host's own background lies it is the guest whose frame holds the mouse.
SecurityContext* OwnerAtMouse(CorePlayer& player);
