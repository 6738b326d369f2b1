"""The real mouse and keyboard, and the watch for the user who takes them back."""
import collections
import contextlib
import threading
import time

from gi.repository import GLib
from Xlib import X, XK, display as xdisplay
from Xlib.ext import record, xtest
from Xlib.protocol import rq

import acting
import controls
import focusing
import front
import idle
import keeping
import windows
from keyboard import Keyboard, keysym_of
from lines import say
from reading import frame_of
from windows import display, root

BUTTONS = {"left": 1, "middle": 2, "right": 3, "up": 4, "down": 5, "wheelLeft": 6, "wheelRight": 7}
TOLERANCE_PX = 8
PAUSE_S = 0.7
WORK_PAUSE_S = 3  # in the window that steps are for: whoever fills in a table thinks between two cells
CLICK_S = 0.05  # Calc's button for a new sheet passes over shorter ones.
MENU_S = 0.3
CHECK_MS = 20

_held = []  # how to let go of each key and button that is down
_last_sent = 0.0
_watch = None
has_user = True  # A machine has none.
_users_window = 0  # that was in front when steps took mouse and keyboard
_users_focus = None  # in that window, where steps have used their keys elsewhere
_left_open = []  # menus, by the last steps that had them
_kept = None  # keys that the user presses while such a menu is open
_steps_window = 0  # that is in front meanwhile
_unseen = root.create_window(0, 0, 1, 1, 0, X.CopyFromParent)


class Watch:
    """
    Sees all input, and keeps back what the user types. What comes over a remote desktop looks like ours, which is
    announced here and discounted.
    """

    connection = None

    def __init__(self):
        pointer = root.query_pointer()
        self.place = (pointer.root_x, pointer.root_y)
        self.own_places = collections.deque()
        self.own_keys = collections.deque()
        self.own_down = set()
        self.has_halted = False
        self.is_over = False
        self.has_begun = threading.Event()
        Watch.connection = Watch.connection or xdisplay.Display()
        kinds = ("core_requests", "core_replies", "delivered_events", "errors")
        events = {kind: (0, 0) for kind in kinds}
        events.update(ext_requests=(0, 0, 0, 0), ext_replies=(0, 0, 0, 0), client_started=False, client_died=False)
        events["device_events"] = (X.KeyPress, X.MotionNotify)
        self.context = Watch.connection.record_create_context(0, [record.AllClients], [events])
        self.thread = threading.Thread(target=Watch.connection.record_enable_context, args=(self.context, self.see))
        self.thread.daemon = True
        self.thread.start()
        if not self.has_begun.wait(windows.PATIENCE_S):
            raise RuntimeError("this desktop does not tell when the user takes the mouse back")
        self.keys = keeping.Keys(ours=keeping.OURS, heard=self.halt)

    def see(self, reply):
        self.has_begun.set()
        data = reply.data if reply.category == record.FromServer else b""
        while data:
            event, data = rq.EventField(None).parse_binary_value(data, Watch.connection.display, None, None)
            if event.type == X.MotionNotify:
                self.see_move((event.root_x, event.root_y))
            elif event.type in (X.KeyPress, X.KeyRelease):
                self.see_key(event.type, event.detail)

    def see_move(self, place):
        if is_next(place, self.own_places):
            self.place = place
        elif max(abs(place[0] - self.place[0]), abs(place[1] - self.place[1])) > TOLERANCE_PX:
            self.halt()

    def see_key(self, kind, code):
        if is_next((kind, code), self.own_keys):
            (self.own_down.add if kind == X.KeyPress else self.own_down.discard)(code)
        # One that is held repeats, and the user lets go of what they pressed before.
        elif kind == X.KeyPress and code not in self.own_down:
            self.halt(code)

    def halt(self, code=None):
        if not self.has_halted and not self.is_over:
            # Told first: the step that fails by it must be known as stopped.
            say({"event": "halted", "isStop": code in (None, escape())})
            self.has_halted = True

    def end(self):
        self.is_over = True
        display.record_disable_context(self.context)
        display.sync()
        self.thread.join(windows.PATIENCE_S)
        display.record_free_context(self.context)


def escape():
    return display.keysym_to_keycode(XK.XK_Escape)


def is_next(input, announced):
    """Takes it off the list, with what the X server has left out before it."""
    if input not in tuple(announced):
        return False
    while announced.popleft() != input:
        pass
    return True


def is_pause(kind=idle.INPUT, hwnd=None):
    """Whether the user has left keyboard and mouse for a moment. What we send counts as input too."""
    pause = WORK_PAUSE_S if hwnd and hwnd == windows.active() else PAUSE_S
    is_at_rest = idle.idle_s(kind) >= min(pause, time.monotonic() - _last_sent - 0.02)
    return is_at_rest and (not is_mouse_held() or bool(menus_of_steps()))


