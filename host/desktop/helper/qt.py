"""Qt, which tells also of what is scrolled out of sight."""
import acting
from toolkit import ITEMS, State, Toolkit, actions_of, children, expect, has
import windows

MAX_CHOICE = 5000
PICKING_TIMES = 20


class Qt(Toolkit):
    shows_all = True
    clips_all = True
    minds_clicks = True  # On request it leaves files selected that the mouse has chosen.

    def may_freeze(self, is_answered):
        return False

    def is_closed_list(self, item):
        """It tells of their entries as if they were in sight."""
        return bool(item) and item.get_role_name() in ("list", "table", "tree") and self.box_of(item).width == 0

    def has_focus(self, item, role, states):
        # Each list says so of its current row, also while something else gets the keys.
        return super().has_focus(item, role, states) and (role not in ITEMS or has(item.get_parent(), State.FOCUSED))

    def is_selectable(self, item, role, states):
        # Dolphin's files say that they can be chosen, and pass over the request.
        return super().is_selectable(item, role, states) and bool(actions_of(item))

    def prepare_next_click(self, item):
        # On a row that is chosen already, it would begin to rename that.
        if item.get_role_name() in ITEMS and has(item, State.SELECTED):
            self.do_action(item)

    def entries_of(self, item):
        return item if self.picks_in_open_list(item) else super().entries_of(item)

    def chosen_in(self, item):
        return item.get_name() or ""

    def picks_in_open_list(self, item):
        return item.get_role_name() == "combo box"

    def pick(self, item):
        """From the open list of a drop-down list."""
        pid, entries = item.get_process_id(), item.get_parent()
        expect(lambda: windows.menus(pid))
        menu = windows.menus(pid)[-1]["hwnd"]
        for _ in range(PICKING_TIMES):
            current = next((entry for entry in children(entries, most=MAX_CHOICE) if has(entry, State.FOCUSED)), None)
            if current == item:
                break
            # It passes over entries that cannot be chosen, so that one stride may lead too far.
            stride = item.get_index_in_parent() - (current.get_index_in_parent() if current else -1)
            acting.press(menu, "Down" if stride > 0 else "Up", abs(stride))
            windows.settle(menu)
        expect(lambda: has(item, State.FOCUSED), "this entry cannot be chosen")
        acting.press(menu, "Return")
        expect(lambda: entries.get_parent().get_name() == item.get_name())
