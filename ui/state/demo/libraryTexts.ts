export const sampleProjectBrief = `# Project Brief: the customer portal

**Status:** in planning

## Summary

Customers write to support for things that they could do themselves. The portal lets them see their invoices, change their plan and manage their team in one place.

## Goals

- Halve the tickets about billing.
- Let a customer add a colleague in under a minute.
- Work as well on a phone as on a desktop.

## Timeline

| Phase | Weeks | Result |
| --- | --- | --- |
| Discovery | 1 to 2 | Ten interviews, and the tasks that matter most |
| Design | 3 to 5 | A prototype that customers have tried |
| Build | 6 to 11 | Invoices, plans and teams |
| Launch | 12 | Open to everybody |

## Open questions

- May every member of a team see its invoices?
- Do we move old invoices over, or only those of this year?

## Notes

The prototype starts with:

\`\`\`sh
npm run dev
\`\`\`

*Ask the assistant in the dock to edit this brief for you.*
`

export const meetingNotes = `# Weekly planning

## Decided

- Invoices come first, teams after them.
- The old billing page stays until the launch.

## Next steps

1. Design shows the prototype on Thursday.
2. Support lists its ten most common questions.
`

export const launchChecklist = `# Launch checklist

- [x] Load test with a year of invoices
- [x] Review of the texts
- [ ] Help articles
- [ ] Announcement to customers
- [ ] A plan for going back
`

const page = (title: string, lead: string, cards: readonly (readonly [string, string, string])[]) => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${title}</title>
<style>
  body { margin: 0; padding: 64px; background: #0b0c10; color: #eceef2; font: 18px/1.5 system-ui, sans-serif }
  h1 { margin: 0; font-size: 44px }
  p { margin: 8px 0 0; color: #9aa1ad }
  main { display: grid; grid-template-columns: repeat(auto-fit, minmax(200px, 1fr)); gap: 20px; margin-top: 40px }
  section { padding: 28px; border: 1px solid #262a33; border-radius: 16px; background: #14161c }
  h2 { margin: 0 0 12px; font-size: 18px; font-weight: 500 }
  strong { font-size: 40px; color: #6ad4a3 }
</style>
<h1>${title}</h1>
<p>${lead}</p>
<main>
${cards.map(([name, figure, note]) => `  <section><h2>${name}</h2><strong>${figure}</strong><p>${note}</p></section>`).join("\n")}
</main>
</html>
`

export const revenuePage = page("Quarterly revenue", "Every quarter above the one before.", [
  ["First quarter", "$1.2M", "Up 8%"],
  ["Second quarter", "$1.4M", "Up 17%"],
  ["Third quarter", "$1.7M", "Up 21%"],
])

export const pricingPage = page("Plans", "Start small and change whenever you like.", [
  ["Starter", "$0", "One person, three projects"],
  ["Team", "$12", "For each person and month"],
  ["Company", "$29", "With single sign-on and support"],
])
