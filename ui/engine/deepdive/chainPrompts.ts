/** What all rounds of a chain have in common. */
export interface ChainMaterial {
  readonly request: string
  /** With a word on what is missing there; "" when there are none. */
  readonly documents: string
  /** "" without one. */
  readonly folder: string
}

export interface RoundPrompt {
  readonly system: string
  readonly user: string
}

export function researcherPrompt({ documents, folder }: ChainMaterial, isOnlyRound: boolean): string {
  const opening = isOnlyRound
    ? "You are an expert doing one deep, complete pass on the request below. "
    : "You are the first stage of a three-stage chain — the researcher. Do the whole job a careful expert would do in a single pass. "
  return `${opening}Answer the request on its own terms: research, analyse, review, plan, design or write, as asked. Depth is the instruction; the subject is whatever they asked about. ${evidenceRule(documents)}${referenceNote(documents, folder)}`
}

export function researchRequest({ request, documents }: ChainMaterial): string {
  const brevity = brevityLine(documents)
  return documents
    ? `${request}\n\n[The .md and .txt documents of the working folder follow inline. ${brevity}]\n\n${documents}`
    : `${request}\n\n[${brevity}]`
}

export function verifierPrompt({ documents, folder }: ChainMaterial): string {
  return `You are the second stage of a three-stage chain. The first stage produced the draft below in answer to the request. You have two jobs, in order: (1) VERIFY every substantive claim, and (2) HUNT for what the first stage missed. A fabricated verdict is as serious as a fabricated claim. ${evidenceRule(documents)}${referenceNote(documents, folder)}`
}

export function verifyRequest({ request, documents }: ChainMaterial, draft: string): string {
  const conflicts = documents
    ? "cross-document conflicts (agreements against each other and against registers, logs, correspondence or certifications), policy violations, false statements, impossible dates, arithmetic errors, and chains where one document's defect feeds another's conclusion; say so when a candidate turned out to be resolved by another document. Also look for "
    : "look for "
  return lines(
    "STEP 1 — VERIFY.",
    "Give every substantive claim of the draft a one-line verdict: CONFIRMED (correct as written), MODIFIED (right idea, wrong details; restate it correctly) or REJECTED (not supported). Check every MODIFIED or REJECTED verdict a second time, keep it only if the second check agrees, and quote or name its decisive evidence.",
    "",
    "STEP 2 — HUNT FOR MISSES.",
    `Go back over the material for what the first stage did NOT cover: ${conflicts}load-bearing claims left unexamined, alternatives never considered, omitted facts or constraints, weak links, and anything the request asked for that the draft skipped. Report each as an ADDITIONAL item.`,
    "",
    `${brevityLine(documents)} Verdicts: one line each plus the decisive evidence where required.`,
    "",
    "The original request (for scope and format):",
    quoted(request),
    "",
    "## DRAFT (first stage)",
    draft || "(the first stage produced nothing)",
    ...documentsSection(documents),
  )
}

export function judgePrompt({ documents, folder }: ChainMaterial): string {
  return `You are the third and final stage of a three-stage chain. Strictly review what the first two stages did, then write the final answer and nothing more, from the draft and the verdicts and additions. Stay strictly bound to the evidence. ${evidenceRule(documents)}${referenceNote(documents, folder)}`
}

export function judgeRequest({ request, documents }: ChainMaterial, draft: string, verdicts: string): string {
  return lines(
    "Do this, in order:",
    "1. For every item of the draft, decide whether its verdict was itself correct. Re-check every REJECTED and MODIFIED verdict, REINSTATE anything wrongly rejected and undo any wrong modification.",
    "2. Verify each ADDITIONAL item and keep only those that the evidence supports.",
    "3. Write the FINAL answer to the user, in exactly the form the request calls for. Do not force it into a list of findings unless they want one; a review gives the surviving findings numbered, with source and severity, then the chains end to end. Restate everything in full and never refer back to the stages or their numbering. Carry over nothing that failed, and add something new only when verifying forces it.",
    "",
    brevityLine(documents),
    "",
    "The original request:",
    quoted(request),
    "",
    "## DRAFT (first stage)",
    draft || "(the first stage produced nothing)",
    "",
    "## SECOND STAGE — VERDICTS AND ADDITIONS",
    verdicts || "(the second stage produced nothing)",
    ...documentsSection(documents),
  )
}

function evidenceRule(documents: string): string {
  return documents
    ? "The inline document set is your primary evidence: every claim about it rests strictly on that text. Never invent a quote, figure or citation. Check an apparent conflict against the whole set before you report it, since some are resolved by another document. Where the request reaches beyond the documents, answer from your own knowledge and say which part rests on what."
    : "No documents were supplied, so this runs on your own knowledge and reasoning. Never invent sources, quotes, figures, or citations; where something is genuinely uncertain, or would need a source you do not have, say so plainly instead of filling the gap."
}

function brevityLine(documents: string): string {
  return documents
    ? "Keep the report tight: at most two lines per finding, cite documents by filename and section, no long quotes."
    : "Keep it tight and substantive: lead with the answer, no filler, no restating the request back."
}

const referenceNote = (documents: string, folder: string) =>
  documents && folder
    ? ` (Reference only: the documents live in ${folder}, which you cannot open. Work with what is inline.)`
    : ""

const documentsSection = (documents: string) => (documents ? ["", "## THE DOCUMENTS", documents] : [])
const quoted = (request: string) => `"""\n${request}\n"""`
const lines = (...texts: readonly string[]) => texts.join("\n")
