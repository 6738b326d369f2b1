import { expect, test } from "vitest"
import { staysInside } from "./paths.ts"

test.each([
  ["/home/ann/work", "notes.md", true],
  ["/home/ann/work", "", true],
  ["/home/ann/work", "a/../b", true],
  ["/home/ann/work", "/home/ann/work/a", true],
  ["/home/ann/work", "/home/ann/work", true],
  ["/home/ann/work/", "./a", true],
  ["/", "/etc/passwd", true],
  ["/home/ann/work", "..notes", true],
  ["/home/ann/work", "../other", false],
  ["/home/ann/work", "a/../../other", false],
  ["/home/ann/work", "/home/ann/workshop", false],
  ["/home/ann/work", "/etc/passwd", false],
  ["/home/ann/work", "~/.ssh", false],
  ["/home/ann/work", "a\\..\\..\\..\\b", true],
  ["C:\\Work", "a\\b.txt", true],
  ["C:\\Work", "c:/work/a", true],
  ["C:\\Work", "..\\other", false],
  ["C:\\Work", "a/..\\../other", false],
  ["C:\\Work", "D:\\Work\\a", false],
  ["C:\\Work", "\\Windows", false],
  ["C:\\Work", "\\\\server\\share", false],
  ["\\\\server\\share\\work", "a", true],
  ["\\\\server\\share\\work", "\\\\server\\share\\other", false],
])("read from %s, %s stays inside: %s", (folder, path, inside) => expect(staysInside(folder, path)).toBe(inside))
