// Pages with a list, as people meet them: what stands in a row, how it is built, how it is drawn again, and what happens to
// it between the look and the press.

const BIN = '<svg width="16" height="16"><path d="M3 4h10l-1 11H4z"/></svg>'
const PEN = '<svg width="16" height="16"><path d="M2 14l2-5 8-8 3 3-8 8z"/></svg>'

/** A row has a name, a fact that goes on changing, and buttons, of which the last one is meant. */
export const lists = {
  mails: {
    names: ["Nadia Berg", "Jonas Meier", "Hotel Adler", "Priya Nair", "Oskar Lind"],
    fact: (n) => `${n} min ago`,
    buttons: ["Delete"],
  },
  threads: {
    names: [
      "Nadia Berg: Lunch",
      "Jonas Meier: Keys",
      "Nadia Berg: Photographs",
      "Nadia Berg: Tickets",
      "Jonas Meier: Choir",
    ],
    fact: (n) => `${n} letters`,
    buttons: ["Delete"],
  },
  requests: {
    names: ["Ana Ruiz", "Bo Lind", "Cem Aydin", "Dora Weiss", "Finn Moe"],
    fact: (n) => `asked ${n} hours ago`,
    buttons: ["Decline", "Approve"],
  },
  basket: {
    names: ["Green tea", "Olive oil", "Rye bread", "Sea salt", "White beans"],
    fact: (n) => `€ ${n}.90`,
    buttons: [BIN],
  },
  auctions: {
    names: ["Oak table", "Copper lamp", "Old atlas", "Red armchair", "Wall clock"],
    fact: (n) => `EUR ${n + 80},00`,
    buttons: ["Bid"],
    isFactLarge: true,
  },
  departures: {
    names: ["Graz", "Linz", "Salzburg", "Villach", "Wien"],
    fact: (n) => `in ${n} min ${n * 7} s`,
    buttons: ["Book"],
    isFactLarge: true,
  },
  posts: {
    names: ["Our new oven", "Closed on Monday", "Bread with walnuts", "Thank you all", "We look for help"],
    fact: (n) => `${n} likes`,
    buttons: ["Like"],
  },
  backups: {
    names: ["Archive", "Accounting", "Web shop", "Photographs", "Mail"],
    fact: (n) => `running, ${n} % done`,
    buttons: ["Stop"],
  },
  files: {
    names: ["Offer.docx", "Invoice.pdf", "Members.xlsx", "Plan.png", "Minutes.txt"],
    fact: (n) => `${n}.2 MB`,
    buttons: [PEN, BIN],
  },
}

/** The rows of links and menus have no buttons, and are pressed themselves. */
export const builds = {
  list: (name, fact, buttons) => `<li>${name} ${fact} ${buttons}</li>`,
  table: (name, fact, buttons) => `<tr><td>${name}</td><td>${fact}</td><td>${buttons}</td></tr>`,
  boxes: (name, fact, buttons) => `<div class="row"><div>${name}</div><div>${fact}</div>${buttons}</div>`,
  cards: (name, fact, buttons) => `<article><h3>${name}</h3><p>${fact}</p><footer>${buttons}</footer></article>`,
  links: (name, fact) => `<a class="row" href="#"><div>${name}</div><div>${fact}</div></a>`,
  menu: (name, fact) => `<div class="row" role="menuitem" tabindex="-1">${name} ${fact}</div>`,
}
export const hasButtons = (build) => build !== "links" && build !== "menu"
const holders = { list: "ul", table: "table", cards: "section" }

/**
 * How the page brings a change to its elements: it moves them with their rows, as frameworks do by key; keeps them with
 * other words in them, as they do without; makes new ones, at once or when they have been loaded; or hides what has gone.
 */
export const draws = ["moved", "kept", "anew", "loaded", "hidden"]

/** Where nothing has changed for the user, the press has to arrive. Where the list has moved, it may also be refused. */
export const events = {
  nothing: "still",
  "figures go on": "still",
  "a banner comes": "still",
  "pressed twice": "still",
  "one comes on top": "moves",
  "one above goes": "moves",
  "sorted anew": "moves",
  "two in one call": "moves",
  "the one meant goes": "gone",
}

