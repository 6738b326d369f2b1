"""Which control of a window gets the keys: the one that its user is in, or what steps have used last."""
import time
import typing

from gi.repository import Atspi, GLib

from reading import frame_of, has_gone, is_sheet, name_of, toolkit_of, walk
from toolkit import BUTTONS, GUARD_S, State, has
import windows

LOOK_S = 3

_last_used = None


def all_in(frame):
    """
    From the outside in: a button may go on having the focus beside the text that gets the keys. The controls in view are
    asked one by one, since a spreadsheet that is asked for all that have it goes through each of its cells, and freezes.
    """
    end = time.monotonic() + LOOK_S
    for item, role, states, *_ in walk(frame, 0, 1, None, ()) if frame else ():
        if time.monotonic() > end:
            break
        if toolkit_of(item).has_focus(item, role, states):
            yield item


class Focus(typing.NamedTuple):
    """A control, with the caret and the selection in it."""

    item: Atspi.Accessible
    caret: int | None = None
    chosen: Atspi.TextRange | None = None
    sheet: Atspi.Accessible | None = None
    index: int = 0

    def now(self):
        """LibreOffice soon forgets what it has told of a cell, and makes a new object of it."""
        return self.sheet.get_child_at_index(self.index) if self.sheet else self.item

    def sign(self):
        return self.index if self.sheet else self.item


def in_window(hwnd):
    """What gets its keys; None when the program does not tell."""
    # A sheet has it together with its cell.
    found = (item for item in all_in(frame_of(windows.require(hwnd))[0]) if not is_sheet(item))
    if not (item := next(found, None)):
        return None
    if is_sheet(item.get_parent()):
        return Focus(item, sheet=item.get_parent(), index=item.get_index_in_parent())
    if not item.get_text_iface():
        return Focus(item)
    chosen = Atspi.Text.get_selection(item, 0) if Atspi.Text.get_n_selections(item) > 0 else None
    return Focus(item, Atspi.Text.get_caret_offset(item), chosen)


def takes_focus(item):
    """Not every program knows the request."""
    try:
        return Atspi.Component.grab_focus(item)
    except GLib.Error:
        return False


def put_caret(item, focus):
    """A field that gets the focus selects its text, which the next key would replace."""
    if item.get_text_iface() and not focus.sheet:
        caret = Atspi.Text.get_character_count(item) if focus.caret is None else focus.caret
        Atspi.Text.set_caret_offset(item, caret)
        # A letter stretches what is selected elsewhere in it up to there, and the next key would replace all of that.
        Atspi.Text.remove_selection(item, 0)
        Atspi.Text.set_caret_offset(item, caret)
        if focus.chosen:
            Atspi.Text.add_selection(item, focus.chosen.start_offset, focus.chosen.end_offset)


def give_back(focus, hwnd, clicked=None):
    """A click takes it, and the user's next blank would press the button again."""
    try:
        item = focus.now()
        if windows.active() != hwnd or has(item, State.FOCUSED) or has_gone(item):
            return
        taken = in_window(hwnd)
        if takes_focus(item):
            put_caret(item, focus)
        if taken and taken.item.get_role_name() not in BUTTONS:
            note_use(taken, hwnd, clicked, focus)
    except (GLib.Error, RuntimeError):
        pass  # It has gone with the click, or its program is busy.


def note_use(focus, hwnd, handle, before=None):
    """Of what may not have taken the focus. The handle is that of what can be clicked for it."""
    global _last_used
    # Behind others, a program does not tell of its focus.
    before = before or (in_window(hwnd) if windows.active() == hwnd else None)
    _last_used = focus, hwnd, handle, before and before.sign(), windows.used_at(hwnd)


def forget_use():
    global _last_used
    _last_used = None


def put_on_last_used(hwnd, click):
    """For keys that name no control, unless the user has gone elsewhere in the window. Answers what had it before."""
    if not _last_used or _last_used[1] != hwnd:
        return None
    focus, _, handle, sign, used_at = _last_used
    before = in_window(hwnd)
    is_untouched = before and (windows.used_at(hwnd) == used_at if sign is None else before.sign() == sign)
    try:
        item = focus.now()
    except GLib.Error:
        return None  # Its sheet has gone.
    # A paragraph that was just made goes on saying that it has the focus.
    if not is_untouched or has_gone(item) or before.sign() == focus.sign():
        return None
    if not takes_focus(item):
        if not handle:
            way_on = "click what they are for with `mode` foreground"
            raise RuntimeError(f'the keys would go to "{name_of(before.item)}" — {way_on}')
        windows.wait_until(lambda: False, GUARD_S)  # Sooner after another one, it would be a double click.
        click(handle)
    put_caret(item, focus)
    return before
