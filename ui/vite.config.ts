import tailwindcss from "@tailwindcss/vite"
import react from "@vitejs/plugin-react"
import { defineConfig } from "vite"

export default defineConfig({
  root: import.meta.dirname,
  base: "./",
  plugins: [react(), tailwindcss()],
  build: { target: "chrome120", outDir: "../dist/ui", emptyOutDir: true },
  server: {
    host: "127.0.0.1",
    port: 5173,
    strictPort: true,
    // The page keeps its own secure address; only the socket for changes goes to this server directly.
    hmr: { protocol: "ws", host: "127.0.0.1", clientPort: 5173 },
  },
})
