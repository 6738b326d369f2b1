/** How Markdown, Word and PDF documents look, wherever they are shown. */
export const DOC_PREVIEW_CSS = `
*, *::before, *::after { box-sizing: border-box }
html, body { margin: 0; padding: 0 }
body.pmr-doc-md { color-scheme: dark; --doc-backdrop: #0b0c10; --doc-page: #111318; --doc-edge: rgb(226 232 255 / .12); --doc-edge-soft: rgb(226 232 255 / .07); --doc-ink: #cfd3de; --doc-head: #eef0f6; --doc-muted: #9ba2b3; --doc-faint: #8b92a6; --doc-link: #8fb2fa; --doc-soft: rgb(226 232 255 / .04); --doc-quote-edge: rgb(226 232 255 / .22); --doc-code-bg: rgb(226 232 255 / .08); --doc-code-edge: rgb(226 232 255 / .07); --doc-th: rgb(226 232 255 / .06); --doc-even: rgb(226 232 255 / .025); --doc-danger: #f27880; --doc-shadow: 0 12px 32px -8px rgb(0 0 0 / .5) }
body.pmr-doc-docx { color-scheme: light; --doc-backdrop: #eceef2; --doc-page: #fff; --doc-edge: #d9dde5; --doc-edge-soft: #e8ebf0; --doc-ink: #2a2e38; --doc-head: #12151c; --doc-muted: #5a6170; --doc-faint: #767d8c; --doc-link: #2559c7; --doc-soft: #f6f7f9; --doc-quote-edge: #c3c9d4; --doc-code-bg: #f1f3f6; --doc-code-edge: #dfe3ea; --doc-th: #f1f3f6; --doc-even: #f9fafb; --doc-danger: #b3261e; --doc-shadow: 0 2px 16px rgb(20 28 48 / .1) }
body.pmr-doc-md, body.pmr-doc-docx { padding: clamp(12px, 3vw, 40px); background: var(--doc-backdrop); color: var(--doc-ink); font: 400 16px/1.65 "IBM Plex Sans", system-ui, "Segoe UI", "Noto Sans", sans-serif }
body.pmr-doc-docx::-webkit-scrollbar-track { background: #eceef2 }
body.pmr-doc-docx::-webkit-scrollbar-thumb { border-color: #eceef2; background: #b4bac6 }
.pmr-doc-page { max-width: 820px; margin: 0 auto; padding: clamp(18px, 5vw, 56px); border: 1px solid var(--doc-edge); border-radius: 12px; background: var(--doc-page); box-shadow: var(--doc-shadow) }
.pmr-doc-page > :first-child { margin-top: 0 }
.pmr-doc-page > :last-child { margin-bottom: 0 }
h1, h2, h3, h4, h5, h6 { margin: 1.6em 0 .6em; color: var(--doc-head); font-weight: 600; line-height: 1.3 }
h1 { padding-bottom: .3em; border-bottom: 1px solid var(--doc-edge); font-size: clamp(24px, 4vw, 32px); overflow-wrap: anywhere }
h2 { padding-bottom: .25em; border-bottom: 1px solid var(--doc-edge-soft); font-size: clamp(20px, 3vw, 24px); overflow-wrap: anywhere }
h3 { font-size: 19px }
h4, h5, h6 { font-size: 16px }
p, ul, ol, blockquote, table, pre { margin: 0 0 1em }
a { color: var(--doc-link); text-decoration: none }
a:hover { text-decoration: underline }
ul, ol { padding-inline-start: 1.6em }
li + li { margin-top: .25em }
ol + ol[start], ol:has(> :only-child) + ol { margin-top: -.75em }
li[data-number]::marker { content: attr(data-number) "\\a0 " }
:not(li)[data-number]::before { content: attr(data-number) "\\a0 " }
blockquote { padding: .6em 1em; border-inline-start: 3px solid var(--doc-quote-edge); background: var(--doc-soft); color: var(--doc-muted) }
blockquote > :last-child { margin-bottom: 0 }
hr { height: 1px; margin: 2em 0; border: 0; background: var(--doc-edge) }
code { padding: .1em .35em; border: 1px solid var(--doc-code-edge); border-radius: 4px; background: var(--doc-code-bg); font: .88em/1.5 "IBM Plex Mono", Consolas, ui-monospace, monospace }
pre { padding: 14px 16px; overflow-x: auto; border-radius: 10px; background: #0c0d12; color: #cfd3de }
pre code { padding: 0; border: 0; background: none; color: inherit }
table { display: block; width: 100%; overflow-x: auto; border-collapse: collapse }
th, td { padding: 7px 12px; border: 1px solid var(--doc-edge); vertical-align: top }
th:not([align]) { text-align: start }
th { background: var(--doc-th); color: var(--doc-head) }
:is(li, td, th) > p:last-child { margin-bottom: 0 }
tr:nth-child(even) td { background: var(--doc-even) }
.pmr-doc-page img { max-width: 100% }
.pmr-doc-page:not([dir]) :is(p, h1, h2, h3, h4, h5, h6, li, td, th) { unicode-bidi: plaintext }
.pmr-doc-page :is(li, td, th) > p { direction: inherit }
.pmr-doc-page :is(pre, code) { direction: ltr; unicode-bidi: isolate }
.pmr-doc-error { color: var(--doc-danger, #f27880); font-weight: 500 }
.pmr-doc-empty, .pmr-doc-note { color: var(--doc-faint, #8b92a6); font-style: italic }
body.pmr-doc-pdf { color-scheme: dark; padding: 24px 16px; background: #26282d; color: #cfd3de; font: 400 14px/1.5 "IBM Plex Sans", system-ui, sans-serif }
.pmr-pdf-doc { display: flex; flex-direction: column; align-items: center; gap: 20px }
.pmr-pdf-page { width: min(900px, 100%); overflow: hidden; background: #fff; box-shadow: 0 4px 20px rgb(0 0 0 / .45) }
.pmr-pdf-page img { display: block; width: 100%; height: auto }
.pmr-pdf-more { color: #9ba2b3; font-size: 13px }
`

/** Scroll bars of documents that the page shows itself. A document's own rules are more exact, and win. */
export const DOC_SCROLLBAR_CSS = `
::-webkit-scrollbar { width: 9px; height: 9px }
::-webkit-scrollbar-track, ::-webkit-scrollbar-corner { background: #15171c }
::-webkit-scrollbar-thumb { border: 2px solid #15171c; border-radius: 9px; background: #4a4f5c }
::-webkit-scrollbar-thumb:hover { background: #6a7080 }
@supports not selector(::-webkit-scrollbar) { html { scrollbar-width: thin; scrollbar-color: #4a4f5c #15171c } }
`
