import { assert, test } from "vitest"
import { joinWrappedLines } from "./wrappedLines.ts"

/** "|" is a line end that stays, "~" one that was wrapped. */
const texts: readonly [name: string, text: string][] = [
  [
    "a mail",
    "Dear Mrs Miller,|thank you for your message about the boiler. I will come on Monday~at ten and bring the keys. Please make sure that somebody is home.~Anna has them, too.|Kind regards|Ben",
  ],
  [
    "an address beside a long line",
    "Gemeinschaftspraxis für Allgemeinmedizin und Innere Medizin Dr. Anna Keller|Am Markt 12|01067 Dresden",
  ],
  [
    "labels",
    "**Address:** Praxis am Markt, Am Markt 12, second floor, 01067 Dresden|**Opening hours:** Monday to Friday from 9 to 12 and from 2 to 5 pm|**Phone:** 0351",
  ],
  [
    "labels below a letter",
    "Thank you for your message about the boiler. I will come on Monday at~ten and bring the keys. Please call me when nobody can be at home.|**Phone:** 0351|📍 Am Markt 12",
  ],
  [
    "labels in small letters",
    "address: Praxis am Markt, Am Markt 12, second floor, 01067 Dresden, ring twice|opening hours: 9 to 12|phone: 0351",
  ],
  [
    "Japanese labels",
    "住所：東京都千代田区丸の内一丁目九番一号　丸の内中央ビルディング二十階|電話：03-1234-5678|営業時間：9時から17時",
  ],
  [
    "points",
    "✅ Book the room for the whole afternoon, also for the rehearsal on Monday|✅ Order the flowers for the tables, and ask whether they can bring them|❌ Cake",
  ],
  [
    "a list behind a colon",
    "For the soup you need these things, most of which you should have at home:|carrots|onions",
  ],
  [
    "commands",
    "`npm run build` builds the whole application with all of its parts|`npm test` runs the tests|`npm start` starts it",
  ],
  [
    "long verses",
    "Sing, O goddess, the anger of Achilles son of Peleus, that brought|Countless ills upon the Achaeans",
  ],
  [
    "a link that is too long for any line",
    "This library reads the files of a folder and writes them to another~one. It needs no packages. See~[the guide](https://example.org/guide/a-long-address/index.html).",
  ],
  ["Arabic", "شكرا على رسالتك بخصوص السخان في قبو المبنى، سأحضر يوم الاثنين في الساعة~العاشرة ومعي المفاتيح"],
]
test.each(texts)("%s, whole and while it is written", (_name, marked) => {
  const text = marked.replace(/[|~]/g, "\n")
  const joined = marked.replaceAll("|", "\n").replaceAll("~", " ")
  assert.deepEqual([joinWrappedLines(text), joinWrappedLines(text, true)], [joined, joined])
})

test("no line end that was shown goes while a text is written", () => {
  const text =
    "I talked to everybody in the house about the boiler, and also called\nAnna about it. She says that it will be repaired on Monday, when the\nplumber comes."
  const [first = ""] = joinWrappedLines(text, true).split("\n")
  assert.isTrue(joinWrappedLines(`${first}\nAnna`, true).startsWith(`${first}\n`))
  assert.notInclude(joinWrappedLines(text), "\n")
})

test("Japanese lines are joined without a blank", () => {
  const [line, next] = ["月曜日の十時に伺いますので、どなたかご在宅いただけますよう", "お願いいたします。"]
  assert.equal(joinWrappedLines(`${line}\n${next}`), line + next)
})
