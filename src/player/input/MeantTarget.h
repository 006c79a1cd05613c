#pragma once

class CorePlayer;
class DisplayContext;
class SObject;
struct IntPoint;

// Whether the node itself does: a button, a field, or one with listeners for the mouse.
bool HearsMouse(CorePlayer& player, SObject* node);

// A Loader is hit, too, where its movie shows something outside of all clips. Null: the node is no Loader with a movie.
SObject* LoadedContent(const SObject* node);

// Guests draw wherever they like, also over what others show. Where nothing of them can be seen, the person means
// the button, the field or whatever else waits for the mouse below: that is the answer then, else what was found.
SObject* MeantTarget(DisplayContext& display, SObject* found, IntPoint pixel, int searchKind);

// For what no guest may get unseen: the first that isn't one, or shows something there.
SObject* SeenTarget(DisplayContext& display, SObject* found, IntPoint pixel);
