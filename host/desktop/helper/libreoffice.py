"""LibreOffice, which draws by GTK 3 but carries out requests by itself."""
from gi.repository import Atspi

import acting
from toolkit import Toolkit, actions_of, children, text_of
import windows

LOOK_S = 0.5


class LibreOffice(Toolkit):
    minds_clicks = True

    def press(self, item, click):
        is_button = item.get_role_name() != "menu" and actions_of(item)[0] == "click"
        if not is_button or not click():
            self.do_action(item)

    def find_places(self, frame, hwnd):
        """In a window that is new or has moved it counts the menu bar only once it has seen the mouse there."""
        holder, pane = root_pane_of(frame)

        def is_counted():
            return self.box_of(pane).y == self.box_of(holder).y

        if pane and not is_counted():
            acting.show_mouse(hwnd)
            windows.wait_until(is_counted, LOOK_S)

    def is_shown(self, item, states, box=None):
        # It tells of its menus twice, once in a bar without any height.
        is_shown = super().is_shown(item, states, box)
        return is_shown and not (item.get_role_name() == "menu bar" and self.box_of(item).height == 0)

    def has_focus(self, item, role, states):
        # It says so also of what is around the text or cell that gets the keys. A shape is a panel with a name.
        is_around = role == "root pane" or (role == "panel" and not item.get_name())
        return super().has_focus(item, role, states) and not is_around

    def is_selectable(self, item, role, states):
        # A click into a cell that holds paragraphs puts the caret there, and selects nothing.
        part = item.get_child_at_index(0) if role == "table cell" and item.get_child_count() else None
        return super().is_selectable(item, role, states) and not (part and part.get_role_name() == "paragraph")

    def puts_caret_into(self, item):
        # Such a cell takes no focus by itself, and a click could put the caret into the middle of a word.
        *_, last = None, *paragraphs_in(item)
        return bool(last) and Atspi.Text.set_caret_offset(last, Atspi.Text.get_character_count(last))

    def text_shown_by(self, item):
        # The name of such a cell is only its place.
        paragraphs = paragraphs_in(item)
        return "\n".join(map(text_of, paragraphs)) if paragraphs else super().text_shown_by(item)

    def opens_menu(self, item):
        return super().opens_menu(item) or is_silent_drop_down(item)

    def why_no_entries(self, item):
        if not is_silent_drop_down(item):
            return ""
        return (
            "its list was closed again, because this program tells nothing of the entries"
            " — click it with `mode` foreground and choose by the Down and Enter keys, which allow_mouse has to permit"
        )


def root_pane_of(holder, depth=3):
    """What its own controls lie in, beside the menu bar, behind the panel that holds it. Asked itself, it names the frame."""
    for part in children(holder, most=5) if depth else ():
        found = (holder, part) if part.get_role_name() == "root pane" else root_pane_of(part, depth - 1)
        if found[1]:
            return found
    return None, None


def paragraphs_in(item):
    parts = children(item) if item.get_role_name() == "table cell" else ()
    return [part for part in parts if part.get_role_name() == "paragraph"]


def is_silent_drop_down(item):
    return item.get_role_name() == "toggle button" and not item.get_name()
