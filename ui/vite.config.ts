import tailwindcss from "@tailwindcss/vite"
import react from "@vitejs/plugin-react"
import { defineConfig } from "vite"
import { scriptText } from "../tools/scriptText.mjs"

export default defineConfig({
  root: import.meta.dirname,
  base: "./",
  plugins: [scriptText(), react(), tailwindcss()],
  build: { target: "chrome120", outDir: "../dist/ui", emptyOutDir: true },
  server: {
    host: "127.0.0.1",
    port: 5173,
    strictPort: true,
    // The page keeps its own secure address; only the socket for changes goes to this server directly.
    hmr: { protocol: "ws", host: "127.0.0.1", clientPort: 5173 },
  },
})
