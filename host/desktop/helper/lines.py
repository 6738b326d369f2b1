"""The way to the host. Libraries print warnings, so the standard output is kept away from them."""
import json
import os
import threading

_out = os.fdopen(os.dup(1), "w")
os.dup2(2, 1)
_lock = threading.Lock()


def say(message):
    line = json.dumps(message)
    with _lock:
        try:
            _out.write(line + "\n")
            _out.flush()
        except BrokenPipeError:
            os._exit(0)  # The host has gone.
