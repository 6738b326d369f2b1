/** Shown by the replies of a page that runs without the application. */
export const sampleCards = `// title: Plans at a glance
import { motion } from "framer-motion"
import { Check } from "lucide-react"

const plans = [
  { title: "Draft", figure: "1 day", lines: ["Outline", "First figures", "Open questions"] },
  { title: "Review", figure: "3 days", lines: ["Sources checked", "Comments answered", "Charts final"] },
  { title: "Launch", figure: "1 week", lines: ["Sign-off", "Published", "Follow-up planned"] },
]

export default function App() {
  return (
    <div style={{ display: "grid", gridTemplateColumns: "repeat(3, 1fr)", gap: 14, padding: 18, background: "#101216" }}>
      {plans.map((plan, index) => (
        <motion.section
          key={plan.title}
          initial={{ opacity: 0, y: 14 }}
          animate={{ opacity: 1, y: 0 }}
          transition={{ delay: index * 0.08 }}
          style={{
            padding: 18,
            borderRadius: 14,
            color: "#E8EAED",
            background: index === 1 ? "#1D2533" : "#171A20",
            border: "1px solid " + (index === 1 ? "#7AA2F7" : "#262A33"),
          }}
        >
          <div style={{ fontSize: 13, color: "#9AA0A6" }}>{plan.title}</div>
          <div style={{ fontSize: 30, fontWeight: 600, margin: "6px 0 14px" }}>{plan.figure}</div>
          {plan.lines.map((line) => (
            <div key={line} style={{ display: "flex", gap: 8, alignItems: "center", fontSize: 13, padding: "4px 0" }}>
              <Check size={14} color="#6AD4A3" />
              {line}
            </div>
          ))}
        </motion.section>
      ))}
    </div>
  )
}`

export const sampleChart = `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>Live engagement</title>
<style>
  html, body { height: 100%; margin: 0 }
  body { display: flex; flex-direction: column; gap: 14px; padding: 20px; box-sizing: border-box; background: #101216; color: #E8EAED; font: 14px system-ui, sans-serif }
  header { display: flex; align-items: center; gap: 10px; font-size: 17px; font-weight: 600 }
  header svg { width: 18px; fill: #7AA2F7 }
  main { flex: 1; min-height: 200px; border: 1px solid #262A33; border-radius: 14px; background: #171A20; overflow: hidden }
  canvas { display: block; width: 100%; height: 100% }
</style>
</head>
<body>
<header><svg viewBox="0 0 24 24"><path d="M12 0c1 8 3 11 12 12-9 1-11 4-12 12-1-8-3-11-12-12 9-1 11-4 12-12z"/></svg>Live engagement</header>
<main><canvas></canvas></main>
<script>
  const days = ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"]
  const values = [18, 27, 22, 35, 41, 30, 47]
  const margin = { left: 36, right: 14, top: 12, bottom: 26 }
  const card = document.querySelector("main")
  const canvas = document.querySelector("canvas")

  function draw() {
    const width = Math.max(120, card.clientWidth)
    const height = Math.max(80, card.clientHeight)
    const ratio = window.devicePixelRatio || 1
    canvas.width = width * ratio
    canvas.height = height * ratio
    const pen = canvas.getContext("2d")
    pen.scale(ratio, ratio)
    const x = (index) => margin.left + (index * (width - margin.left - margin.right)) / (values.length - 1)
    const y = (value) => height - margin.bottom - (value * (height - margin.top - margin.bottom)) / 60
    pen.font = "11px system-ui, sans-serif"
    pen.textAlign = "right"
    for (const level of [0, 20, 40, 60]) {
      pen.strokeStyle = "#262A33"
      pen.beginPath()
      pen.moveTo(margin.left, y(level))
      pen.lineTo(width - margin.right, y(level))
      pen.stroke()
      pen.fillStyle = "#9AA0A6"
      pen.fillText(level, margin.left - 8, y(level) + 4)
    }
    const line = new Path2D()
    values.forEach((value, index) => line.lineTo(x(index), y(value)))
    const area = new Path2D(line)
    area.lineTo(x(values.length - 1), y(0))
    area.lineTo(x(0), y(0))
    pen.fillStyle = "rgb(122 162 247 / 0.16)"
    pen.fill(area)
    pen.strokeStyle = "#7AA2F7"
    pen.lineWidth = 2
    pen.stroke(line)
    pen.textAlign = "center"
    values.forEach((value, index) => {
      pen.fillStyle = "#7AA2F7"
      pen.beginPath()
      pen.arc(x(index), y(value), 3.5, 0, 7)
      pen.fill()
      pen.fillStyle = "#9AA0A6"
      pen.fillText(days[index], x(index), height - 8)
    })
  }
  new ResizeObserver(draw).observe(card)
</script>
</body>
</html>`
