import { assert, test } from "vitest"
import { checkArtifact } from "../../tools/artifactCheck.ts"
import { docStructuralCheck } from "./structuralCheck.ts"

const filler = `<p>${"Long enough to be a document. ".repeat(10)}</p>`
const blocked = "is a remote resource and will be blocked; put it into the file"

const pages: [string, string[]][] = [
  [" ", ["the file is empty"]],
  ["<p>Hi</p>", ["the file is very short (9 characters); was it cut off?"]],
  [`<!doctype html><html><head></head><body>${filler}</body></html>`, []],
  [
    `<html><head></head><body>${filler}`,
    ["html", "body"].map((tag) => `</${tag}> is missing; the file may be cut off`),
  ],
  [`${filler}<script>let a = 1`, ["1 <script> tags are opened and 0 closed"]],
  [`${filler}<script>let a = "<script><\\/script>"</script>`, []],
  [
    `${filler}<script src="//cdn.example/a.js"></script><link rel=stylesheet href=https://cdn.example/a.css><img srcset="a.png, https://b.example/b.png 2x">`,
    ["//cdn.example/a.js", "https://cdn.example/a.css", "https://b.example/b.png"].map((one) => `${one} ${blocked}`),
  ],
  [
    `${filler}<style>/* url(https://no.example) */ @import "https://f.example/f.css"; p { background: url('//p.example/p.png') }</style>`,
    ["https://f.example/f.css", "//p.example/p.png"].map((one) => `${one} ${blocked}`),
  ],
  [
    `${filler}<a href="https://a.example">x</a><!-- <img src="https://b.example"> --><img src="data:image/png;base64,"><script src="pmr-doc://lib/x.js"></script>`,
    [],
  ],
  [
    `${filler}<a href="about.html#us">About</a><a href="#menu">Menu</a><a href="https://a.example/b.html">b</a>`,
    ["the link to about.html#us leads nowhere; put that page into the same file"],
  ],
  [`${filler}<script src="./app.js"></script>`, ["the script ./app.js cannot be loaded; put it into the file"]],
  [
    `${filler}<script type="module">import a from "https://esm.example/a"; await import('https://esm.example/b')</script>`,
    ["https://esm.example/a", "https://esm.example/b"].map((one) => `the import of ${one} will be blocked`),
  ],
  [
    `${filler}<script type="importmap">{"imports": {"a": "https://esm.example/a"}}</script>`,
    ["the import of https://esm.example/a will be blocked"],
  ],
  [
    `${filler}<script>fetch("/a"); new WebSocket("ws://a"); new Worker("a.js")</script>`,
    [
      "fetch will be blocked; use the document API `pmr`",
      "WebSocket will be blocked; use the document API `pmr`",
      "Worker will be blocked",
    ],
  ],
  [
    `${filler}<script>// fetch("/a")\npmr.env.fetch("/a"); const help = "call fetch(x)"; new Worker(URL.createObjectURL(b)); prefetch()</script>`,
    [],
  ],
]
test.each(pages)("the page %s", (html, warnings) =>
  assert.deepEqual(
    docStructuralCheck(html, "html"),
    warnings.length ? { complete: false, warnings } : { complete: true },
  ),
)

test.each([
  ["A text with ```code``` in it, and more.", undefined],
  ["Long enough.\n```ts\na\n```\n- ~~~\n  b\n  ~~~", undefined],
  ["Long enough.\n```ts\na\n``` b\n", "the code fence opened on line 2 is never closed"],
  [
    "Drawn: ![Sales][1], ![in it](data:image/png;base64,AA==) and `![not](a.png)`.\n\n[1]: charts/sales.png",
    "the picture charts/sales.png cannot be loaded; put it into the file as a data: address",
  ],
  ["Short", "the file is very short (5 characters); was it cut off?"],
  [
    "The area is $\\pi r^2$ at most.",
    "formulas such as $\\pi r^2$ show as this code in a document; write them in plain characters, such as x² ≤ √2",
  ],
  [
    "The way of an order:\n\n```mermaid\ngraph TD\n```\n",
    "a Mermaid diagram shows as its code in a document; draw it as SVG, in an HTML document",
  ],
  ["How to write one:\n\n````md\n```mermaid\ngraph TD\n```\n````\n", undefined],
  ["From $5 to $7 for `$\\pi$`, see C:\\$a\\b and \\[sic\\].", ""],
])("the note %j", (markdown, warning) =>
  assert.deepEqual(docStructuralCheck(markdown, "markdown").warnings, warning ? [warning] : undefined),
)

test("an artifact is parsed as the runtime does, and never run", () => {
  assert.deepEqual(checkArtifact("export default () => <p>{process.exit()}</p>"), { ok: true })
  const typed = "type P = { a: string }\nexport default function App({ a }: P) { return <p>{useState<P>(a as P)}</p> }"
  assert.deepEqual(checkArtifact(typed), { ok: true })
  const icons = `import { Beer, BeerMug, Cart, type LucideIcon } from "lucide-react"
    import { ReactNode } from "react"
    import { motion } from "framer-motion"
    import { Bar, PieChart as Pie } from "recharts"
    const icon: LucideIcon = Beer, child: ReactNode = <motion.b><Bar /><Pie /></motion.b>`
  assert.deepEqual(checkArtifact(`${icons}\nexport default () => child`), { ok: true })
  const missing = ['"lucide-react" has no "BeerMug"']
  assert.deepEqual(checkArtifact(`${icons}\nexport default () => <BeerMug />`), { ok: true, missing })
  const wrong = checkArtifact("export default function App() {\n  return <p>\n}")
  assert.isFalse(wrong.ok)
  assert.match((wrong as { error: string }).error, /\(\d+:\d+\)/)
})
