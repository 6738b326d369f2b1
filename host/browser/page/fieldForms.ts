/** Fields that take their text in one form only, each with an example. In any other one they come out empty. */
const EXAMPLES: Readonly<Record<string, string>> = {
  color: "#3366cc",
  date: "2026-03-31",
  "datetime-local": "2026-03-31T09:15",
  month: "2026-03",
  number: "1200.5",
  range: "50",
  time: "09:15",
  week: "2026-W14",
}

export const exampleFor = (field: Element): string | undefined => EXAMPLES[(field as HTMLInputElement).type]

/** The text in the form that the field takes; undefined where it cannot be told what is meant. */
export function inFormOf(field: Element, text: string): string | undefined {
  const probe = document.createElement("input")
  probe.type = (field as HTMLInputElement).type
  const [day, time] = [dayIn(text.trim()), timeIn(text.trim())]
  const meant = { date: day, "datetime-local": day && time && `${day}T${time}`, month: day?.slice(0, 7), time }
  // Colours are kept in small letters.
  return [text.trim(), text.trim().toLowerCase(), meant[probe.type as keyof typeof meant]].find((one) => {
    probe.value = one ?? ""
    return probe.value === one
  })
}

/** "3/4/2026" is another day for each half of the world. */
function dayIn(text: string): string | undefined {
  const [, isoYear, isoMonth, isoDay] = text.match(/^(\d{4})-(\d\d?)-(\d\d?)/) ?? []
  const [, dotDay, dotMonth, dotYear] = text.match(/^(\d\d?)\. ?(\d\d?)\. ?(\d{4})/) ?? []
  const [, first = "", second = "", slashYear] = text.match(/^(\d\d?)\/(\d\d?)\/(\d{4})/) ?? []
  const isDayFirst = Number(first) > 12
  const isClear = isDayFirst || Number(second) > 12 || first === second
  const slashed = slashYear && isClear ? [slashYear, isDayFirst ? second : first, isDayFirst ? first : second] : []
  const [year, month, day] =
    [[isoYear, isoMonth, isoDay], [dotYear, dotMonth, dotDay], slashed].find(([one]) => one) ?? []
  return year && `${year}-${month?.padStart(2, "0")}-${day?.padStart(2, "0")}`
}

function timeIn(text: string): string | undefined {
  const [, hour, minute, half] = text.match(/(?:^|[T ,])(\d\d?)[:.](\d\d)(?::\d\d)?(?: ?([ap])\.?m\.?)?$/i) ?? []
  if (!hour) return undefined
  const hours = half ? (Number(hour) % 12) + (half.toLowerCase() === "p" ? 12 : 0) : Number(hour)
  return `${String(hours).padStart(2, "0")}:${minute}`
}
