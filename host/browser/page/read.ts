import { __label, __vis, CONTROLS, elementsIn, NotFound, selectAll, shortened, shownText, tagOf } from "./find.ts"
import type { BrowserMark, PageAnswer } from "./requests.ts"

const DEFAULT_CHARS = 30_000
const MIN_CHARS = 200
const MAX_CHARS = 200_000
const MAX_LINKS = 300
const MAX_ELEMENTS = 200
const LABEL_CHARS = 90

export function readScript(mode: unknown, selector: string | undefined, maxChars: unknown): PageAnswer {
  const root = selector ? rootOf(selector) : null
  if (mode === "links") return readLinks(root ?? document)
  if (mode === "elements") return readElements(root ?? document)
  const whole = mode === "html" ? (root ?? document.documentElement).outerHTML : textOf(root)
  const limit = Math.min(MAX_CHARS, Math.max(MIN_CHARS, Math.floor(Number(maxChars)) || DEFAULT_CHARS))
  return {
    ok: true,
    mode: mode === "html" ? "html" : "text",
    total: whole.length,
    content: whole.slice(0, limit),
    truncated: whole.length > limit,
  }
}

function rootOf(selector: string): Element {
  const [root] = selectAll(selector)
  if (!root) throw new NotFound(`no element matched ${selector}`)
  return root
}

function textOf(root: Element | null): string {
  const element = root ?? document.querySelector("main") ?? onlyArticle() ?? document.body
  if (!element) return ""
  const shown = shownText(element)
  const hasComponents = [element, ...elementsIn(element)].some(({ shadowRoot }) => shadowRoot)
  const whole = hasComponents ? textWithin(element) : ""
  return (lettersIn(whole) > lettersIn(shown) ? whole : shown).replace(/\n{3,}/g, "\n\n").trim()
}

/** Of a front page or a thread no article stands for the whole. Comments on an article may be articles within it. */
function onlyArticle(): Element | null {
  const [article = null, ...others] = document.querySelectorAll("article:not(article article)")
  return others.length > 0 ? null : article
}

const lettersIn = (text: string) => text.replace(/\s+/g, "").length

/** Also what web components keep to themselves, which no page counts among its text. */
function textWithin(node: Node): string {
  if (node instanceof Text) return isAsWritten(node) ? node.data : node.data.replace(/\s+/g, " ")
  if (!(node instanceof Element) || node.matches("script, style, template, noscript")) return ""
  const { display, visibility } = getComputedStyle(node)
  if (display === "none" || visibility === "hidden") return ""
  const given = node instanceof HTMLSlotElement ? node.assignedNodes() : []
  const parts = given.length > 0 ? given : [...(node.shadowRoot ?? node).childNodes]
  const text = parts.map(textWithin).join("")
  if (display === "table-cell") return `${text.trim()}\t`
  return display.startsWith("inline") || display === "contents" ? text : `\n${text.trim()}\n`
}

const isAsWritten = ({ parentElement }: Text) =>
  parentElement !== null && getComputedStyle(parentElement).whiteSpaceCollapse.startsWith("preserve")

function readLinks(root: ParentNode): PageAnswer {
  const links = new Map<string, { readonly text: string; readonly href: string }>()
  for (const link of root.querySelectorAll<HTMLAnchorElement>("a[href]")) {
    const { href } = link
    if (!href || typeof href !== "string" || /^javascript:/i.test(href) || links.has(href)) continue
    const text = shownText(link).replace(/\s+/g, " ").trim()
    links.set(href, { text: shortened(text, LABEL_CHARS), href: shortened(href, 400) })
    if (links.size >= MAX_LINKS) break
  }
  return { ok: true, mode: "links", count: links.size, links: [...links.values()] }
}

function readElements(root: ParentNode): PageAnswer {
  const elements: PageAnswer[] = []
  for (const element of root.querySelectorAll(CONTROLS)) {
    if (!__vis(element)) continue
    elements.push({
      tag: tagOf(element),
      selector: __path(element),
      text: shortened(__label(element), LABEL_CHARS),
      ...stateOf(element),
    })
    if (elements.length >= MAX_ELEMENTS) break
  }
  return { ok: true, mode: "elements", count: elements.length, elements }
}

/** What a control is and whether it can be used. */
export function stateOf(element: Element): Pick<BrowserMark, "checked" | "disabled" | "type"> {
  const { type, disabled, checked } = element as HTMLInputElement
  return {
    ...(type && typeof type === "string" ? { type } : {}),
    ...(disabled === true && { disabled }),
    ...((type === "checkbox" || type === "radio") && { checked }),
  }
}

const PATH_STEPS = 6

/** A selector that finds the element again. */
function __path(element: Element): string {
  const id = element.id && `#${CSS.escape(element.id)}`
  if (id && document.querySelectorAll(id).length === 1) return id
  const steps: string[] = []
  let current: Element | null = element
  while (current && current !== document.documentElement && steps.length < PATH_STEPS) {
    let place = 1
    for (let before = current.previousElementSibling; before; before = before.previousElementSibling) {
      if (before.tagName === current.tagName) place++
    }
    steps.unshift(`${tagOf(current)}:nth-of-type(${place})`)
    current = current.parentElement
  }
  return steps.join(" > ")
}
