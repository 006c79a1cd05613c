#pragma once

class CorePlayer;
class ScriptThread;

// Whether the person types into a text of another movie than the one that the clip belongs to, or plays another game.
// An older guest takes itself for the whole page: with two chats on one page, Enter would send in both.
bool IsTypedElsewhere(const CorePlayer& player, const ScriptThread* clip);