def is_mouse_held():
    """By a program, as while one of its menus is open or a button is down. A window that is not shown never gets it."""
    modes = (X.GrabModeAsync, X.GrabModeAsync)
    return _unseen.grab_pointer(False, 0, *modes, X.NONE, X.NONE, X.CurrentTime) == X.AlreadyGrabbed


def menus_of_steps():
    """The open ones that are not the user's."""
    return [menu for menu in windows.open_menus() if not is_users() or menu["hwnd"] in _left_open]


def is_users():
    """Whether mouse and keyboard are the user's just now."""
    return has_user and not _watch


def keeps_keys():
    """Whether what the user types is kept from menus already."""
    return bool(_kept) or not is_users()


def is_keyboard_free(hwnd=None):
    """For something that takes the next keys for a moment, or those of a window for good."""
    return not is_users() or is_pause(idle.KEYBOARD, hwnd)


def take(hwnd):
    """Takes mouse and keyboard for a window if the user pauses, and answers whether steps have them."""
    global _kept, _users_window, _watch
    if is_users() and is_pause(hwnd=hwnd):
        if _kept:
            keys, _kept = _kept, None
            keys.give_back()
            _users_window = _users_window if windows.active() == _steps_window else 0
        _users_window = _users_window or windows.active()
        _watch = Watch()
    return not is_users()


def release():
    """
    Lets go of everything, watches no longer, and brings the user's window back. An open menu would go with that, and stays
    for the next steps until the user presses a key.
    """
    global _kept, _left_open, _steps_window, _users_focus, _watch
    _watch, ended = None, _watch
    focused, _users_focus = _users_focus, None
    try:
        let_go()
        if ended:
            ended.end()
            _left_open = [menu["hwnd"] for menu in windows.open_menus()]
        if focused and not _left_open:
            focusing.give_back(focused, _users_window)
    finally:
        _kept = ended.keys if ended else _kept
        if ended and _left_open and not ended.has_halted:
            _kept.take()
            _steps_window = windows.active()
            GLib.timeout_add(CHECK_MS, wait_for_key)
        elif ended or not left_open():
            come_back(is_behind=bool(ended) or windows.active() == _steps_window)


def left_open():
    return [menu["hwnd"] for menu in windows.open_menus() if menu["hwnd"] in _left_open]


def wait_for_key():
    # Not in the middle of something else.
    if _kept and _kept.kept and GLib.main_depth() == 1:
        # Without the menu they have used the mouse, and may have chosen the window in front by it.
        come_back(is_behind=bool(left_open()) or windows.active() == _steps_window != window_under_mouse())
    return bool(_kept)


def window_under_mouse():
    pointer = root.query_pointer()
    return (windows.window_at(pointer.root_x, pointer.root_y) or {}).get("hwnd")


def come_back(is_behind):
    """Closes what steps have left open, and has the user's keys typed in their window."""
    global _kept, _users_window
    keys, _kept = _kept, None
    hwnd, _users_window = _users_window, 0
    try:
        for menu in reversed(left_open()):
            close(menu, keys)
        if hwnd and is_behind:
            front.give_back(hwnd)
            # Until LibreOffice has answered once, keys for one of its windows go to the one that it had in front before.
            with contextlib.suppress(GLib.Error, RuntimeError):
                frame, _ = frame_of(windows.require(hwnd))
                if frame:
                    frame.get_state_set()
    finally:
        if keys:
            keys.give_back(but=escape())  # which is meant for the steps


def close(menu, keys):
    def has_closed():
        return menu not in left_open()

    # Some pass over a key that is sent to them alone.
    if not acting.leave(menu, has_closed, MENU_S) and is_mouse_held():
        keys.let_go(keeping.OURS)
        tap([escape()])
        windows.wait_until(has_closed, MENU_S)


def send(kind, detail=0, **place):
    global _last_sent
    focusing.forget_use()
    if _watch and kind in (X.KeyPress, X.KeyRelease):
        _watch.own_keys.append((kind, detail))
    xtest.fake_input(display, kind, detail, **place)
    display.sync()
    _last_sent = time.monotonic()


def go_on(hwnd=None):
    if _watch and _watch.has_halted:
        raise RuntimeError("the user has stopped it")
    if hwnd and windows.active() != hwnd:
        raise RuntimeError("another window has come to the front")


def hold_codes(codes):
    for code in codes:
        _held.append((X.KeyRelease, code))
        send(X.KeyPress, code)