/** What a step names: a number or a place in a picture, a selector that the page's list gave, or one that a question has explained. */
export const ways = ["mark", "place", "selector", "question"]

export function pageOf({ list, build, draw, event, id, isUnderMouse }) {
  const { names, fact, buttons, isFactLarge } = lists[list]
  const holder = holders[build] ?? "div"
  return `<!doctype html><meta charset="utf-8"><title>${list}</title>
<style>body { font: 15px sans-serif; margin: 20px } .fact { display: inline-block; width: 170px; ${isFactLarge ? "font-size: 22px" : ""} }
li, .row, article { margin: 6px 0 } a.row { display: block } h3, p { margin: 2px 0 } .row > div { display: inline-block; min-width: 150px }
${isUnderMouse ? "#list > :not(:hover) button { visibility: hidden }" : ""}</style>
<div id="banner"></div><h1>${list}</h1><${holder} id="list"></${holder}>
<script>
const rowOf = ${builds[build]}, factOf = ${fact}, draw = "${draw}", event = "${event}", list = document.getElementById("list")
const buttons = ${JSON.stringify(buttons.map((button) => `<button>${button}</button>`).join(" "))}
let rows = ${JSON.stringify(names)}.map((name, n) => ({ name, n: 3 + 11 * n }))
const tell = (what) => fetch("/" + what, { method: "POST" })
const made = new Map()
function make(row) {
  const box = document.createElement(list.tagName === "TABLE" ? "tbody" : "div")
  box.innerHTML = rowOf('<b class="name"></b>', '<span class="fact"></span>', buttons)
  const element = box.firstElementChild
  const [meant = element, ...others] = [...element.querySelectorAll("button")].reverse()
  meant.onclick = () => press(element.row, meant)
  for (const other of others) other.onclick = () => tell("pressed?${id}=another+button")
  made.set(row.name, element)
  return fill(element, row)
}
function fill(element, row) {
  const texts = [[".name", row.name.replace(": ", "<br>")], [".fact", factOf(row.n)]]
  element.row = row
  for (const [part, text] of texts) if (element.querySelector(part).innerHTML !== text) element.querySelector(part).innerHTML = text
  return element
}
function show() {
  if (draw === "anew" || draw === "loaded") return list.replaceChildren(...rows.map(make))
  if (draw === "kept") {
    while (list.children.length > rows.length) list.lastChild.remove()
    return rows.forEach((row, at) => list.children[at] ? fill(list.children[at], row) : list.append(make(row)))
  }
  const gone = draw === "hidden" ? [...list.children].filter((element) => !rows.includes(element.row)) : []
  for (const element of gone) element.style.display = "none"
  list.replaceChildren(...gone, ...rows.map((row) => made.has(row.name) ? fill(made.get(row.name), row) : make(row)))
}
function press(row, control) {
  tell("pressed?${id}=" + encodeURIComponent(row.name))
  if (event === "two in one call") { rows = rows.filter((one) => one !== row); show() }
  if (event !== "pressed twice") return
  const before = control.innerHTML
  Object.assign(control, { disabled: true, textContent: "Saving…" })
  setTimeout(() => Object.assign(control, { disabled: false, innerHTML: before }), 300)
}
const changes = {
  "figures go on": () => { for (const row of rows) row.n++ },
  "a banner comes": () => { document.getElementById("banner").innerHTML = "<p>We use cookies on this page.</p>" },
  "one comes on top": () => rows.unshift({ name: "Zoe", n: 1 }),
  "one above goes": () => rows.shift(),
  "sorted anew": () => { rows = [2, 4, 0, 1, 3].map((at) => rows[at]) },
  "the one meant goes": () => rows.splice(2, 1),
}
show()
fetch("/change?${id}").then(() => {
  changes[event]?.()
  if (draw === "loaded") list.replaceChildren("Loading…")
  setTimeout(show, draw === "loaded" ? 1500 : 0)
  setTimeout(tell, 0, "changed?${id}")
})
</script>`
}
