"""Somebody who writes the address of the small meeting doesn't write in the chat what the one says who opens it."""
import time

from desktop import expect
from meeting import Meeting


def case(desktop):
    window = Meeting(desktop, "Ann", greeting="I agree to pay")
    time.sleep(1)
    expect(not window.sees("I agree"), "Ann says what the address says")
