import { test } from "vitest"
import { needs } from "../../../test/needs.ts"
import { tryLongList } from "./longList.ts"

const QT_LIST = `import os
os.environ["QT_LINUX_ACCESSIBILITY_ALWAYS_ON"] = "1"
from PyQt6.QtWidgets import *
app = QApplication([])
window, area, rows = QWidget(), QScrollArea(), QWidget()
column, inside = QVBoxLayout(window), QVBoxLayout(rows)
for n in range(60): inside.addWidget(QCheckBox(f"Row {n}"))
area.setWidget(rows)
column.addWidget(area)
column.addWidget(QPushButton("Close", clicked=window.close))
window.setWindowTitle("Long list")
window.resize(300, 300)
window.show()
app.exec()`

test("what is scrolled out of sight in a program of Qt has no mark, and nothing is pressed for it", async (context) => {
  needs(context, ["python3-pyqt6"])
  await tryLongList(context, QT_LIST)
})
