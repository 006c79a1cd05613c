"""In a kiosk without a window manager, too, two clicks on "Cancel" don't answer the question below."""
import question_below_question


def case(desktop):
    manager = desktop.processes[0]
    manager.terminate()
    manager.wait()
    desktop.windows = lambda: [each[0] for each in reversed(desktop.children())]
    question_below_question.case(desktop)
