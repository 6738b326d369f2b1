import { expect, test } from "vitest"
import { staysInside } from "./paths.ts"

test.each([
  ["/projects/shop", "notes.md", true],
  ["/projects/shop", "", true],
  ["/projects/shop", "a/../b", true],
  ["/projects/shop", "/projects/shop/a", true],
  ["/projects/shop", "/projects/shop", true],
  ["/projects/shop/", "./a", true],
  ["/", "/etc/passwd", true],
  ["/projects/shop", "..notes", true],
  ["/projects/shop", "../other", false],
  ["/projects/shop", "a/../../other", false],
  ["/projects/shop", "/projects/shopping", false],
  ["/projects/shop", "/etc/passwd", false],
  ["/projects/shop", "~/.ssh", false],
  ["/projects/shop", "a\\..\\..\\..\\b", true],
  ["C:\\Shop", "a\\b.txt", true],
  ["C:\\Shop", "c:/shop/a", true],
  ["C:\\Shop", "..\\other", false],
  ["C:\\Shop", "a/..\\../other", false],
  ["C:\\Shop", "D:\\Shop\\a", false],
  ["C:\\Shop", "\\Windows", false],
  ["C:\\Shop", "\\\\server\\share", false],
  ["\\\\server\\share\\shop", "a", true],
  ["\\\\server\\share\\shop", "\\\\server\\share\\other", false],
])("read from %s, %s stays inside: %s", (folder, path, inside) => expect(staysInside(folder, path)).toBe(inside))
