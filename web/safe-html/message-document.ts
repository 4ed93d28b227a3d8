import { contentIdOf } from './content-id.ts'
import { linkTexts } from './link-texts.ts'
import { parseMailtoUrl } from './mailto.ts'
import { filterAttribute, isInvisible, pageColors, pixelsOf, sanitizeMessageStyles } from './message-styles.ts'
import { baseStyles, colorTheme, FILE_PREVIEW_STYLES } from './message-theme.ts'
import { markOversizedTables } from './oversized-tables.ts'
import { parseHtml } from './parse-html.ts'
import { sanitizeMessage } from './sanitize-message.ts'
import { sanitizeText } from './sanitize-text.ts'
import { parseWebUrl } from './web-url.ts'

const MAX_URL_LENGTH = 4_096
const MAX_ALT_LENGTH = 200
/** In characters of the data URL. Larger images remain attachments. */
export const EMBEDDED_IMAGE_LIMIT = 1_500_000
const EMBEDDED_IMAGE = /^data:image\/(?:png|jpeg|gif|webp);base64,/
const ID = /^[\p{L}\p{Nd}_:.~-]{1,256}$/u

/**
 * Only data tables have headers and borders. Once the borders are removed, their columns need padding. The tables are
 * marked here, because the equivalent CSS selectors are slow for large tables.
 */
const DATA_TABLE_PARTS = 'table > caption, table > thead, table > tbody > tr > th, table[border]:not([border="0"])'
/**
 * Tables have a distance between their columns unless it is removed, as newsletters do. Without it, the numbers 2 and 5
 * in a spreadsheet from LibreOffice would become 25. Empty cells beside a message only center it, and images
 * beside each other are often parts of one picture.
 */
const COLUMNS =
  'table:not([cellpadding="0"]) > tbody > tr > td:not(:empty) + ' +
  'td:not(:empty, :has(> img:only-child), :has(> a:only-child > img:only-child))'
/** As in tables from Excel and Google Sheets, and in all tables that Outlook forwards, unless their padding is 0. */
const PIXEL_PADDING = 'td[style*="padding-right" i][style*="1px"], td[style*="padding:.75pt" i], td[style*="2px 3px"]'
const UNWRAPPED_CELLS = 'td[nowrap], td[style*="nowrap"]'
/** In characters. Most dates are as short. Longer texts still have to wrap on phones. */
const MAX_AMOUNT_LENGTH = 12
/** As written by Outlook and Gmail. Only office programs use points. */
const EXCEL_CELLS =
  'td[style*="pt"]:is([nowrap][valign="bottom"], ' +
  '[style*="nowrap"]:is([style*="align:bottom"], [style*="align: bottom"]))'

export type InlineImages = ReadonlyMap<string, string>

/** Builds the document of a message for a frame's `srcdoc`: sanitized, and with its own security policy. */
export function buildMessageDocument(
  html: string,
  inlineImages: InlineImages = new Map(),
  remoteImages = false,
  originalColors = false,
  textScale = 1,
): string {
  const scale = [0.9, 1, 1.15, 1.3].includes(textScale) ? textScale : 1
  const fragment = sanitizeMessage(html)
  for (const image of fragment.querySelectorAll('img')) markNonContentImage(image)
  for (const cell of fragment.querySelectorAll<HTMLElement>(PIXEL_PADDING)) widenPadding(cell)
  for (const cell of fragment.querySelectorAll<HTMLElement>(UNWRAPPED_CELLS))
    if (cell.textContent.trim().length <= MAX_AMOUNT_LENGTH) cell.dataset.tavroAmount = ''
  for (const cell of fragment.querySelectorAll<HTMLElement>(EXCEL_CELLS)) fitText(cell)
  for (const table of fragment.querySelectorAll<HTMLTableElement>('table:not([role])')) markGrid(table)
  for (const columns of fragment.querySelectorAll('colgroup')) columns.remove()
  const sheet = sanitizeMessageStyles(fragment, originalColors, scale)
  // In tables from Google Sheets, only the columns have a width.
  for (const { style } of fragment.querySelectorAll<HTMLElement>('table[style*="width: 0px"]')) style.width = ''
  for (const part of fragment.querySelectorAll(DATA_TABLE_PARTS)) part.closest('table')!.dataset.tavroSpaced = ''
  for (const cell of fragment.querySelectorAll(COLUMNS)) cell.closest('table')!.dataset.tavroColumns = ''
  for (const element of fragment.querySelectorAll('*')) checkAttributes(element)
  markOversizedTables(fragment)
  const targets = keepFirstIds(fragment)
  linkTexts(fragment)
  for (const link of fragment.querySelectorAll('a')) rewriteLink(link, targets)
  for (const image of fragment.querySelectorAll('img')) rewriteImage(image, inlineImages, remoteImages)
  const styles = [sheet, baseStyles(scale), colorTheme(originalColors)]
  if (originalColors) styles.push(pageColors(parseHtml(html)))
  return serialize(fragment, styles, remoteImages, originalColors)
}

