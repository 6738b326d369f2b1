import { assert, test } from "vitest"
import { rewriteVendoredCdnImports } from "./threeImports.ts"

const own = "pmr-doc://lib/three"
const cases: readonly [address: string, rewritten?: string][] = [
  ["https://unpkg.com/three", `${own}/three.module.min.js`],
  ["https://unpkg.com/three?module", `${own}/three.module.min.js?module`],
  ["https://cdn.jsdelivr.net/npm/three@0.150/build/three.min.js", `${own}/three.module.min.js`],
  ["https://unpkg.com/three@0.158.0/examples/jsm/", `${own}/addons/`],
  ["https://esm.sh/three@0.158.0/examples/jsm/controls/OrbitControls.js", `${own}/addons/controls/OrbitControls.js`],
  ["https://unpkg.com/three@0.158.0/examples/jsm/loaders/GLTFLoader.js"],
  ["https://unpkg.com/three@0.158.0/addons/controls/OrbitControls.js"],
  ["https://unpkg.com/three-mesh-bvh@1/x.js"],
  ["https://example.org/three/build/three.js"],
]
test.each(cases)("%s", (address, rewritten = address) => {
  const html = (url: string) => `<script type="importmap">{"imports":{"three":"${url}"}}</script>`
  assert.equal(rewriteVendoredCdnImports(html(address)), html(rewritten))
})
