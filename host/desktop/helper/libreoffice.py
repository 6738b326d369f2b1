"""LibreOffice, which draws by GTK 3 but carries out requests by itself."""
from toolkit import Toolkit, actions_of
import windows


class LibreOffice(Toolkit):
    minds_clicks = True

    def press(self, item, click):
        is_button = item.get_role_name() != "menu" and actions_of(item)[0] == "click"
        if not is_button or not click():
            self.do_action(item)

    def place_within(self, pane, holder, scale, place):
        """It tells all places within a window as if that had no menu bar."""
        if pane.get_role_name() != "root pane":
            return place
        told, real = self.box_of(pane), self.box_of(holder)
        return windows.root.id, (real.x - told.x) * scale, (real.y - told.y) * scale

    def opens_menu(self, item):
        return super().opens_menu(item) or is_silent_drop_down(item)

    def why_no_entries(self, item):
        if not is_silent_drop_down(item):
            return ""
        return (
            "its list was closed again, because this program tells nothing of the entries"
            " — click it with `mode` foreground and choose by the Down and Enter keys, which allow_mouse has to permit"
        )


def is_silent_drop_down(item):
    return item.get_role_name() == "toggle button" and not item.get_name()
