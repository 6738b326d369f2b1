// Draws the dashboard from what the page holds in #dashboard-data, with the charts of charts.js.
;(() => {
  const { spec, columns, rows } = JSON.parse(document.getElementById("dashboard-data").textContent)
  const columnOf = Object.fromEntries(columns.map((column) => [column.name, column]))
  const NONE = "(empty)"
  /** A single wrong date would ask for a thousand years. */
  const MAX_COURSE = 5000
  const chosen = {}
  let search = "",
    sorted = null,
    shownRows = 50

  const make = (name, fields = {}, ...children) => {
    const element = Object.assign(document.createElement(name), fields)
    element.append(...children)
    return element
  }
  /** Computed values have more decimals than anybody reads, and small ones need more than two. */
  const MOST_DECIMALS = 6
  const someDecimals = { maximumFractionDigits: 2, maximumSignificantDigits: 3, roundingPriority: "morePrecision" }
  const decimalsOf = (values) => {
    let decimals = 0
    for (const value of values)
      while (decimals <= MOST_DECIMALS && Number((value ?? 0).toFixed(decimals)) !== (value ?? 0)) decimals++
    return decimals
  }
  const MONEY = /\p{Sc}|^(?:[A-Z]{3}|kr|zł|Kč)(?!\p{L})/u
  const measured = [...(spec.figures || []), ...(spec.charts || [])]
    .filter(({ unit, calc }) => unit && !MONEY.test(unit) && calc !== "count" && calc !== "distinct")
    .map(({ column, y }) => column || y)
  /** Money has two decimals at least, and so have numbers without a unit, which may be money too. */
  const digitsOf = ({ name, form, decimals }) => {
    if (form === "percent") return Math.max(0, decimals - 2)
    return form || measured.includes(name) ? decimals : decimals && Math.max(2, decimals)
  }
  /** Writes what is calculated from a column in the way of its values. The marks of an axis are round already. */
  const format = (unit, name, calc, shortFrom = 10000) => {
    const { form, decimals, digits } = (calc !== "count" && calc !== "distinct" && columnOf[name]) || {}
    const isPercent = form === "percent"
    const own = decimals > 0 &&
      decimals <= MOST_DECIMALS &&
      !isPercent && { minimumFractionDigits: digits, maximumFractionDigits: digits }
    const after = isPercent && unit === "%" ? "" : unit || ({ hours: "h", minutes: "min" }[form] ?? "")
    return (value, isOnAxis) => {
      if (value === null || value === undefined) return "–"
      const size = Math.abs(value) * (isPercent ? 100 : 1)
      const short = { notation: "compact", maximumSignificantDigits: 3 }
      const rounded = size < 100 ? someDecimals : { maximumFractionDigits: 0 }
      const options = size >= shortFrom ? short : (!isOnAxis && size >= 0.1 && own) || rounded
      const text = new Intl.NumberFormat(undefined, isPercent ? { ...options, style: "percent" } : options).format(
        value,
      )
      return `${text}${after ? ` ${after}` : ""}`
    }
  }
  const writers = {
    number: ({ form, decimals, digits }) => {
      if (form === "name") return String
      const isPercent = form === "percent"
      if (decimals > MOST_DECIMALS)
        return new Intl.NumberFormat(undefined, { ...someDecimals, style: isPercent ? "percent" : "decimal" }).format
      const options = {
        minimumFractionDigits: digits,
        maximumFractionDigits: digits,
        style: isPercent ? "percent" : "decimal",
      }
      return new Intl.NumberFormat(undefined, options).format
    },
    date: () => (value) => new Date(`${value}T12:00`).toLocaleDateString(),
  }
  for (const column of columns) {
    if (column.kind === "number") column.decimals = decimalsOf(column.values)
    column.digits = digitsOf(column)
    const write = writers[column.kind]?.(column) ?? String
    column.write = (value) => (value === null ? "" : write(value))
  }

  const calcs = {
    count: (list) => list.length,
    sum: (list) => {
      const sum = list.reduce((sum, value) => sum + value, 0)
      // What is left of values that cancel each other out is no figure.
      return Math.abs(sum) < list.reduce((size, value) => size + Math.abs(value), 0) * 1e-14 ? 0 : sum
    },
    mean: (list) => (list.length ? calcs.sum(list) / list.length : null),
    min: (list) => (list.length ? list.reduce((a, b) => Math.min(a, b)) : null),
    max: (list) => (list.length ? list.reduce((a, b) => Math.max(a, b)) : null),
    distinct: (list) => new Set(list).size,
  }
  const calculate = (list, name, calc = name ? "sum" : "count") =>
    calcs[calc](name ? list.map((row) => columnOf[name].values[row]).filter((value) => value !== null) : list)

  const fits = (row) =>
    Object.entries(chosen).every(([name, { value, from, to }]) => {
      const cell = columnOf[name].values[row]
      return (
        (!value || String(cell ?? "") === value) &&
        (!from || (cell !== null && cell >= from)) &&
        (!to || (cell !== null && cell <= to))
      )
    })
  const period = {
    year: (date) => date.slice(0, 4),
    month: (date) => date.slice(0, 7),
    day: (date) => date,
    quarter: (date) => `${date.slice(0, 4)} Q${Math.ceil(Number(date.slice(5, 7)) / 3)}`,
  }

  function groupsOf(list, name, by) {
    const { kind, values } = columnOf[name]
    const keyOf = kind === "date" ? period[by || "month"] : String
    const groups = new Map()
    for (const row of list) {
      const key = values[row] === null ? NONE : keyOf(values[row])
      if (!groups.has(key)) groups.set(key, [])
      groups.get(key).push(row)
    }
    return groups
  }

  /** Every period or whole number from the first to the last, so that the course keeps its true distances. */
  function courseOf(keys, name, by) {
    const { kind } = columnOf[name]
    if (kind === "date") {
      const next = {
        year: (day) => day.setUTCFullYear(day.getUTCFullYear() + 1),
        quarter: (day) => day.setUTCMonth(day.getUTCMonth() + 3),
        month: (day) => day.setUTCMonth(day.getUTCMonth() + 1),
        day: (day) => day.setUTCDate(day.getUTCDate() + 1),
      }[by]
      const all = []
      const startOf = (key) =>
        key.includes("Q") ? `${key.slice(0, 4)}-${String(key.at(-1) * 3 - 2).padStart(2, "0")}` : key
      for (const day = new Date(startOf(keys[0])); all.at(-1) !== keys.at(-1) && all.length < MAX_COURSE; next(day)) {
        all.push(period[by](day.toISOString()))
      }
      return all.at(-1) === keys.at(-1) ? all : keys
    }
    const [first, last] = [Number(keys[0]), Number(keys.at(-1))]
    const isCounted =
      kind === "number" && keys.every((key) => Number.isInteger(Number(key))) && last - first < MAX_COURSE / 10
    return isCounted ? Array.from({ length: last - first + 1 }, (_, i) => String(first + i)) : keys
  }

  const everyRow = Array.from({ length: rows }, (_, row) => row)
  const byFrequency = (one, other) => other[1].length - one[1].length
  /** The lines or parts of a chart, in the order in which they get their colours. */
  const partsOf = ({ type, x, by, y, calc, split }) => {
    if (type === "line") return !split ? [] : [...groupsOf(everyRow, split)].sort(byFrequency).map(([name]) => name)
    const sizes = [...groupsOf(everyRow, x, by)].map(([name, group]) => [name, calculate(group, y, calc)])
    return sizes.sort((one, other) => other[1] - one[1]).map(([name]) => name)
  }

  function chartOf({ type = "bar", x, by, y, calc, split, top, unit }, list, order) {
    const groups = groupsOf(list, x, by)
    const notes = []
    if (type === "line" && groups.has(NONE)) {
      notes.push(`Not shown: ${groups.get(NONE).length.toLocaleString()} without ${x}.`)
      groups.delete(NONE)
    }
    let labels = [...groups.keys()]
    const valueAt = (label) => calculate(groups.get(label) ?? [], y, calc)
    if (type === "line") {
      labels.sort((a, b) => (columnOf[x].kind === "number" ? a - b : a < b ? -1 : 1))
      if (labels.length) labels = courseOf(labels, x, by || "month")
    } else labels.sort((a, b) => valueAt(b) - valueAt(a))
    const most = top || (type === "ring" ? 6 : 12)
    if (type === "ring") {
      // Added to a part of the whole, a negative value would hide some of it.
      const gather = (all, name) => {
        if (all.length <= most + 1) return all
        const rest = all.slice(most)
        groups.set(
          `${rest.length} ${name}`,
          rest.flatMap((label) => groups.get(label)),
        )
        return [...all.slice(0, most), `${rest.length} ${name}`]
      }
      const isNegative = (label) => valueAt(label) < 0
      labels = [
        ...gather(
          labels.filter((label) => !isNegative(label)),
          "others",
        ),
        ...gather(labels.filter(isNegative).reverse(), "others below 0"),
      ]
    } else if (type === "bar" && labels.length > most) {
      notes.push(`The first ${most} of ${labels.length.toLocaleString()}.`)
      labels = labels.slice(0, most)
    }
    const chart = { type, labels, format: format(unit, y, calc), notes }
    const colorsFor = (names) => names.map((name) => order.indexOf(name))
    if (type !== "line" || !split) {
      const series = [{ name: y || "Rows", values: labels.map(valueAt) }]
      return { ...chart, series, ...(type === "ring" && { colors: colorsFor(labels) }) }
    }
    const parts = [...groupsOf(list, split)].sort(byFrequency)
    if (parts.length > 6) notes.push(`The 6 most frequent of ${parts.length.toLocaleString()}.`)
    const series = parts.slice(0, 6).map(([name, part]) => {
      const own = groupsOf(part, x, by)
      return { name, values: labels.map((label) => calculate(own.get(label) ?? [], y, calc)) }
    })
    return { ...chart, series, colors: colorsFor(series.map(({ name }) => name)) }
  }

  // ---- the page ----
  const figures = make("dl", { className: "figures" })
  const charts = (spec.charts || []).map((chart) => ({
    chart,
    order: partsOf(chart),
    place: make("div"),
    note: make("p", { className: "soft" }),
  }))
  const table = make("table")
  const count = make("span", { className: "soft" })
  const more = make("button", {
    type: "button",
    textContent: "Show more",
    onclick: () => {
      shownRows += 200
      show()
    },
  })

  function filterFor(name) {
    const { kind, values } = columnOf[name]
    const change = (field) => (event) => {
      chosen[name] = { ...chosen[name], [field]: event.target.value }
      show()
    }
    if (kind === "date") {
      return ["from", "to"].map((field) =>
        make("label", {}, `${name} ${field}`, make("input", { type: "date", onchange: change(field) })),
      )
    }
    const choices = [...new Set(values.filter((value) => value !== null).map(String))].sort((a, b) =>
      a.localeCompare(b, undefined, { numeric: true }),
    )
    const options = choices.map((value) => make("option", { value, textContent: value }))
    return [
      make(
        "label",
        {},
        name,
        make("select", { onchange: change("value") }, make("option", { value: "", textContent: "All" }), ...options),
      ),
    ]
  }

  function show() {
    const list = everyRow.filter(fits)
    figures.replaceChildren(
      ...(spec.figures || []).map(({ label, column, calc, unit }) =>
        make(
          "div",
          {},
          make("dt", { textContent: label }),
          make("dd", { textContent: format(unit, column, calc, 1e6)(calculate(list, column, calc)) }),
        ),
      ),
    )
    for (const { chart, order, place, note } of charts) {
      const drawn = chartOf(chart, list, order)
      drawChart(place, drawn)
      note.textContent = drawn.notes.join(" ")
    }
    showTable(list)
  }

  function showTable(all) {
    const shown = (spec.table || []).map((name) => columnOf[name])
    const words = search.toLowerCase().split(/\s+/).filter(Boolean)
    const list =
      words.length === 0
        ? all
        : all.filter((row) => {
            const text = shown
              .map(({ values }) => values[row] ?? "")
              .join(" ")
              .toLowerCase()
            return words.every((word) => text.includes(word))
          })
    if (sorted) {
      const { values } = columnOf[sorted.name]
      list.sort((a, b) => {
        const [one, other] = [values[a], values[b]]
        if (one === null || other === null) return (one === null) - (other === null)
        return (
          sorted.way *
          (typeof one === "number"
            ? one - other
            : String(one).localeCompare(String(other), undefined, { numeric: true }))
        )
      })
    }
    const head = shown.map(({ name, kind }) =>
      make("th", {
        className: kind === "number" ? "number" : "",
        tabIndex: 0,
        textContent: `${name}${sorted?.name === name ? (sorted.way > 0 ? " ↑" : " ↓") : ""}`,
        onclick: () => {
          sorted = { name, way: sorted?.name === name ? -sorted.way : 1 }
          show()
        },
        onkeydown: (event) => event.key === "Enter" && event.target.click(),
      }),
    )
    const body = list
      .slice(0, shownRows)
      .map((row) =>
        make(
          "tr",
          {},
          ...shown.map(({ kind, values, write }) =>
            make("td", { className: kind === "number" ? "number" : "", textContent: write(values[row]) }),
          ),
        ),
      )
    table.replaceChildren(make("thead", {}, make("tr", {}, ...head)), make("tbody", {}, ...body))
    count.textContent = `${list.length.toLocaleString()} of ${rows.toLocaleString()} rows`
    more.hidden = list.length <= shownRows
  }

  const searchBox = make("input", {
    type: "search",
    placeholder: "Search the rows",
    oninput: (event) => {
      search = event.target.value
      show()
    },
  })
  searchBox.setAttribute("aria-label", "Search the rows")
  document
    .getElementById("dashboard")
    .append(
      make(
        "header",
        {},
        make("h1", { textContent: spec.title || "Dashboard" }),
        make("p", { className: "soft", textContent: spec.subtitle || "" }),
      ),
      make(
        "form",
        { className: "filters", onsubmit: (event) => event.preventDefault() },
        ...(spec.filters || []).flatMap(filterFor),
      ),
      figures,
      make(
        "div",
        { className: "charts" },
        ...charts.map(({ chart, place, note }) =>
          make("section", {}, make("h2", { textContent: chart.title || chart.x }), place, note),
        ),
      ),
      ...(spec.table?.length
        ? [
            make(
              "section",
              { className: "rows" },
              make("div", { className: "tools" }, searchBox, count),
              make("div", { className: "scroll" }, table),
              more,
            ),
          ]
        : []),
      make("p", { className: "soft", textContent: spec.source ? `Source: ${spec.source}` : "" }),
    )
  show()
})()
