# Types letters on the keyboard that is plugged into an Xvfb display. The keys of xdotool come from none:  keyboard.py <text>
import ctypes
import sys
import time

from Xlib import XK, display

XVFB_KEYBOARD = 7
keys = display.Display()
x11, xinput, xtest = (ctypes.CDLL(name) for name in ("libX11.so.6", "libXi.so.6", "libXtst.so.6"))
x11.XOpenDisplay.restype = xinput.XOpenDevice.restype = ctypes.c_void_p
connection = ctypes.c_void_p(x11.XOpenDisplay(None))
keyboard = ctypes.c_void_p(xinput.XOpenDevice(connection, ctypes.c_ulong(XVFB_KEYBOARD)))


def send(name, is_down):
    code = keys.keysym_to_keycode(XK.string_to_keysym(name))
    xtest.XTestFakeDeviceKeyEvent(connection, keyboard, code, is_down, None, 0, ctypes.c_ulong(0))
    x11.XSync(connection, 0)
    time.sleep(0.05)


for letter in sys.argv[1]:
    shift = ["Shift_L"] if letter.isupper() else []
    for name in [*shift, letter]:
        send(name, True)
    for name in [letter, *shift]:
        send(name, False)