/** For a frame without any permissions: no link can be followed, and the frame scrolls itself. */
export function sanitizeFilePreviewHtml(html: string, inlineImages: InlineImages = new Map()): string {
  const preview = new DOMParser().parseFromString(buildMessageDocument(html, inlineImages), 'text/html')
  for (const link of preview.querySelectorAll('a')) {
    for (const name of ['href', 'target', 'data-tavro-mailto', 'data-tavro-fragment']) link.removeAttribute(name)
  }
  preview.head.append(styleElement(preview, FILE_PREVIEW_STYLES))
  return `<!doctype html>${preview.documentElement.outerHTML}`
}

/**
 * The frame shares the page's origin, because the reader measures it and listens to its events. It is safe because
 * nothing in it can run. WebKit browsers, which includes all browsers on an iPhone, don't call any event listeners in a
 * frame that may not run scripts, not even those of the reader.
 */
export function messageFrameSandbox(userAgent: string): string {
  const safari = userAgent.includes('AppleWebKit/') && !/Chrome\/|Chromium\/|Edg\/|OPR\//.test(userAgent)
  return `allow-same-origin allow-popups allow-popups-to-escape-sandbox${safari ? ' allow-scripts' : ''}`
}

export function hasRemoteImages(html: string): boolean {
  return [...parseHtml(html).querySelectorAll('img')].some((image) =>
    safeRemoteImageUrl(image.getAttribute('src') ?? ''),
  )
}

export function safeRemoteImageUrl(source: string): string | null {
  const trimmed = source.trim()
  const url = parseWebUrl(trimmed.startsWith('//') ? `https:${trimmed}` : trimmed)
  if (!url || source.length > MAX_URL_LENGTH) return null
  url.protocol = 'https:'
  return url.href
}

function markNonContentImage(image: HTMLImageElement): void {
  const [width, height] = [pixelsOf(image, 'width'), pixelsOf(image, 'height')]
  const pixel = width === 0 || height === 0 || (width <= 2 && height <= 2)
  if (pixel || isInvisible(image.style)) image.dataset.tavroNonContentImage = 'true'
}

/** One or three pixels between the text and the border aren't enough once the border is removed. */
function widenPadding({ style }: HTMLElement): void {
  if (['1px', '0.75pt'].includes(style.paddingRight) || style.padding === '2px 3px')
    style.paddingRight = style.paddingLeft = '0.35em'
}

/** Columns from Excel are exactly as wide as their text in Calibri. In most other fonts, names would wrap. */
function fitText(cell: HTMLElement): void {
  for (const element of [cell, cell.closest('table')!]) {
    element.removeAttribute('width')
    element.style.width = ''
  }
}

/**
 * Browsers recognize tables of data by their columns or the borders around their cells. Once these are removed, screen
 * readers would take such a table for layout, and people couldn't move between its rows and columns.
 */
function markGrid(table: HTMLTableElement): void {
  const cell = table.querySelector<HTMLElement>(':scope > tbody > tr + tr > td + td')
  if (!cell) return
  const hasBorder = table.matches('[border]:not([border="0"])') || cell.style.borderStyle.includes('solid')
  const isSpreadsheet = table.matches(':has(> colgroup)') || cell.matches(EXCEL_CELLS)
  if (hasBorder || isSpreadsheet) table.setAttribute('role', 'table')
}

function checkAttributes(element: Element): void {
  for (const name of ['border', 'face', 'nowrap']) element.removeAttribute(name)
  const only = (tags: string, pattern: RegExp) => (value: string) => element.matches(tags) && pattern.test(value)
  const number = (value: string) => /^-?\d{1,7}$/.test(value) && Math.abs(Number(value)) <= 1_000_000
  filterAttribute(element, 'cellpadding', only('table', /^[1-6]?\d$/))
  // Browsers lay out all columns that a colspan creates.
  filterAttribute(element, 'colspan', (value) => /^\d{1,2}$/.test(value))
  filterAttribute(element, 'rowspan', (value) => /^\d{1,3}$/.test(value))
  filterAttribute(element, 'start', (value) => element.matches('ol') && number(value))
  filterAttribute(element, 'value', (value) => element.matches('li') && number(value))
  filterAttribute(element, 'reversed', () => element.matches('ol'))
  filterAttribute(element, 'type', only('ol, li', /^[1aAiI]$/))
  filterAttribute(element, 'scope', only('th', /^(?:row|col|rowgroup|colgroup)$/))
  filterAttribute(element, 'lang', (value) => /^[a-z]{2,8}(?:-[a-z\d]{1,8})*$/i.test(value))
}

