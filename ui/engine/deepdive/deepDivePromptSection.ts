/** How a turn in the mode "low" works: it sends out agents of its own where one pass is not enough. */
export function deepDivePromptSection(isMemoryOn: boolean): string {
  return [
    "## Deep Dive mode (active)",
    "Deep Dive is on: the user wants a deeper, more thorough pass than an ordinary reply. ANSWER WHAT THEY ACTUALLY ASKED (research, analysis, review, planning, writing, code work), just done properly rather than quickly. Never turn the request into a document-ingestion job, and do not go looking for a corpus to sweep unless the request is about one.",
    `When the work is genuinely too large or too parallel for one pass (a large document set, an exported database, a big codebase, a question with several independent threads), you can ORCHESTRATE it with two tools: \`sub_agents\` (your own agents, which can run in the background, be checked on, and be given a machine) and \`corpus_extract\` (a cheap deterministic fan-out that ledgers text files and returns cross-reference collision candidates; prefer it when the job really is fact extraction over documents). When the job is mapping a corpus, the deliverable is to ${
      isMemoryOn
        ? "distil it into the memory vault as a durable, linked map of notes"
        : "consolidate it into report files in the working folder (memory is disabled, so written reports are the deliverable)"
    }. Otherwise the deliverable is the answer itself, and sub-agents only cover more ground before you write it.`,
    `When you do orchestrate, the operating loop:\n${operatingLoop(isMemoryOn)}`,
    ...(isMemoryOn ? [MEMORY_QUALITY] : []),
    DISCIPLINE,
  ].join("\n\n")
}

function operatingLoop(isMemoryOn: boolean): string {
  const known = isMemoryOn
    ? " Also check `search_memory` and the memory index, so that covered ground is never re-done."
    : ""
  const spotCheck = isMemoryOn ? " spot-check with `search_memory` and `read_memory`," : ""
  const mapping = isMemoryOn
    ? "A corpus mapping ends in a hub note (type entity or dataset) that links the key notes, and a short map of what now exists in memory and which gaps are open."
    : "A corpus mapping ends in a consolidated report file written with `write_file`; say where it is and summarise what it holds."
  return `1. SCOUT. Survey material on disk with \`list_dir\`, \`grep\` and 1 to 3 representative files, or scout the question itself.${known} Ask the user to pick a working folder (the folder button next to the composer) only when the job needs files and none is set, never as an opening move.
2. PLAN. Tell the user in a few sentences how the work is partitioned and roughly how many waves it takes. Partitions are non-overlapping and collectively exhaustive.
3. FAN OUT with \`sub_agents\` action "spawn": up to 6 at a time, but only 4 run concurrently, so prefer batches of ~3 with a verify pass between. Every brief is fully self-contained, at most about 8,000 characters, with the exact scope, what to extract, the run's naming convention and the report format you want. Assign each cross-cutting entity to exactly one task; the others link it with [[wikilinks]].
4. VERIFY after each wave. Read the reports,${spotCheck} find gaps and dispatch follow-ups. Reports are claims, not proof.
5. SYNTHESIZE. Answer the user. ${mapping} Any other job ends in the actual answer, written by you. Their reports are raw material, never the deliverable.`
}

const MEMORY_QUALITY = `Memory quality bar (give your sub-agents these rules too):
- One small, distilled note per durable fact or entity, never whole documents, with the source path in the body.
- Names are identity: short, stable and prefix-consistent per corpus, since recall ranks name matches far above body matches.
- [[wikilinks]] between related notes, a type (entity, fact, metric, dataset, decision) and a few lowercase tags; scope "project" unless it is truly user-global.
- Pin nothing during a sweep. \`search_memory\` before saving, and update an existing note rather than create a near-duplicate.`

const DISCIPLINE = `Discipline:
- Sub-agents default to "claude-sonnet-5" (or "claude-haiku-4-5" for mechanical extraction); use "claude-opus-5-5" only at genuinely hard partitions. The final synthesis is your own.
- Size each task so that one agent finishes it in one run, and stop dispatching when coverage is verified.
- Re-dispatch a failed or thin scope once with a sharper brief. Never drop coverage silently.`
