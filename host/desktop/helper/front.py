"""Keeps the user where they are while the agent uses programs behind them, or starts one."""
import contextlib
import os
import re
import time

import choices
import hands
import idle
import pauses
import programs
import windows

LATE_S = 2  # A dialog may come so long after the click.
START_S = 20  # until the first window of a program
PICTURE_S = 60  # the same if it shows a picture of itself first
READY_S = 1
SEEN_S = 1  # until somebody who looks at a new window types into it

_guards = []
_kept_back = set()  # These windows come without the focus.
_start = None  # the latest


def check():
    now = time.monotonic()
    for hwnd in choices.look():
        # Asked back, the front comes a moment late, and a key may be lost.
        if any(guard.keeps_back(windows.maker_of(hwnd), now) for guard in _guards):
            windows.keep_back(hwnd)
            _kept_back.add(hwnd)
    _guards[:] = [guard for guard in _guards if guard.see(now) and now < guard.end]
    if not _guards:
        _kept_back.clear()
        choices.end()


class Guard:
    """
    Follows the user from window to window. What the agent has caused goes behind theirs when it comes forward by itself.
    """

    def __init__(self, agents):
        self.begin = time.monotonic()
        self.end = self.begin + LATE_S
        self.first_seen = dict.fromkeys(windows.managed(), 0)
        self.agents = agents
        self.users = [windows.active()]  # The last one is in front.
        self.changed_at = 0.0
        self.came_forward = set()  # by themselves
        if not _guards:
            choices.listen(check)
        _guards.append(self)

    def see(self, now):
        """Answers whether it goes on."""
        managed, active = windows.managed(), windows.active()
        came = [hwnd for hwnd in managed if hwnd not in self.first_seen]
        self.first_seen.update(dict.fromkeys(came, now))
        if windows.activated_at > self.begin:
            return False  # A step goes on in front.
        # A dialog that the user closes leaves them where they were before.
        self.users = [hwnd for hwnd in self.users if hwnd in managed]
        if not active or active in self.users[-1:]:
            if active and not _kept_back.isdisjoint(came):
                windows.ask_for_front(active)  # They may lie over it.
            return True
        is_chosen = choices.is_chosen(active, self.first_seen.get(active, now), self.changed_at)
        owner = self.owner(active)
        if owner == "user" or (owner == "program" and (is_chosen or self.is_answer(active))):
            self.users = [hwnd for hwnd in self.users if hwnd != active] + [active]
            self.changed_at = now
            return True
        if not is_chosen:
            self.came_forward.add(active)
        if is_chosen or not self.users or (windows.find(self.users[-1]) or {}).get("minimized"):
            return False
        return self.meet(active, now)

    def owner(self, hwnd):
        """Whose window it is: the user's, the agent's, or another one of the program that the agent uses."""
        for part in windows.line_of(hwnd):
            if part in self.users:
                return "user"
            if part in self.agents:
                return "agent"
        return "program" if self.is_of_program(hwnd) else "user"

    def is_answer(self, hwnd):
        """Whether the user may have opened it, in a program that both use."""
        return bool(self.users) and choices.has_asked() and windows.is_of(hwnd, windows.maker_of(self.users[-1]))

    def meet(self, hwnd, _):
        windows.ask_for_front(self.users[-1])
        return True


class Use(Guard):
    """While a control of a window is used."""

    def __init__(self, pid, hwnd):
        self.pid = pid
        self.user_pid = windows.maker_of(windows.active())
        super().__init__({hwnd})

    def is_of_program(self, hwnd):
        return windows.is_of(hwnd, self.pid)

    def keeps_back(self, pid, _):
        return pid == self.pid and pid != self.user_pid