/** Keeps each id only on the first element. Old anchors with a name get it as an id. */
function keepFirstIds(fragment: DocumentFragment): Set<string> {
  const ids = new Set<string>()
  for (const element of fragment.querySelectorAll('*')) {
    const id = element.id || (element.matches('a') && element.getAttribute('name')) || ''
    element.removeAttribute('name')
    element.removeAttribute('id')
    if (!ID.test(id) || ids.has(id)) continue
    element.id = id
    ids.add(id)
  }
  return ids
}

function rewriteLink(link: HTMLAnchorElement, targets: Set<string>): void {
  const href = link.getAttribute('href') ?? ''
  link.removeAttribute('href')
  if (href.startsWith('#')) {
    linkWithin(link, decode(href.slice(1)), targets)
    return
  }

  const mail = parseMailtoUrl(href)
  if (mail) {
    link.href = href
    link.dataset.tavroMailto = href
    link.title = mail.to ? `Write to ${mail.to}` : 'Write an email'
    return
  }
  const url = parseWebUrl(href)
  if (!url) return
  link.href = url.href
  link.target = '_blank'
  link.rel = 'noopener noreferrer'
  link.title = url.href
}

function linkWithin(link: HTMLAnchorElement, id: string | null, targets: Set<string>): void {
  if (id === null || (id && !targets.has(id))) return
  link.setAttribute('href', `#${encodeURIComponent(id)}`)
  link.dataset.tavroFragment = id
  link.tabIndex = 0
}

function rewriteImage(image: HTMLImageElement, inlineImages: InlineImages, remoteImages: boolean): void {
  const source = image.getAttribute('src') ?? ''
  const embedded = embeddedImage(source, inlineImages)
  const remote = remoteImages ? safeRemoteImageUrl(source) : null
  if (embedded) image.setAttribute('src', embedded)
  else if (remote) {
    image.setAttribute('src', remote)
    image.setAttribute('referrerpolicy', 'no-referrer')
    image.setAttribute('loading', 'lazy')
    image.setAttribute('decoding', 'async')
  } else removeImage(image)
}

function embeddedImage(source: string, inlineImages: InlineImages): string | null {
  const id = contentIdOf(source)
  const dataUrl = id && inlineImages.get(id)
  return dataUrl && dataUrl.length < EMBEDDED_IMAGE_LIMIT && EMBEDDED_IMAGE.test(dataUrl) ? dataUrl : null
}

/** If a link contained only images, it gets the description of the last one as text. */
function removeImage(image: HTMLImageElement): void {
  const link = image.closest('a')
  const description = new Text()
  image.replaceWith(description)
  const empty = link && !link.querySelector('img') && !link.textContent.trim()
  if (empty) description.data = image.alt.slice(0, MAX_ALT_LENGTH)
}

function decode(text: string): string | null {
  try {
    return decodeURIComponent(text)
  } catch {
    return null
  }
}

/** Built in a document without a window, so that no images load before the security policy of the frame applies. */
function serialize(body: DocumentFragment, styles: string[], remoteImages: boolean, originalColors: boolean): string {
  const document = new DOMParser().parseFromString('<!doctype html>', 'text/html')
  const meta = (attributes: Record<string, string>) => {
    const element = document.createElement('meta')
    for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value)
    return element
  }
  document.head.append(
    meta({ charset: 'utf-8' }),
    meta({ 'http-equiv': 'Content-Security-Policy', content: securityPolicy(remoteImages) }),
    meta({ name: 'referrer', content: 'no-referrer' }),
    // Otherwise Firefox resolves the hosts of links in advance, which tells the sender that the message was opened.
    meta({ 'http-equiv': 'x-dns-prefetch-control', content: 'off' }),
    meta({ name: 'color-scheme', content: originalColors ? 'light' : 'dark' }),
    ...styles.map((style) => styleElement(document, style)),
  )
  document.body.append(body)
  return sanitizeText(`<!doctype html>${document.documentElement.outerHTML}`)
}

function securityPolicy(remoteImages: boolean): string {
  return [
    "default-src 'none'",
    "script-src 'none'",
    "style-src 'unsafe-inline'",
    `img-src data:${remoteImages ? ' https:' : ''}`,
    "font-src 'none'",
    "connect-src 'none'",
    "form-action 'none'",
    "base-uri 'none'",
  ].join('; ')
}

function styleElement(document: Document, css: string): HTMLStyleElement {
  const element = document.createElement('style')
  element.textContent = css
  return element
}
