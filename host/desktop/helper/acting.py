"""Has a program do something with one of its controls, while the user keeps mouse and keyboard."""
import functools
import os
import re
import time

from gi.repository import Atspi, Gio, GLib
from Xlib import X, XK, error as xerror
from Xlib.protocol import event as xevent

import windows

ANSWER_S = 8
# A program that shows a new window and has not answered so much later answers when that is closed.
DIALOG_S = 0.3
HIT_S = 0.5
CLOSING_S = 1
GONE = "the control is no longer there — take a new screenshot"


@functools.cache
def bus():
    address = os.environ.get("AT_SPI_BUS_ADDRESS")
    if not address:
        session = Gio.bus_get_sync(Gio.BusType.SESSION)
        question = ("org.a11y.Bus", "/org/a11y/bus", "org.a11y.Bus", "GetAddress", None, None, 0, 10_000)
        (address,) = session.call_sync(*question).unpack()
    flags = Gio.DBusConnectionFlags.AUTHENTICATION_CLIENT | Gio.DBusConnectionFlags.MESSAGE_BUS_CONNECTION
    return Gio.DBusConnection.new_for_address_sync(address, flags)


def told(failure):
    """What a window or control says that has closed while it was asked is for programmers."""
    return GONE if re.search(r'Method ".* exist|application no longer exists', failure) else failure


def bus_name_of(item):
    """Of its program. A control that went with its window has none."""
    if not item.app:
        raise GLib.Error(GONE)
    return item.app.bus_name


