/** Documents as models write them. */

export const dashboard = `<!doctype html><html><head><title>Sales</title><style>
body { margin: 0; padding: 32px; background: #f4f6fa; color: #1b2333; font-family: sans-serif }
.kpis { display: grid; grid-template-columns: repeat(3, 1fr); gap: 16px }
.card { padding: 20px; border-radius: 12px; background: #fff } .card b { display: block; font-size: 28px }
svg { width: 100% }
</style></head><body><h1>Sales</h1><div class="kpis"></div><div class="card"><svg viewBox="0 0 800 240"></svg></div><script>
const kpis = { Revenue: "412k", Orders: "1,204", Returns: "2.1 %" }
document.querySelector(".kpis").innerHTML =
  Object.entries(kpis).map(([name, value]) => '<div class="card">' + name + "<b>" + value + "</b></div>").join("")
document.querySelector("svg").innerHTML = [12, 19, 8, 24, 30, 22, 28]
  .map((value, i) => '<rect x="' + (i * 112 + 10) + '" y="' + (240 - value * 7) + '" width="80" height="' + value * 7 + '" fill="#4f7cff"/>')
  .join("")
</script></body></html>`

/** Written for a public network; the application has the library itself. */
export const scene = `<!doctype html><html><head><title>Scene</title><style>body { margin: 0; background: #101218 }</style>
<script type="importmap">{ "imports": {
  "three": "https://unpkg.com/three@0.158.0/build/three.module.js",
  "three/addons/": "https://unpkg.com/three@0.158.0/examples/jsm/"
} }</script></head><body><script type="module">
import * as THREE from "three"
import { OrbitControls } from "three/addons/controls/OrbitControls.js"
const renderer = new THREE.WebGLRenderer()
renderer.setSize(innerWidth, innerHeight)
document.body.append(renderer.domElement)
const camera = new THREE.PerspectiveCamera(50, innerWidth / innerHeight, 0.1, 100)
camera.position.z = 5
new OrbitControls(camera, renderer.domElement)
const scene = new THREE.Scene()
const light = new THREE.DirectionalLight(0xffffff, 3)
light.position.set(2, 3, 4)
const knot = new THREE.TorusKnotGeometry(1, 0.35, 128, 24)
scene.add(light, new THREE.Mesh(knot, new THREE.MeshStandardMaterial({ color: 0x34d399 })))
renderer.setAnimationLoop(() => renderer.render(scene, camera))
</script></body></html>`

export const report = `# Report

Some *text* with \`code\`, and what the table says.

| Month | Orders |
|---|---|
| May | 1,204 |
| June | 998 |

> A quote

\`\`\`js
const orders = 2202
\`\`\`
`

export const chartComponent = `import { useState } from "react"
import { Bar, BarChart, CartesianGrid, XAxis, YAxis } from "recharts"
import { TrendingUp } from "lucide-react"
import { motion } from "framer-motion"

export default function App({ data }) {
  const [count, setCount] = useState(0)
  const rows = data.months.map((value, index) => ({ month: index + 1, value }))
  return (
    <div className="space-y-4 p-6">
      <motion.h1 animate={{ opacity: 1 }} className="flex items-center gap-2 text-2xl font-semibold">
        <TrendingUp className="text-emerald-400" /> Revenue {data.year}
      </motion.h1>
      <div className="rounded-xl bg-slate-800 p-4">
        <BarChart width={660} height={240} data={rows}>
          <CartesianGrid stroke="#334155" />
          <XAxis dataKey="month" />
          <YAxis />
          <Bar dataKey="value" fill="#34d399" isAnimationActive={false} />
        </BarChart>
      </div>
      <button className="rounded-lg bg-emerald-600 px-4 py-2" onClick={() => setCount(count + 1)}>Pressed {count}</button>
    </div>
  )
}
`
