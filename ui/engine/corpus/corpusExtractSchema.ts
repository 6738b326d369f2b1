import { list, text, toolSchema } from "../../../common/tools/schema.ts"

export const corpusExtractSchema = toolSchema(
  "corpus_extract",
  "Fan out parallel extractor agents over a document corpus and get back one merged CROSS-REFERENCE LEDGER. Each extractor reads one chunk of one file and returns structured rows: every date, money amount, percentage, quantity, defined term, party name, and claim made about another document, each with an exact file:line citation and a verbatim quote. Pelmora merges the rows DETERMINISTICALLY (no model in the merge), sorts them by entity and returns COLLISION CANDIDATES first, followed by the full sorted ledger. Use it when the corpus is too large to read directly. Candidates are leads, not findings: value normalisation can flag benign wording differences and miss conflicts that are phrased differently, so you MUST read the cited spans of every candidate yourself (`read_file` at each location) before you report any of them.",
  {
    paths: list(
      text(),
      "Files or folders to extract from, relative to the working folder; omitted: the whole working folder. Folders are expanded recursively (.md/.txt/.markdown files only, up to 400 files); files listed by name are taken as they are.",
    ),
    instruction: text(
      'Extra extraction focus appended to every extractor\'s brief, e.g. "also ledger every obligation that has a deadline".',
    ),
    model: text(
      'Extractor model id. Default "anthropic/claude-haiku-4.5" (cheap mechanical extraction); an id that is not found falls back to the default.',
    ),
  },
)
