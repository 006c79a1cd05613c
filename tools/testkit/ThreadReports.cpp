// What ThreadSanitizer needn't tell of.

extern "C" {

// Its search for deadlocks ends the process when a thread holds 64 locks.
[[gnu::visibility("default")]] const char* __tsan_default_options()
{
    return "detect_deadlocks=0";
}

// A page of small blocks looks for a free one among bytes that other threads change, but
// never from or to the value that it looks for.
[[gnu::visibility("default")]] const char* __tsan_default_suppressions()
{
    return "race:^TakeItem$\n";
}
}
