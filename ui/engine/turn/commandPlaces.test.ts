import { expect, test } from "vitest"
import { withHome, withoutPlace } from "./commandPlaces.ts"

const home = "/home/ada"
const file = `${home}/private/tax 2025.md`

test.each([
  [file, `cat "${file}"`, true],
  [file, `bash -c "cat '${file}' | head"`, true],
  [file, "cat ~/private/tax\\ 2025.md>copy.md", true],
  [file, `sort "$HOME/private/tax 2025.md"`, true],
  [file, `cp "${file}.bak" .`, false],
  [file, "cat private/tax.md", false],
  [`${home}/private`, "ls ~/private", true],
  [`${home}/private`, "cat ~/private/id.md", true],
  [`${home}/private`, `curl file://${home}/private/id.md`, true],
  [`${home}/private`, "ls ~/private-notes ~/private2 ~/private.old /mnt/home/ada/private", false],
  [`${home}/Work`, `ls "${home}/Work Archive" ~/Work\\ Archive`, false],
  [home, "cd ~ && ls", true],
  [home, "find ~ -name '*.pdf'", true],
  [home, `python3 -c "open(os.path.expanduser('~/id.md'))"`, true],
  [
    home,
    "awk '$1 ~ /x/' a.csv; [[ a =~ ^a ]]; rm -f *~; find . -name '*~'; git diff HEAD~; scp a.csv server:~/in/",
    false,
  ],
  [home, "cat > a.md <<'EOF'\nIt doesn't cost ~ 50\nEOF\n", false],
  [home, "ls /home/adam", false],
  ["/", "make 2>/dev/null", false],
  ["C:\\Users\\Ada\\Tax", `type "c:/users/ada/tax/id.md"`, true],
  ["C:\\Users\\Ada\\Tax", "type C:\\Users\\Ada\\Taxes\\id.md", false],
])("whether %s is named by: %s", (place, command, isNamed) => {
  const plain = withHome(command, home)
  expect(withoutPlace(plain, place) !== plain).toBe(isNamed)
})