def let_go(down_to=0):
    while len(_held) > down_to:
        send(*_held.pop())


def tap(codes):
    before = len(_held)
    hold_codes(codes)
    let_go(before)


def codes_of(keys):
    keyboard = Keyboard()
    codes = []
    for key in keys:
        found = keyboard.codes(keysym_of(key))
        if not found:
            raise RuntimeError(f'this keyboard has no key "{key}"')
        codes += [code for code in found if code not in codes]
    return codes


def press(hwnd, keys, repeat):
    # Alone, a letter is meant to be written, whatever layout is in use.
    if len(keys) == len(keys[0]) == 1:
        return type_text(hwnd, keys[0] * repeat)
    codes = codes_of(keys)
    for _ in range(repeat):
        go_on(hwnd)
        tap(codes)
        windows.settle(hwnd)
        if len(codes) > 1:
            # LibreOffice does what a shortcut means only once nothing else waits, and a text that follows would overtake it.
            windows.settle(hwnd)


def aim_keys(hwnd):
    """Has the next ones go to what steps have used last."""

    def click_on(handle):
        controls.prepare_next_click(handle)
        move(*controls.middle(handle))
        click("left", 1, [])

    if focused := focusing.put_on_last_used(hwnd, click_on):
        keep_focus(hwnd, focused)


def keep_focus(hwnd, focused=None):
    """What has it in the user's window gets it back after the steps."""
    global _users_focus
    if hwnd == _users_window and not _users_focus:
        _users_focus = focused or focusing.in_window(hwnd)


def has_halted():
    return bool(_watch) and _watch.has_halted


def read_controls(hwnd, most):
    """Once the user has stopped the steps nobody needs them, and what is typed meanwhile waits."""
    return controls.controls(hwnd, most, is_over=has_halted)


def end_selection(hwnd, key="Right"):
    """Also when the user has stopped the steps: what they type is kept until then, and would replace all of it."""
    if windows.active() == hwnd:
        tap(codes_of([key]))
        windows.settle(hwnd)
        windows.settle(hwnd)  # as after a shortcut


def hold_keys(hwnd, keys):
    go_on(hwnd)
    hold_codes(codes_of(keys))


def let_keys_go():
    for held in reversed([held for held in _held if held[0] == X.KeyRelease]):
        _held.remove(held)
        send(*held)


def type_text(hwnd, text):
    keyboard = Keyboard()
    caps_lock = keyboard.has_caps_lock and keyboard.codes(XK.XK_Caps_Lock)

    def give_back():
        windows.settle(hwnd)
        keyboard.give_back()

    def codes_for(sign):
        keysym = keysym_of(sign)
        codes = keyboard.codes_of_sign(keysym) if sign.isprintable() else keyboard.codes(keysym)
        if not codes and keyboard.has_lent_all():
            give_back()
        return codes or keyboard.lend(keysym)

    if caps_lock:
        tap(caps_lock)
    try:
        for index, sign in enumerate(text.replace("\r\n", "\n"), 1):
            go_on(hwnd)
            tap(codes_for(sign))
            # What waits in a program's queue can no longer be stopped, and Enter may bring another window.
            if index % 20 == 0 or sign == "\n":
                windows.settle(hwnd)
    finally:
        give_back()
        if caps_lock:
            tap(caps_lock)


def move(x, y):
    go_on()
    if _watch:
        _watch.own_places.append((x, y))
    send(X.MotionNotify, x=x, y=y)


def button(name, is_down):
    send_button(name, is_down)
    windows.settle_manager()


def send_button(name, is_down):
    go_on()
    release_it = (X.ButtonRelease, BUTTONS[name])
    if is_down:
        _held.append(release_it)
        send(X.ButtonPress, BUTTONS[name])
    elif release_it in _held:
        _held.remove(release_it)
        send(*release_it)
    else:
        raise RuntimeError("that button is not held down")


def click(name, count, modifiers):
    before = len(_held)
    hold_codes(codes_of(modifiers))
    for _ in range(count):
        send_button(name, True)
        time.sleep(CLICK_S)
        send_button(name, False)
        time.sleep(0.015)
    for _ in range(min(count, 3)):
        windows.settle_manager()
    let_go(before)
    windows.settle(windows.active())


OPERATIONS = {
    "aimKeys": aim_keys,
    "button": button,
    "click": click,
    "controls": read_controls,
    "holdKeys": hold_keys,
    "keepFocus": keep_focus,
    "letKeysGo": let_keys_go,
    "move": move,
    "press": press,
    "release": release,
    "take": take,
    "type": type_text,
}
