import type { MailMessage } from '../../api/message.ts'
import { receivedText } from '../../api/received-time.ts'
import { isDesktopShell } from '../../lib/desktop-shell.ts'
import { isLayoutTable } from '../../safe-html/message-tables.ts'

/**
 * Newsletters are often a table with a single row. Unless there is space above that row, Chromium moves it to the next
 * page and leaves the first one empty. Wide messages are scaled down, so a single pixel is not enough.
 */
const PRINT_STYLESHEET = `
@page { margin: 16mm }
html, body {
  height: auto !important;
  overflow: visible !important;
  background: #fff !important;
  color: #16191d !important;
  color-scheme: light !important;
}
body { width: auto !important; padding: 0; font-family: system-ui, -apple-system, "Segoe UI", Roboto, sans-serif }
table { border-collapse: separate !important; border-spacing: 0 2px !important }
blockquote { color: #4a5560 !important }
a { color: #0b4a9e !important }
.tavro-print-header { margin: 0 0 16px; padding: 0 0 12px; border-bottom: 1px solid #c8ccd0; font-size: 13px; line-height: 1.5 }
.tavro-print-header h1 { margin: 0 0 8px; font-size: 20px; line-height: 1.3 }
.tavro-print-header dl { display: grid; grid-template-columns: max-content 1fr; gap: 2px 12px; margin: 0 }
.tavro-print-header dt { font-weight: 600 }
.tavro-print-header dd { margin: 0; overflow-wrap: anywhere }
.tavro-plain { margin: 0 0 1em; font-size: 14px; line-height: 1.6; white-space: pre-wrap; overflow-wrap: anywhere }
`

/** In the desktop application, "afterprint" fires before the application has read the document. */
const DESKTOP_PRINT_DELAY_MS = 10_000

const PLAIN_POLICY = "default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'"

export function escapeHtml(text: string): string {
  const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }
  return text.replace(/[&<>"']/g, (character) => entities[character]!)
}

function printHeaderRows(message: MailMessage): [label: string, value: string][] {
  const { from, email, addresses, recipients } = message
  const sender = from && email && from !== email ? `${from} <${email}>` : ''
  const rows: [string, string][] = [
    ['From', sender || email || addresses.from.join(', ') || from],
    ['To', recipients.join(', ') || addresses.to.join(', ') || 'Undisclosed recipients'],
    ['Cc', addresses.cc.join(', ')],
    ['Date', receivedText(message)],
  ]
  return rows.filter(([, value]) => value)
}

/** `html` is the document in the reader. Without it, the plain text is printed. */
export function buildPrintDocument(message: MailMessage, html?: string): string {
  const title = message.subject || '(no subject)'
  const rows = printHeaderRows(message).map(([label, value]) => `<dt>${label}</dt><dd>${escapeHtml(value)}</dd>`)
  const header = `<header class="tavro-print-header"><h1><bdi>${escapeHtml(title)}</bdi></h1><dl>${rows.join('')}</dl></header>`
  if (html !== undefined) {
    const copy = new DOMParser().parseFromString(html, 'text/html')
    copy.title = title
    // The copy is never visible, so lazy images would not load.
    for (const image of copy.images) image.removeAttribute('loading')
    copy.head.insertAdjacentHTML('beforeend', `<style>${PRINT_STYLESHEET}</style>`)
    copy.body.insertAdjacentHTML('afterbegin', header)
    return `<!doctype html>${copy.documentElement.outerHTML}`
  }
  const paragraphs = message.body.map((text) => `<div class="tavro-plain">${printLines(text)}</div>`).join('')
  return `<!doctype html><html><head><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${PLAIN_POLICY}">
<meta name="referrer" content="no-referrer"><title>${escapeHtml(title)}</title><style>${PRINT_STYLESHEET}</style></head>
<body>${header}${paragraphs || '<p>No readable body was returned for this message.</p>'}</body></html>`
}

/** Each line has the direction of its own language. The line break at the end of a text doesn't begin another one. */
function printLines(text: string): string {
  const lines = text
    .replace(/\n$/, '')
    .split('\n')
    .map((line) => `<div dir="auto">${escapeHtml(line) || '<br>'}</div>`)
  return lines.join('')
}

/**
 * Lets the columns of tables grow to fit their words and numbers, as in the reader. A table that would then be wider
 * than the paper could be cut off, so amounts are wrapped, or if that isn't enough, words are broken.
 */
export function fitTableColumns({ documentElement: page, body }: Document): void {
  const tables = [...body.querySelectorAll('table')].filter((table) => !isLayoutTable(table))
  for (const table of tables) table.dataset.tavroDataTable = ''
  const isCutOff = () => page.scrollWidth > page.clientWidth
  if (isCutOff()) for (const amount of body.querySelectorAll('td')) delete amount.dataset.tavroAmount
  if (isCutOff()) for (const table of tables) delete table.dataset.tavroDataTable
}

/** Prints the open message as it is displayed. */
export function printMessage(message: MailMessage): void {
  // The live document of the frame also contains elements for measuring.
  const html = document.querySelector<HTMLIFrameElement>('.email-frame-shell > iframe')?.srcdoc
  document.querySelector('iframe[data-tavro-print]')?.remove()
  const frame = document.createElement('iframe')
  frame.dataset.tavroPrint = ''
  frame.title = 'Message print copy'
  frame.tabIndex = -1
  frame.ariaHidden = 'true'
  frame.sandbox.value = 'allow-same-origin allow-modals'
  frame.referrerPolicy = 'no-referrer'
  // The width is that of A4 paper without its margins.
  frame.style.cssText = 'position:fixed;right:0;bottom:0;width:178mm;height:0;border:0;opacity:0;pointer-events:none'
  frame.srcdoc = buildPrintDocument(message, html)
  frame.addEventListener('load', () => {
    const { contentWindow: copy } = frame
    if (!copy) return
    fitTableColumns(copy.document)
    const focused = document.activeElement
    copy.addEventListener('afterprint', () => {
      // Otherwise, screen readers would continue at the top of the page.
      if (focused instanceof HTMLElement && document.activeElement === frame) focused.focus({ preventScroll: true })
      setTimeout(() => frame.remove(), isDesktopShell() ? DESKTOP_PRINT_DELAY_MS : 0)
    })
    copy.focus()
    copy.print()
  })
  document.body.append(frame)
}
