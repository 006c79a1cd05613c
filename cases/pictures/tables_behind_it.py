"""A photo shows though the tables that all photos of its movie share stand behind it."""
from tables_of_its_own import GRAY, show


def case(desktop):
    start, end = GRAY[:2], GRAY[-2:]
    quantities, size, codes, pixels = GRAY[2:71], GRAY[71:84], GRAY[84:128], GRAY[128:]
    show(desktop, start + size + pixels, last=start + quantities + codes + end)
