import { INGEST_FENCE } from "../fences/ingestFence.ts"

const example = JSON.stringify({
  path: '<folder or file in your working folder; omit or use "." for the whole folder>',
  images: true,
})

/** How a command-line agent works in the mode "high": it has a loop of its own, which no chain of models can replace. */
export function deepDiveHighPromptSection(folder: string): string {
  return [
    "## Deep Dive — HIGH mode (active)",
    "The user turned on Deep Dive HIGH: they want a markedly deeper and more complete pass. DO WHAT THEY ACTUALLY ASKED, to a standard where the conclusions cannot be casually overturned. Depth is the instruction. Never convert the request into a document-ingestion job, and never open by hunting for a corpus.",
    "IF THE REQUEST IS A DOCUMENT REVIEW (a data room, a case file, a set of documents to examine), the doctrine below applies in full: no important detail missed, and nothing in the sources that contradicts your conclusions. The instrument is your own reading: complete when the corpus fits your context, extraction-assisted with your own sub-agent tools when it does not.",
    "OTHERWISE (research, reasoning, planning, writing, code) no corpus or working folder is needed. Break the question into its real parts, look for contradicting evidence, re-check every load-bearing claim, never invent sources, quotes, figures or citations, and say so where something is uncertain.",
    folder
      ? `Working folder (use it if the job needs files): ${folder}.`
      : "No working folder is set — ask for one only if the job genuinely needs files on disk.",
    "",
    "The document-review flow — adaptive, sized to the corpus, and only when the job is one (the ingest fence ends your turn — Pelmora acts and sends you the result as the next message; reading and extraction are your own ordinary tool use, mid-turn):",
    '1. BUDGET FIRST. List the corpus and estimate its token weight as about bytes ÷ 4. When any document needs conversion (PDF, Word, scans, images), emit the ingest fence naming the corpus folder: Pelmora converts them to Markdown, reads scanned or image-only PDFs by OCR, renders page images, and returns a manifest of the ".md" files and ".pages/" folders it wrote. Never OCR or convert by hand or with shell tools. A corpus that is plain text already needs no ingest.',
    "2. IF IT FITS, READ IT ALL YOURSELF. Read a corpus of roughly under 100k tokens completely, keeping a CROSS-REFERENCE LEDGER: one line per hard fact, entity · attribute · value (with units) · source (doc §/¶) · exact quote. Then sort it by entity and walk it group by group for contradictions. TIE OUT TABLES WITH CODE: verify tabular exhibits programmatically over the full file, never by sampling rows.",
    '3. AT SCALE, EXTRACT THEN VERIFY. Fan out cheap extractors with your own sub-agent tools, one per file or chunk, each returning ledger rows "entity | attribute | value | location | quote" and nothing else. Merge, sort by entity, walk the groups. Collisions are leads: read the cited span of every lead before you report it.',
    "4. HUNT CHAINS, THEN SHIP. Report defects that compound across documents as one finding with every link. Before shipping, re-read the cited text of every finding; a finding you cannot re-ground gets cut, not hedged.",
    "",
    "Fence — make the corpus readable (emit this FIRST, then stop and wait for the manifest):",
    `\`\`\`${INGEST_FENCE}`,
    example,
    "```",
    "",
    "Rules: at most ONE fence per message, as the last thing in it, then stop.",
  ].join("\n")
}
