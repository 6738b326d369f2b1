// Copies the browser-ready libraries that documents and artifacts load, and the data that PDF reading needs.
// vendor/package.json holds back React, Recharts and three.js on purpose: their later versions come without the
// files that a plain page can load.
import { existsSync } from "node:fs"
import { copyFile, mkdir, readFile, writeFile } from "node:fs/promises"
import { dirname, join } from "node:path"
import { root } from "./root.mjs"

const packageFolders = [join(root, "vendor/node_modules"), join(root, "node_modules")]
const runtime = "host/react-runtime/vendor"

const unchanged = [
  ["react/umd/react.production.min.js", `${runtime}/react.production.min.js`],
  ["react-dom/umd/react-dom.production.min.js", `${runtime}/react-dom.production.min.js`],
  ["prop-types/prop-types.min.js", `${runtime}/prop-types.min.js`],
  ["react-is/umd/react-is.production.min.js", `${runtime}/react-is.production.min.js`],
  ["@babel/standalone/babel.min.js", `${runtime}/babel.min.js`],
  ["recharts/umd/Recharts.js", `${runtime}/recharts.umd.min.js`],
  ["framer-motion/dist/framer-motion.js", `${runtime}/framer-motion.umd.js`],
  ["@tailwindcss/browser/dist/index.global.js", `${runtime}/tailwind.play.js`],
  ["three/build/three.module.min.js", "host/doc-lib/three/three.module.min.js"],
  ["@tesseract.js-data/eng/4.0.0_best_int/eng.traineddata.gz", "tessdata/eng.traineddata.gz"],
  ["@tesseract.js-data/fra/4.0.0_best_int/fra.traineddata.gz", "tessdata/fra.traineddata.gz"],
]

const manifest = JSON.parse(await readFile(join(root, "host/doc-lib/MANIFEST.json"), "utf8"))
for (const addon of manifest.three.addons)
  unchanged.push([`three/examples/jsm/${addon}`, `host/doc-lib/three/addons/${addon}`])

for (const [from, to] of unchanged) await copyFile(found(from), await target(to))

// The icon library looks for React under its lower-case name.
const icons = await readFile(found("lucide-react/dist/umd/lucide-react.min.js"), "utf8")
await writeFile(await target(`${runtime}/lucide.umd.min.js`), `globalThis.react = globalThis.React;\n${icons}`)

/** Names in TeX's typefaces for mathematics that the PDF reader doesn't know: it reads "6=" for "≠", or nothing. */
const texSigns = `
  diamondmath ⋄ circleminus ⊖ circledivide ⊘ circledot ⊙ equivasymptotic ≍ precedesequal ⪯ followsequal ⪰ lessmuch ≪
  greatermuch ≫ follows ≻ similarequal ≃ owner ∋ triangle △ triangleinv ▽ negationslash \u0338 Rfractur ℜ Ifractur ℑ
  latticetop ⊤ unionmulti ⊎ turnstileleft ⊢ turnstileright ⊣ floorleft ⌊ floorright ⌋ ceilingleft ⌈ ceilingright ⌉
  arrowbothv ↕ arrowdblbothv ⇕ wreathproduct ≀ coproduct ⨿ unionsq ⊔ intersectionsq ⊓ subsetsqequal ⊑
  supersetsqequal ⊒ epsilon1 ϵ pi1 ϖ rho1 ϱ triangleright ▷ triangleleft ◁ star ⋆ lscript ℓ square □ squaresolid ■
  harpoonleftright ⇌ forces ⊩ satisfies ⊨ greaterorsimilar ≳ multimap ⊸ defines ≜ lessorsimilar ≲ precedesorcurly ≼
  lessdblequal ≦ lessorequalslant ⩽ followsorcurly ≽ greaterdblequal ≧ greaterorequalslant ⩾ trianglesolid ▲ check ✓
  complement ∁ notlessequal ≰ notgreaterequal ≱ notfollows ⊁ lessnotequal ⪇ greaternotequal ⪈ notsimilar ≁
  notapproxequal ≇ subsetnoteql ⊊ supersetnoteql ⊋ notsubseteql ⊈ notsuperseteql ⊉ notbar ∤ notturnstile ⊬
  notsatisfies ⊭ nottriangleleft ⋪ notarrowleft ↚ notarrowright ↛ notdblarrowright ⇏ notexistential ∄
  approxorequal ≊`

