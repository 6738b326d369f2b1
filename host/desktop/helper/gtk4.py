"""GTK 4, whose programs know neither where they are on the screen nor which of their controls can be seen."""
import itertools

from gi.repository import Atspi, GLib

from toolkit import FIELDS, GUARD_S, LISTS, State, Toolkit, children, has, parents, pass_over
import windows

SINKING_S = 0.3  # a button is shown pressed before it does anything


class Gtk4(Toolkit):
    shows_all = True
    closes_by_press = True
    calls_tips_menus = True

    def box_of(self, item):
        return Atspi.Component.get_extents(item, Atspi.CoordType.WINDOW)

    def origin_of(self, frame, window, scale):
        box = self.box_of(frame)
        beside, above = window["w"] - box.width * scale, window["h"] - box.height * scale
        # The shadow that it draws around itself: left, right, top, bottom.
        shadow = windows.numbers(windows.window_of(window["hwnd"]), "_GTK_FRAME_EXTENTS")
        left, _, top, _ = shadow or (beside // 2, 0, above // 2, 0)
        return window["hwnd"], left, top

    def is_shown(self, item, states, box=None):
        if super().is_shown(item, states):
            return True
        if not item.get_component_iface():
            return states.contains(State.VISIBLE)
        box = box or self.box_of(item)
        return states.contains(State.VISIBLE) and box.width > 0 and box.height > 0

    def name_of(self, item):
        """Where "OK" is shown it tells of "_OK", "OK OK", or only of a "GtkButton"."""
        name, role = super().name_of(item), item.get_role_name()
        if name.startswith("Gtk") and role in ("check box", "spin button"):
            return next((row.get_name() for row in parents(item) if row.get_role_name() == "list item"), name)
        if name.startswith("Gtk"):
            return (role not in FIELDS | LISTS and self.words_in(item)) or item.get_description() or name
        if "_" in name or " " in name:
            shown = self.words_in(item)
            return shown if name.replace("_", "", 1) in (shown, f"{shown} {shown}") else name
        return name

    def parts_in_sight(self, item):
        return (child for child in super().parts_in_sight(item) if not self.has_gone(child))

    def pane_of(self, item):
        return Pane(item)

    def press(self, item, click):
        sinks = item.get_role_name() == "push button" and not is_menu_button(item)
        self.do_action(item)
        if sinks:
            windows.wait_until(lambda: self.has_gone(item), SINKING_S)

    def is_passed_over(self, item):
        """It loses clicks after some menus."""

        def is_selected():
            return self.has_gone(item) or any(has(cell, State.SELECTED) for cell in cells)

        try:
            if self.has_gone(item):
                return False
            around = (item, *parents(item))
            cells = list(itertools.takewhile(lambda part: part.get_role_name() in ("table cell", "table row"), around))
            if not cells or is_selected():
                return False
            others = children(cells[-1].get_parent())
            return any(has(other, State.SELECTED) for other in others) and not windows.wait_until(is_selected, GUARD_S)
        except GLib.Error as error:
            pass_over(error)
            return False  # It has gone with the click.

    def opens_menu(self, item):
        return super().opens_menu(item) or is_menu_button(item)

    def menu_of(self, item):
        if not is_menu_button(item):
            return item
        return next((child for child in children(item.get_parent()) if child != item), item)


def is_menu_button(item):
    """It puts such a button, and its menu or list once that is open, into a control around both."""
    if item.get_role_name() != "push button":
        return False
    parent = item.get_parent()
    return bool(parent) and parent.get_role_name() in ("combo box", "push button")


class Pane:
    """It goes on telling of a list's rows when they are scrolled away, at places where others lie."""

    def __init__(self, item):
        self.item = item
        self.shown = None  # the last row that was

    def shows(self, row, box, x, y):
        # Those in sight lie one after the other.
        if not self.shown or not is_beyond(box, self.shown):
            part = self.part_at(x, y)
            while part and part not in (row, self.item):
                part = part.get_parent()
            if part == self.item:
                return False
        self.shown = box
        return True

    def part_at(self, x, y):
        place = (x, y, Atspi.CoordType.WINDOW)
        part = Atspi.Component.get_accessible_at_point(self.item, *place)
        if part:
            return part
        # It answers only with what has been asked for before.
        get_to_know(self.item, x, y)
        return Atspi.Component.get_accessible_at_point(self.item, *place)


def get_to_know(item, x, y):
    for child in children(item):
        box = Gtk4().box_of(child) if child.get_component_iface() else None
        if not box or (box.x <= x < box.x + box.width and box.y <= y < box.y + box.height):
            get_to_know(child, x, y)


def is_beyond(box, other):
    return box.y >= other.y + other.height or (box.y == other.y and box.x >= other.x + other.width)