class Start(Guard):
    """While a program starts. Its window may come forward if the user has left the keyboard."""

    def __init__(self, opener, is_typing):
        self.opener = opener
        self.is_typing = is_typing
        self.is_keyboard_free = hands.is_keyboard_free()
        before = windows.windows()
        self.before = {window["hwnd"] for window in before}
        self.pids = {window["pid"] for window in before}
        self.process = os.path.basename(opener["process"]).lower()
        self.own_titles = {
            window["hwnd"]: window["title"] for window in before if windows.is_called(window["hwnd"], self.process)
        }
        self.launched = {}  # whether the user may have started something before a window came
        self.has_picture = False
        self.loaded_at = {}
        self.seen = self.seen_at = None
        super().__init__(set())
        self.end = self.begin + START_S

    def is_new(self, hwnd):
        """The user's programs open dialogs meanwhile."""
        return self.before.isdisjoint(windows.line_of(hwnd)) and not windows.is_start_picture(hwnd)

    def is_of_program(self, hwnd):
        return hwnd in self.own_titles if hwnd in self.before else not self.is_users(hwnd)

    def is_users(self, hwnd):
        """Whether a new window is of another program, which the user has started meanwhile."""
        return self.launched.get(hwnd, False) and not self.is_opened(hwnd)

    def is_opened(self, hwnd):
        """Whether a new window is surely of the program that was started, or of a running one that has taken over."""
        pids = [windows.maker_of(part) for part in windows.line_of(hwnd)]
        if any(map(programs.has_started, pids)) or windows.is_called(hwnd, self.process):
            return True
        return not self.own_titles and programs.has_ended() and not self.pids.isdisjoint(pids)

    def keeps_back(self, pid, now):
        if self.is_keyboard_free or pid in self.pids or not (self.is_typing or self.has_typed(now)):
            return False
        is_opened = programs.has_started(pid) or windows.process_name(pid).lower() == self.process
        return is_opened or not choices.has_launched(self.begin)

    def see(self, now):
        new = [hwnd for hwnd in windows.managed() if hwnd not in self.before]
        for hwnd in new:
            self.launched.setdefault(hwnd, choices.has_launched(self.begin))
        new = [hwnd for hwnd in new if not self.is_users(hwnd)]
        self.has_picture = self.has_picture or any(map(windows.is_start_picture, new))
        # A window may come forward once more when it has loaded what it shows, which its title tells.
        for window in filter(None, map(windows.find, filter(self.is_new, new))):
            self.loaded_at.setdefault((window["hwnd"], window["title"]), now)
        limit = self.begin + (PICTURE_S if self.has_picture else START_S)
        self.end = min(limit, max(self.loaded_at.values()) + LATE_S) if self.loaded_at else limit
        if windows.active() in self.users:
            self.is_typing = self.is_typing or self.has_typed(now)
        return super().see(now)

    def has_typed(self, now):
        return not hands.is_user_at_rest(now - self.begin, idle.KEYBOARD)

    def meet(self, hwnd, now):
        if self.is_keyboard_free:
            return True
        if not self.is_typing and self.has_typed(now):
            if now > self.first_seen.get(hwnd, now) + SEEN_S:
                return False  # They have seen it, and write there.
            self.is_typing = True
        if self.is_typing or windows.is_start_picture(hwnd):
            windows.ask_for_front(self.users[-1])
        return True

    def ready_window(self):
        """Unless it is surely the one, it has to stand for a moment under the same title."""
        window = self.window()
        seen = window and (window["hwnd"], window["title"])
        if seen != self.seen:
            self.seen, self.seen_at = seen, time.monotonic()
        if not window:
            return 0
        hwnd = window["hwnd"]
        is_sure = not self.has_new_tab(window) if hwnd in self.before else self.is_opened(hwnd)
        has_stood = time.monotonic() >= self.seen_at + READY_S
        return hwnd if has_stood or (is_sure and not self.has_picture) else 0

    def window(self):
        """The one that has come, or an old one that shows now what was opened."""
        found = [
            hwnd
            for hwnd in reversed(windows.managed())
            if self.is_of_program(hwnd) and (hwnd in self.before or self.is_new(hwnd))
        ]
        # What belongs to it, such as the tip of the day, lies in front.
        found.sort(key=lambda hwnd: (hwnd in self.before, not self.is_opened(hwnd), len(windows.line_of(hwnd))))
        for window in map(windows.find, found):
            is_open = window and not window["minimized"] and not window["isFurniture"]
            if is_open and (window["hwnd"] not in self.before or self.shows(window)):
                return window
        return None

    def shows(self, window):
        """An old window has come forward by itself, or is called like the file now."""
        if window["hwnd"] in self.came_forward:
            return True
        if self.opener["isProgram"]:
            return self.has_new_tab(window)
        path, title = self.opener["path"], window["title"]
        is_called_so = programs.is_address(path) or os.path.basename(path) in title
        return is_called_so and title != self.own_titles[window["hwnd"]]

    def has_new_tab(self, window):
        """A program that was in front already may show there what it was started for, and its second process ends."""
        before = self.own_titles.get(window["hwnd"])
        if before is None or not self.opener["isProgram"] or window["hwnd"] in self.came_forward:
            return False
        # Signs such as "*" only tell that the user has changed something.
        is_other = words_of(window["title"]) != words_of(before)
        return is_other and window["foreground"] and programs.has_ended()


def words_of(title):
    return re.findall(r"\w+", title)


def begin_start(opener):
    """Waits until the user has left the keyboard, or has typed on for long."""
    global _start
    is_away = pauses.comes_pause(takes_keyboard=True)
    programs.forget()
    _start = Start(opener, not is_away)


def started():
    """The window that has come, and the one that the user is typing in if it lies behind that."""
    hwnd = _start.ready_window()
    is_behind = hwnd and _start.is_typing and not _start.is_keyboard_free and hwnd not in _start.users
    front = _start.users[-1] if is_behind and _start.users else 0
    return {"hwnd": hwnd, "front": front, "isStarting": _start.has_picture}


@contextlib.contextmanager
def kept(pid, hwnd):
    """While a program does something with a window of its, and for the dialogs of that a moment longer."""
    front = windows.active()
    if not front or hwnd in windows.line_of(front):
        yield
        return
    guard = Use(pid, hwnd)
    guard.end = float("inf")
    try:
        yield
    finally:
        guard.end = time.monotonic() + LATE_S
        windows.settle_manager()
        check()


OPERATIONS = {"beginStart": begin_start, "started": started}
