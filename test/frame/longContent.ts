import { type App, store } from "../app.ts"

export const longTitle = "Quarterly reconciliation of the Liechtenstein and Swiss bank statements, second draft"

/** Prose, a table and a line of code, none of which fits into a narrow pane. */
export const wideText = `The statements differ in three places, which the table lists together with the bank that sent them.

| Bank | Account | Separator | Encoding | Booked on | Difference |
|---|---|---|---|---|--:|
| Landesbank_Liechtenstein | LI21088100002324013AA | apostrophe | Windows-1252 | 2026-03-31 | 1'204.50 |

\`\`\`ts
const amounts = statements.flatMap((statement) => statement.rows).map((row) => parseAmount(row.amount, separators))
\`\`\``

export const longWorkflow = {
  id: "digest",
  name: longTitle,
  steps: [
    { id: "a", type: "llm", title: "Critics", instructions: "Read about {{input}}", requiresApproval: true },
    { id: "b", type: "llm", title: longTitle, instructions: "Shorten {{previous}}" },
  ],
}

export async function setTextSize(app: App, fontScale: number): Promise<void> {
  await app.page(`${store}.patchSettings({ fontScale: ${fontScale} })`)
}
