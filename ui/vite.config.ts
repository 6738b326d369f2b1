import tailwindcss from "@tailwindcss/vite"
import react from "@vitejs/plugin-react"
import { defineConfig, type Rolldown } from "vite"
import { scriptText } from "../tools/scriptText.mjs"

// Each request is a trip to the host, so what every start loads comes in few pieces. The first two are read side by side.
const firstPieces: Rolldown.CodeSplittingGroup[] = [
  { name: "libraries", test: /node_modules/, tags: ["$initial"] },
  { name: "page", tags: ["$initial"] },
  { name: "transcript", test: /chat.shownContent\.ts/ },
]

export default defineConfig({
  root: import.meta.dirname,
  base: "./",
  plugins: [scriptText(), react(), tailwindcss()],
  build: {
    target: "chrome120",
    outDir: "../dist/ui",
    emptyOutDir: true,
    rolldownOptions: { output: { codeSplitting: { groups: firstPieces } } },
  },
  server: {
    host: "127.0.0.1",
    port: 5173,
    strictPort: true,
    // The page keeps its own secure address; only the socket for changes goes to this server directly.
    hmr: { protocol: "ws", host: "127.0.0.1", clientPort: 5173 },
  },
})
