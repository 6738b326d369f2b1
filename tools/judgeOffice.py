# Lets LibreOffice open documents. Each line of the input: what to do with tracked changes (accept, reject or keep), the
# document and the file to save it as, separated by tabs. Prints the documents that it could not open or save.
import os
import subprocess
import sys
import tempfile
import time

import uno
from com.sun.star.beans import PropertyValue

FILTERS = {".txt": "Text (encoded)", ".pdf": "writer_pdf_Export"}


def option(name, value):
    one = PropertyValue()
    one.Name, one.Value = name, value
    return one


def connect(port):
    local = uno.getComponentContext()
    resolver = local.ServiceManager.createInstanceWithContext("com.sun.star.bridge.UnoUrlResolver", local)
    for _ in range(600):
        try:
            return resolver.resolve(f"uno:socket,host=127.0.0.1,port={port};urp;StarOffice.ComponentContext")
        except Exception:
            time.sleep(0.2)
    sys.exit("LibreOffice did not start.")


with tempfile.TemporaryDirectory() as profile:
    port = 20000 + os.getpid() % 20000
    accept = f"--accept=socket,host=127.0.0.1,port={port};urp;"
    office = subprocess.Popen(
        ["soffice", "--headless", "--norestore", f"-env:UserInstallation=file://{profile}", accept],
        stdout=subprocess.DEVNULL,
        stderr=subprocess.DEVNULL,
    )
    context = connect(port)
    services = context.ServiceManager
    desktop = services.createInstanceWithContext("com.sun.star.frame.Desktop", context)
    dispatcher = services.createInstanceWithContext("com.sun.star.frame.DispatchHelper", context)
    for line in sys.stdin.read().splitlines():
        changes, source, target = line.split("\t")
        try:
            document = desktop.loadComponentFromURL(f"file://{source}", "_blank", 0, (option("Hidden", True),))
            if changes != "keep":
                command = f".uno:{changes.capitalize()}AllTrackedChanges"
                dispatcher.executeDispatch(document.CurrentController.Frame, command, "", 0, ())
            form = option("FilterName", FILTERS[os.path.splitext(target)[1]])
            document.storeToURL(f"file://{target}", (form, option("FilterOptions", "UTF8")))
            document.close(True)
        except Exception as error:
            print(f"{source}: {error}")
    try:
        desktop.terminate()
    except Exception:
        pass
    office.wait(30)
