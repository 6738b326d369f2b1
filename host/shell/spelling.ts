import type { Spelling } from "./shell.ts"

const OFFERED =
  "af bg ca cs cy da de de-DE el en en-AU en-CA en-GB en-US es es-419 es-AR es-ES es-MX es-US et fa fo fr fr-FR gl he " +
  "hi hr hu hy id it it-IT ko lt lv nb nl pl pt pt-BR pt-PT ro ru sh sk sl sq sr sv ta tg tr uk vi"

export interface ChosenSpelling extends Spelling {
  readonly language: string
}

/** The browser reads its language when it starts. */
export function createSpelling(): ChosenSpelling {
  let language = "en-US"
  return {
    get language() {
      return language
    },
    offered: () => OFFERED.split(" "),
    use(chosen) {
      language = chosen
    },
  }
}
