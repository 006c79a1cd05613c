#pragma once

// What lies beside letters grows with them: so many pixels are meant for the usual size, and the answer is for the
// size that the user has set for all programs. Not under the desktop's lock.
int WithLetters(int pixels);