const signCodes = Object.fromEntries(
  [...texSigns.matchAll(/(\w+) (\S)/gu)].map(([, name, sign]) => [name, sign.codePointAt(0)]),
)

const readerChanges = [
  ["t.A = 0x0041;", `$& Object.assign(t, ${JSON.stringify(signCodes)});`],
  // The published reader joins several blanks into one, so texts would not be measured as they are drawn.
  ["keepWhiteSpace = false", "keepWhiteSpace = true"],
  // It reads a page a second time for the words under its links, which nobody asks for.
  ["annotation.overlaysTextContent && isVisible", '$& && annotation.data.subtype !== "Link"'],
  // It tells neither where the letters of a run stand nor the text that a file gives for them, and turns words around
  // that are read from the right, one by one. All this is done in host/pdf/text.
  // And TeX draws the stroke of "≠" before the sign on which it lies.
  [
    "textChunk.str.push(glyphUnicode);",
    `const isStroke = glyphUnicode === "\\u0338" && !font.composite;
          const struck = textChunk.stroke && (glyphUnicode + textChunk.stroke).normalize();
          textChunk.str.push(isStroke ? "" : struck || glyphUnicode);
          textChunk.stroke = isStroke ? glyphUnicode : "";
          const letterEnd = textChunk.totalWidth + textChunk.width * textChunk.textAdvanceScale;
          const letterStart = letterEnd - scaledDim * textChunk.textAdvanceScale;
          (textChunk.letters ??= []).push(textChunk.str.length - 1, letterStart, letterEnd);`,
  ],
  [
    "str: bidiResult.str,",
    `str: text,
        names: text.length === textChunk.str.length ? text : [...textChunk.str],
        letters: Float64Array.from(textChunk.letters?.splice(0) ?? []),
        isUnseen: textChunk.isUnseen,`,
  ],
  [
    'type: "beginMarkedContentProps",',
    '$& actualText: args[1] instanceof Dict ? stringToPDFString(args[1].get("ActualText") ?? "") : "",',
  ],
  // It takes letters for accents without a width when they only have one.
  ['"^(\\\\s)|(\\\\p{Mn})|(\\\\p{Cf})$"', '"^(?:(\\\\s)|(\\\\p{Mn})|(\\\\p{Cf}))$"'],
  // Where a file numbers its letters itself, from 1 on, the number of one without a name says nothing about it.
  [
    "this.toUnicode.get(charcode) || charcode;",
    'this.toUnicode.get(charcode) || (this.toUnicode.has(1) ? "" : charcode);',
  ],
  // Where letters are narrowed, it finds each word of a slanting line on another height.
  ["(matrix[2] * x + matrix[3] * y) / scale", "(matrix[2] * x + matrix[3] * y) / Math.hypot(matrix[2], matrix[3])"],
  // LibreOffice ticks boxes by another name than the one that their drawing has.
  [
    'if (!exportValues.includes(this.data.fieldValue)) {\n      this.data.fieldValue = "Off";',
    `if (!exportValues.includes(this.data.fieldValue)) {
      this.data.fieldValue = (asValue ?? "Off") === "Off" ? "Off" : exportValues[1];`,
  ],
  // It doesn't read the words of a visible signature.
  [
    "class SignatureWidgetAnnotation extends WidgetAnnotation {",
    "$&\n  get hasTextContent() {\n    return !!this.appearance;\n  }",
  ],
  ["textContentItem.fontName = loadedName;", "$& textContentItem.isUnseen = textState.textRenderingMode === 3;"],
  ["case OPS.setTextRise:", "case OPS.setTextRenderingMode: textState.textRenderingMode = args[0]; break; $&"],
]
let reader = await readFile(found("pdfjs-dist/legacy/build/pdf.worker.mjs"), "utf8")
for (const [from, to] of readerChanges) {
  if (reader.split(from).length !== 2) throw new Error(`The PDF reader has changed: look for its "${from}" again.`)
  reader = reader.replace(from, to)
}
await writeFile(await target("host/vendor/pdf.worker.mjs"), reader)

function found(file) {
  const path = packageFolders.map((folder) => join(folder, file)).find(existsSync)
  if (!path) throw new Error(`${file} is missing. Run "npm ci" first.`)
  return path
}

async function target(file) {
  const path = join(root, file)
  await mkdir(dirname(path), { recursive: true })
  return path
}
