#pragma once

// How an event of a node's object travels.
struct EventOptions {
    bool bubbles = false;    // on to the listeners of the objects around it
    bool cancelable = false; // a listener may prevent what the player does next
};
