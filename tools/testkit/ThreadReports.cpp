// What ThreadSanitizer needn't tell of.

extern "C" {

// Its search for deadlocks ends the process when a thread holds 64 locks. Threads that have
// ended are joined when the next one begins, the last ones never.
[[gnu::visibility("default")]] const char* __tsan_default_options()
{
    return "detect_deadlocks=0:report_thread_leaks=0";
}

// A page of small blocks looks for a free one among bytes that other threads change, but
// never from or to the value that it looks for. A tile of a shared screen may change while it is
// encoded, and is then encoded again. The clock of tests goes on while threads look at it.
[[gnu::visibility("default")]] const char* __tsan_default_suppressions()
{
    return "race:^TakeItem$\nrace:^PackPixels\nrace:^TestPlayer::TestPlayer\n";
}
}
