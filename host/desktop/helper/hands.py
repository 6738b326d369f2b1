"""The real mouse and keyboard, and the watch for the user who takes them back."""
import collections
import threading
import time

from Xlib import X, XK, display as xdisplay
from Xlib.ext import record, xtest
from Xlib.protocol import rq

import idle
import windows
from keyboard import Keyboard, keysym_of
from lines import say
from windows import display, root

BUTTONS = {"left": 1, "middle": 2, "right": 3, "up": 4, "down": 5, "wheelLeft": 6, "wheelRight": 7}
TOLERANCE_PX = 8
REST_S = 0.4

_held = []  # how to let go of each key and button that is down
_last_sent = 0.0
_watch = None
_is_keyboard_free = True  # of the user, while steps run


class Watch:
    """Sees all input without holding it back. Ours looks like the user's, so it is announced here and discounted."""

    connection = None

    def __init__(self, minds_mouse):
        self.minds_mouse = minds_mouse
        pointer = root.query_pointer()
        self.place = (pointer.root_x, pointer.root_y)
        self.own_places = collections.deque()
        self.own_escapes = 0
        self.is_own_escape_down = False
        self.has_halted = False
        self.escape = display.keysym_to_keycode(XK.XK_Escape)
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

    def see(self, reply):
        self.has_begun.set()
        data = reply.data if reply.category == record.FromServer else b""
        while data:
            event, data = rq.EventField(None).parse_binary_value(data, Watch.connection.display, None, None)
            if event.type == X.MotionNotify:
                self.see_move((event.root_x, event.root_y))
            elif event.type in (X.KeyPress, X.KeyRelease) and event.detail == self.escape:
                self.see_escape(event.type == X.KeyPress)

    def see_move(self, place):
        if not self.minds_mouse:
            return
        if place in tuple(self.own_places):
            while self.own_places.popleft() != place:
                pass
            self.place = place
        elif max(abs(place[0] - self.place[0]), abs(place[1] - self.place[1])) > TOLERANCE_PX:
            self.halt()

    def see_escape(self, is_down):
        if not is_down:
            self.is_own_escape_down = False
        elif self.own_escapes > 0:
            self.own_escapes -= 1
            self.is_own_escape_down = True
        elif not self.is_own_escape_down:  # A key that is held repeats.
            self.halt()

    def halt(self):
        if not self.has_halted:
            # Told first: the step that fails by it must be known as stopped.
            say({"event": "halted"})
            self.has_halted = True

    def end(self):
        display.record_disable_context(self.context)
        display.sync()
        self.thread.join(windows.PATIENCE_S)
        display.record_free_context(self.context)


def is_holding():
    return bool(_held)


def is_keyboard_free():
    """Whether steps may take it: the user has allowed that, or nobody sits there."""
    return _is_keyboard_free


def is_user_at_rest(seconds, kind=idle.INPUT):
    """Whether there has been no input for so long, or none but ours."""
    return idle.idle_s(kind) >= min(seconds, time.monotonic() - _last_sent - 0.02)


def watch(minds_mouse):
    global _watch, _is_keyboard_free
    release()
    _is_keyboard_free = minds_mouse
    if minds_mouse:
        # The hand that has just pressed "Allow" is still on its way.
        windows.wait_until(lambda: is_user_at_rest(REST_S), 2)
    _watch = Watch(minds_mouse)


def release():
    """Lets go of everything, and watches no longer."""
    global _watch, _is_keyboard_free
    _is_keyboard_free = True
    let_go()
    if _watch:
        _watch, ended = None, _watch
        ended.end()


def send(kind, detail=0, **place):
    global _last_sent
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
        if _watch and code == _watch.escape:
            _watch.own_escapes += 1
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
        send_button(name, False)
        time.sleep(0.015)
    for _ in range(min(count, 3)):
        windows.settle_manager()
    let_go(before)
    windows.settle(windows.active())


OPERATIONS = {
    "button": button,
    "click": click,
    "holdKeys": hold_keys,
    "letKeysGo": let_keys_go,
    "move": move,
    "press": press,
    "release": release,
    "type": type_text,
    "watch": watch,
}
