const NAMES: ReadonlyMap<string, string> = new Map(
  Object.entries({
    Alt_L: "alt option",
    BackSpace: "backspace",
    Caps_Lock: "capslock",
    Control_L: "ctrl control",
    Delete: "del delete",
    Down: "down arrowdown",
    End: "end",
    Escape: "esc escape",
    Home: "home",
    Insert: "ins insert",
    Left: "left arrowleft",
    Menu: "menu apps contextmenu",
    Next: "pagedown pgdn",
    Print: "printscreen",
    Prior: "pageup pgup",
    Return: "enter return",
    Right: "right arrowright",
    Shift_L: "shift",
    Super_L: "cmd command meta super win",
    Tab: "tab",
    Up: "up arrowup",
    minus: "minus",
    plus: "plus",
    space: "space",
  }).flatMap(([name, spellings]) => spellings.split(" ").map((spelling) => [spelling, name] as const)),
)

/** The keys of "Ctrl+S" as the X server names them. Beside other keys a capital is only how the key is labelled. */
export function keyNames(chord: string): readonly string[] {
  const parts = chord.split(/\s*\+\s*(?=\S)/).map((part) => part.trim() || part)
  return parts.map((part) => {
    if (/^f\d+$/i.test(part)) return part.toUpperCase()
    return NAMES.get(part.toLowerCase()) ?? (parts.length > 1 && part.length === 1 ? part.toLowerCase() : part)
  })
}
