// Charts for a page that stands alone: drawChart(place, { type, labels, series, format, colors }).
//
//   type    "bar" (one row a label), "line" (a course over the labels) or "ring" (shares of a whole)
//   labels  texts, in the order in which they are drawn
//   series  [{ name, values }], with one value a label; null where there is none
//   format  turns a value into text; for the marks of an axis its second argument is true
//   colors  numbers by which the lines, or the parts of a ring, keep their colours; with them a single line has a legend
//
// Colours and fonts come from the page: --ink, --soft, --line, --accent. The chart follows the width of its place.
;(() => {
  const SVG = "http://www.w3.org/2000/svg"
  const COLORS = ["var(--accent, #2f6fed)", "#e0823d", "#3c9d78", "#b0568f", "#8a7ad1", "#b7973a", "#5b93a8", "#8b8f98"]
  const ROW = 34
  const drawers = { bar, line, ring }
  const redraw = new WeakMap()
  const widths = new ResizeObserver((entries) => {
    for (const { target } of entries) redraw.get(target)?.()
  })

  window.drawChart = (place, chart) => {
    const draw = () => {
      const width = Math.max(260, place.clientWidth)
      if (place.drawn === chart && place.drawnWidth === width) return
      place.drawn = chart
      place.drawnWidth = width
      const isEmpty = !chart.series.some(({ values }) => values.some((value) => value !== null))
      place.replaceChildren(...(isEmpty ? [emptyNote()] : drawers[chart.type]({ format: String, ...chart }, width)))
    }
    if (!redraw.has(place)) widths.observe(place)
    redraw.set(place, draw)
    draw()
  }

  /** One for each number, and no two alike while there are enough. Without a number, -1, it is grey. */
  function colorsOf(numbers) {
    const colors = []
    const inOrder = [...numbers.entries()].sort((one, other) => one[1] - other[1])
    for (const [index, number] of inOrder) {
      const wanted = [...COLORS.slice(number % COLORS.length), ...COLORS]
      colors[index] = wanted.find((color) => !colors.includes(color)) ?? wanted[0]
    }
    return colors
  }

  function bar({ labels, series: [{ values }], format }, width) {
    const most = Math.max(...values, 0)
    const least = Math.min(...values, 0)
    const longest = Math.max(...labels.map((label) => label.length))
    const left = Math.min(longest * 7.5 + 20, width * 0.36)
    const room = width - left - 96
    const at = (value) => left + ((value - least) / (most - least || 1)) * room
    const svg = canvas(
      width,
      labels.length * ROW,
      labels.map((label, i) => `${label}: ${format(values[i])}`),
    )
    labels.forEach((label, i) => {
      const value = values[i] ?? 0
      const [from, to] = [at(Math.min(0, value)), at(Math.max(0, value))]
      const middle = i * ROW + ROW / 2
      add(
        svg,
        "text",
        { x: left - 12, y: middle, "text-anchor": "end", "dominant-baseline": "central" },
        cut(label, left / 7.5),
      )
      add(svg, "rect", { x: from, y: middle - 9, width: Math.max(1, to - from), height: 18, rx: 3, fill: COLORS[0] })
      add(svg, "text", { x: to + 8, y: middle, "dominant-baseline": "central", class: "value" }, format(values[i]))
    })
    return [svg]
  }

  function line({ labels, series, format, colors }, width) {
    const height = 260
    // Half of the last label stands beside the last point.
    const beside = Math.max(...labels.map((label) => label.length)) * 3.8
    const [left, right, top, bottom] = [62, Math.min(44, Math.max(16, beside)), 12, 28]
    const all = series.flatMap(({ values }) => values.filter((value) => value !== null))
    const ticks = niceTicks(Math.min(0, ...all), Math.max(0, ...all))
    const x = (i) => left + (labels.length > 1 ? i / (labels.length - 1) : 0.5) * (width - left - right)
    const y = (value) => top + (1 - (value - ticks[0]) / (ticks.at(-1) - ticks[0])) * (height - top - bottom)
    const svg = canvas(
      width,
      height,
      series.map(({ name }) => name),
    )
    for (const tick of ticks) {
      add(svg, "line", { x1: left, x2: width - right, y1: y(tick), y2: y(tick), stroke: "var(--line, #ddd)" })
      add(
        svg,
        "text",
        { x: left - 10, y: y(tick), "text-anchor": "end", "dominant-baseline": "central" },
        format(tick, true),
      )
    }
    const step = Math.ceil(labels.length / Math.max(2, Math.floor((width - left) / 74)))
    labels.forEach((label, i) => {
      if (i % step === 0) add(svg, "text", { x: x(i), y: height - 8, "text-anchor": "middle" }, label)
    })
    const lineColors = colorsOf(colors ?? [...series.keys()])
    series.forEach(({ name, values }, index) => {
      const color = lineColors[index]
      const points = values.flatMap((value, i) => (value === null ? [] : [[x(i), y(value), i]]))
      // Where there is no value, the line has a gap.
      const path = points
        .map(([px, py, i]) => `${(values[i - 1] ?? null) === null ? "M" : "L"}${px.toFixed(1)} ${py.toFixed(1)}`)
        .join("")
      add(svg, "path", { d: path, fill: "none", stroke: color, "stroke-width": 2.5, "stroke-linejoin": "round" })
      for (const [px, py, i] of points) {
        const dot = add(svg, "circle", { cx: px, cy: py, r: points.length > 40 ? 2 : 3.5, fill: color })
        add(dot, "title", {}, `${labels[i]}${series.length > 1 ? `, ${name}` : ""}: ${format(values[i])}`)
      }
    })
    return series.length > 1 || colors ? [svg, legend(series, lineColors)] : [svg]
  }

  function ring({ labels, series: [{ values }], format, colors }, width) {
    const total = values.reduce((sum, value) => sum + Math.max(0, value ?? 0), 0) || 1
    const size = Math.min(220, width)
    const radius = size / 2 - 18
    const length = 2 * Math.PI * radius
    const svg = canvas(
      size,
      size,
      labels.map((label, i) => `${label}: ${format(values[i])}`),
    )
    const partColors = colorsOf(colors ?? [...labels.keys()])
    let before = 0
    values.forEach((value, i) => {
      const share = Math.max(0, value ?? 0) / total
      const arc = add(svg, "circle", {
        cx: size / 2,
        cy: size / 2,
        r: radius,
        fill: "none",
        stroke: partColors[i],
        "stroke-width": 30,
        "stroke-dasharray": `${Math.max(0, share * length - 2)} ${length}`,
        "stroke-dashoffset": -before * length,
        transform: `rotate(-90 ${size / 2} ${size / 2})`,
      })
      add(arc, "title", {}, `${labels[i]}: ${format(value)}`)
      before += share
    })
    const shares = values.map((value) =>
      value < 0 ? `(${format(value)}, not in the ring)` : `${Math.round(((value ?? 0) / total) * 100)} %`,
    )
    return [
      svg,
      legend(
        labels.map((name, i) => ({ name, value: shares[i] })),
        partColors,
      ),
    ]
  }

  // ---- parts ----

  function canvas(width, height, description) {
    const svg = document.createElementNS(SVG, "svg")
    for (const [name, value] of Object.entries({ width, height, viewBox: `0 0 ${width} ${height}`, role: "img" })) {
      svg.setAttribute(name, value)
    }
    svg.setAttribute("aria-label", description.join("; "))
    return svg
  }

  function add(parent, name, attributes, text) {
    const element = document.createElementNS(SVG, name)
    for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, value)
    if (text !== undefined) element.textContent = text
    parent.append(element)
    return element
  }

  function legend(entries, colors) {
    const list = document.createElement("ul")
    list.className = "legend"
    entries.forEach(({ name, value = "" }, i) => {
      const mark = document.createElement("i")
      mark.style.background = colors[i]
      const item = document.createElement("li")
      item.append(mark, `${name} ${value}`.trim())
      list.append(item)
    })
    return list
  }

  function emptyNote() {
    const note = document.createElement("p")
    note.className = "empty"
    note.textContent = "Nothing fits these filters."
    return note
  }

  const cut = (text, length) => (text.length > length ? `${text.slice(0, Math.max(1, length - 1))}…` : text)

  /** Four to seven round values that enclose both. */
  function niceTicks(least, most) {
    const rough = (most - least || 1) / 5
    const power = 10 ** Math.floor(Math.log10(rough))
    const step = [1, 2, 2.5, 5, 10].find((factor) => factor * power >= rough) * power
    const first = Math.floor(least / step)
    const last = Math.max(first + 1, Math.ceil(most / step))
    return Array.from({ length: last - first + 1 }, (_, i) => Number(((first + i) * step).toPrecision(12)))
  }
})()
