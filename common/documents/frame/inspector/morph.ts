const PAGE = "main.pmr-doc-page"

/** Puts new content into the live page and touches only what differs, so that selection and scroll position stay. */
export function patchPage(html: string): void {
  const next = new DOMParser().parseFromString(html, "text/html")
  const [newPage, page] = [next.querySelector(PAGE), document.querySelector(PAGE)]
  if (newPage && page) {
    morph(page, newPage)
  } else {
    morphNode(document.head, next.head) // it holds the styles
    morphNode(document.body, next.body)
  }
}

/** Pairs the children by their places. What was put into the document by its viewer is no content of it. */
function morph(parent: Node, next: Node): void {
  const before = [...parent.childNodes].filter((node) => !(node instanceof Element && node.hasAttribute("data-pmr")))
  const after = [...next.childNodes]
  for (let index = 0; index < Math.max(before.length, after.length); index++) {
    const [old, wanted] = [before[index], after[index]]
    if (!wanted) old?.remove()
    else if (!old) parent.appendChild(document.importNode(wanted, true))
    else morphNode(old, wanted)
  }
}

function morphNode(old: ChildNode, wanted: ChildNode): void {
  if (old.nodeType !== wanted.nodeType || old.nodeName !== wanted.nodeName) {
    old.replaceWith(document.importNode(wanted, true))
  } else if (old instanceof CharacterData) {
    if (old.data !== wanted.textContent) old.data = wanted.textContent ?? ""
  } else if (old instanceof Element && old.outerHTML !== (wanted as Element).outerHTML) {
    syncAttrs(old, wanted as Element)
    morph(old, wanted)
  }
}

function syncAttrs(element: Element, wanted: Element): void {
  for (const { name } of [...element.attributes].reverse()) {
    if (name !== "data-pmr" && !wanted.hasAttribute(name)) element.removeAttribute(name)
  }
  for (const { name, value } of wanted.attributes) {
    if (element.getAttribute(name) !== value) element.setAttribute(name, value)
  }
}
