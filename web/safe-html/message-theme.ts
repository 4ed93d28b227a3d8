/**
 * The base styles of all messages. Rules in `:where()` have no specificity, so the message can override them. The
 * others keep it readable and inside the frame.
 */
export function baseStyles(scale: number): string {
  // Follows the font size that is set in the browser, usually 16px. Newsletters could change the meaning of "rem".
  const browserScale = Number.parseFloat(getComputedStyle(document.documentElement).fontSize) / 16
  // With a scale of 1, a browser font size of 16px gives 15px, and 20px gives 15 * 1.25 = 18.75,
  // rounded to 19px. Headings and code are sized in em, so they follow this value.
  const textSize = Math.round(15 * scale * browserScale)
  // The flow-root body contains the margins of its first and last children, so its measured height
  // includes them. Breaking words anywhere lets table cells shrink to a narrow pane, while data
  // tables turn this off to keep words in their columns whole. From the fourth level on, nested
  // quotes add no indentation, because each further level would squeeze the text. Tables marked as
  // endless become blocks, which avoids laying out their huge grid.
  return `
html { overflow: hidden; scrollbar-width: thin }
body {
  display: flow-root;
  margin: 0;
  padding: 4px;
  font: ${textSize}px/1.65 system-ui, -apple-system, "Segoe UI", Roboto, "Helvetica Neue", sans-serif;
  overflow-wrap: anywhere;
  -webkit-text-size-adjust: 100%;
}
*, ::before, ::after { box-sizing: border-box; max-width: 100% }
::-webkit-scrollbar { width: 7px; height: 7px }
:where(h1, h2, h3, h4, h5, h6) { margin: 1.2em 0 .5em; line-height: 1.3 }
:where(h1) { font-size: 1.6em }
:where(h2) { font-size: 1.35em }
:where(h3) { font-size: 1.15em }
:where(h5, h6) { font-size: 1em }
:where(p, dd) { margin: 0 0 1em }
:where(dd) { margin-inline-start: 1.6em }
:where(dt) { font-weight: 600 }
:where(figure) { margin: 0 0 1em }
:where(ul, ol) { margin: 0 0 1em; padding-inline-start: 1.6em }
:where(li > ul, li > ol) { margin-bottom: 0 }
:where(hr) { margin: 1.5em 0; border: 0; border-top: 1px solid color-mix(in srgb, currentColor 25%, transparent) }
pre, .tavro-text { white-space: pre-wrap }
:where(pre, code) { font-family: ui-monospace, "SF Mono", Menlo, Consolas, monospace; font-size: .92em }
:where(blockquote) {
  margin: 1em 0;
  padding-inline-start: 14px;
  border-inline-start: 2px solid color-mix(in srgb, currentColor 35%, transparent);
}
blockquote blockquote blockquote blockquote {
  margin-inline: 0 !important;
  padding-inline: 0 !important;
  border-inline-start: 0;
}
a { text-underline-offset: 3px }
:where(a[data-tavro-fragment], a[href]):focus-visible { outline: 2px solid; outline-offset: 2px; border-radius: 2px }
[tabindex="-1"]:focus { outline: none }
body:focus-visible { outline: 2px solid; outline-offset: -2px; border-radius: 6px }
img { height: auto }
:where(img) { vertical-align: middle }
img[data-tavro-non-content-image] {
  position: absolute !important;
  width: 1px !important;
  height: 1px !important;
  opacity: 0 !important;
}
table { border-collapse: collapse }
:where(td, th) { min-width: 0 }
:where(table:not([cellpadding]) > * > tr > :is(td, th)) { padding: 0 }
td, th { overflow-wrap: anywhere }
table[data-tavro-data-table] :is(td, th) { overflow-wrap: normal !important; word-break: normal !important }
table[data-tavro-data-table] td[data-tavro-amount] { white-space: nowrap }
table[role="presentation"] > * > tr > :is(td, th) { border: 0 }
:where(table[data-tavro-columns]:not([role="presentation"]) > * > tr > td:not(:last-child)) { padding-inline-end: .7em }
:where(table[data-tavro-spaced]:not([role="presentation"]) > * > tr > :is(td, th)) {
  padding: .35em .7em;
  text-align: start;
}
:where(caption) { padding-bottom: .5em; font-weight: 600; text-align: start }
table p:last-child { margin-bottom: 0 }
table[data-tavro-endless],
table[data-tavro-endless] > *,
table[data-tavro-endless] > * > tr,
table[data-tavro-endless] > * > tr > * { display: block !important }
`
}

/** On a light page. */
const [TEXT, QUOTE, LINK] = ['#1d232a', '#4a5560', '#0b57d0']

/**
 * Returns the colors of a message: those of the page, or with the sender's colors, dark text on white as the default.
 */
export function colorTheme(original: boolean): string {
  if (!original) {
    // While the root element has the copying attribute, the last three rules win over the light
    // text colors above them by their higher specificity, so the text turns dark without a new
    // style sheet.
    return `
:root { color-scheme: dark }
body { color: #dce5ed }
blockquote { color: #acbcc7 }
a { color: #a8d9e6 }
:root[data-tavro-copying] { color-scheme: light }
[data-tavro-copying] body { color: ${TEXT} }
[data-tavro-copying] blockquote { color: ${QUOTE} }
[data-tavro-copying] a { color: ${LINK} }
`
  }
  // Any color rule of the sender beats those in `:where()`. The padding has the same specificity
  // as the body rule in baseStyles, so it takes effect only if this text comes later.
  return `
:root { color-scheme: light }
body { padding: 12px 14px }
:where(html) { background: #fff }
:where(body) { color: ${TEXT} }
:where(blockquote) { color: ${QUOTE} }
:where(a) { color: ${LINK} }
`
}

/**
 * These rules tie in specificity with those of baseStyles and must follow them, or the page keeps
 * its hidden overflow and can't scroll. The media query adds no specificity either, so it has to
 * stay below the body rule.
 */
export const FILE_PREVIEW_STYLES = `
html { overflow: auto }
body { padding: 24px 24px 96px }
a { text-decoration: underline }
@media (max-width: 600px) { body { padding: 16px 16px 96px } }
`