def process_of(name):
    """Of a program on this bus. The bus answers that itself, also for one that is busy; None when it has ended."""
    question = ("org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "GetConnectionUnixProcessID")
    try:
        return bus().call_sync(*question, GLib.Variant("(s)", [name]), None, 0, 10_000).unpack()[0]
    except GLib.Error:
        return None


def expect_answer(name):
    """A program that is busy must not look like one without controls, which is how the library tells of it."""
    try:
        bus().call_sync(name, "/", "org.freedesktop.DBus.Peer", "Ping", None, None, 0, ANSWER_S * 1000)
    except GLib.Error as error:
        if error.matches(Gio.io_error_quark(), Gio.IOErrorEnum.TIMED_OUT):
            raise RuntimeError("The program does not answer; it may be busy.")


def request(item, toolkit, interface, method, arguments=None):
    """
    Carries out what a program offers, and answers what it says: None when it has opened a dialog instead, since many say
    nothing before that is closed.
    """
    pid, known = item.get_process_id(), windows.managed()
    answers = []
    call = (bus_name_of(item), item.path, f"org.a11y.atspi.{interface}", method, arguments, None)
    no_limit = GLib.MAXINT32
    bus().call(*call, Gio.DBusCallFlags.NONE, no_limit, None, lambda _, result: answers.append(result))

    if not windows.wait_until(lambda: answers or windows.opened(pid, known), ANSWER_S):
        raise RuntimeError("the program has not answered; it may be busy — look what has come of it before you try again")
    is_answered = windows.wait_until(lambda: answers, DIALOG_S)
    if toolkit.may_freeze(is_answered):
        close_dialogs(pid, known, lambda: answers)
    return answer_of(answers[0], pid) if answers else None


def answer_of(result, pid):
    try:
        return (bus().call_finish(result).unpack() or (True,))[0]
    except GLib.Error:
        # What ends a program leaves nobody to answer.
        if windows.wait_until(lambda: not os.path.exists(f"/proc/{pid}"), DIALOG_S):
            return True
        raise


def close_dialogs(pid, known, has_answered):
    """
    A program that shows a dialog while it carries out a request stops for good at the next key, and at the next question
    about its controls.
    """
    own = next((hwnd for hwnd in known if (windows.find(hwnd) or {}).get("pid") == pid), None)
    if own:
        windows.settle(own)
        windows.settle_manager()
    title = None
    end = time.monotonic() + ANSWER_S
    while dialog := windows.opened(pid, known, is_dialog=has_answered()):
        title = title or dialog["title"] or "a dialog"
        if time.monotonic() > end:
            raise RuntimeError(f'"{title}" has opened and does not close: only the mouse works there, a key would freeze it')
        windows.close(dialog["hwnd"])
        windows.wait_until(lambda: not windows.find(dialog["hwnd"]), 1)
        windows.wait_until(has_answered, DIALOG_S)
    if title:
        raise RuntimeError(
            f'it opened "{title}", which was closed again, because this program can show it only after a real click or key'
            " — do this by clicks and keys with `mode` foreground, which allow_mouse has to permit"
        )


def click(item, hwnd, x, y, is_row=False):
    """
    Sends a click to the window alone, as if the mouse were there, and answers whether it has hit the control. GTK 3 then
    carries it out by itself, and its dialogs can be used like all others.
    """
    is_entry = item.get_role_name().endswith("menu item")
    menus = [menu for menu in windows.popups(item.get_process_id()) if windows.is_in(menu, x, y)] if is_entry else []
    target = menus[0]["hwnd"] if menus else hwnd

    def has(state):
        try:
            return item.get_state_set().contains(state)
        except GLib.Error:
            return True  # It has gone with the press.

    def is_chosen():
        return has(Atspi.StateType.ARMED) or has(Atspi.StateType.SELECTED)

    send(target, xevent.EnterNotify, x, y)
    send(target, xevent.MotionNotify, x, y)
    is_hit = not is_entry or windows.wait_until(lambda: has(Atspi.StateType.SELECTED), HIT_S)
    if is_hit:
        send(target, xevent.ButtonPress, x, y, detail=1)
        windows.settle(hwnd)
        # Many rows are chosen only as the button is let go.
        is_hit = is_entry or is_row or windows.wait_until(is_chosen, HIT_S)
        if not is_hit:
            # Let go elsewhere, a button is not pressed.
            x, y = -1, -1
            send(target, xevent.MotionNotify, x, y, state=X.Button1Mask)
        send(target, xevent.ButtonRelease, x, y, detail=1, state=X.Button1Mask)
        is_hit = is_hit and (not is_row or windows.wait_until(is_chosen, HIT_S))
    send_back(target)
    windows.settle(hwnd)
    return is_hit


def press(menu, key, times=1):
    """A key that is sent to a menu alone disturbs nobody."""
    code = windows.display.keysym_to_keycode(XK.string_to_keysym(key))
    for _ in range(times):
        for kind in (xevent.KeyPress, xevent.KeyRelease):
            send(menu, kind, 0, 0, detail=code)


def leave(menu, has_closed, seconds):
    """Answers whether it has closed."""
    owner = windows.owner_of_bar_menu(menu)
    press(menu, "Escape")
    if not windows.wait_until(has_closed, seconds):
        return False
    if owner and not any(windows.owner_of_bar_menu(other["hwnd"]) for other in windows.open_menus()):
        press(owner, "Escape")
        windows.settle(owner)
    return True


def close_menus(pid, known):
    """What a program has opened beyond those that it had."""

    def opened():
        return [menu["hwnd"] for menu in windows.menus(pid) if menu["hwnd"] not in known]

    # One that was chosen from closes by itself, and the key would then close the dialog that has come of it.
    for _ in range(5):
        left = opened()
        if not left:
            return
        leave(left[-1], lambda: left[-1] not in opened(), CLOSING_S)
    raise RuntimeError("a menu has opened and does not close: it takes the keys until somebody presses Esc")


def send(hwnd, kind, x, y, state=0, **fields):
    """x and y are a place on the screen."""
    window = windows.window_of(hwnd)
    try:
        corner = windows.place_in(hwnd, 0, 0)
    except xerror.XError:
        return  # It has closed, which may be what the click was for.
    place = {"root_x": x, "root_y": y, "event_x": x - corner[0], "event_y": y - corner[1]}
    crossing = {"mode": X.NotifyNormal, "flags": 2, "detail": X.NotifyAncestor}
    own = crossing if kind in (xevent.EnterNotify, xevent.LeaveNotify) else {"same_screen": 1, "detail": 0}
    now = int(time.monotonic() * 1000) % 2**32
    event = kind(time=now, root=windows.root, window=window, child=X.NONE, state=state, **place, **{**own, **fields})
    window.send_event(event, onerror=xerror.CatchError())
    windows.display.sync()


def show_mouse(hwnd):
    """Moves it in the middle of a window, as far as that can tell."""
    if window := windows.find(hwnd):
        x, y = window["x"] + window["w"] // 2, window["y"] + window["h"] // 2
        send(hwnd, xevent.EnterNotify, x, y)
        send(hwnd, xevent.MotionNotify, x, y)
        send_back(hwnd)


def send_back(hwnd):
    """A program passes over clicks in a window that the mouse is not in, so it has to know where that really is."""
    pointer = windows.root.query_pointer()
    x, y = pointer.root_x, pointer.root_y
    under = windows.window_at(x, y)
    left = windows.find(hwnd)
    if left and not (under and under["hwnd"] == hwnd):
        send(hwnd, xevent.LeaveNotify, x, y)
    if left and under and under["pid"] == left["pid"]:
        send(under["hwnd"], xevent.EnterNotify, x, y)
        send(under["hwnd"], xevent.MotionNotify, x, y)
