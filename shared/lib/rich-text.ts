/** The HTML elements that formatted messages may contain. The editor and the server use the same list. */
export const RICH_TAGS = [
  'p',
  'br',
  'span',
  'strong',
  'b',
  'em',
  'i',
  'u',
  's',
  'blockquote',
  'ul',
  'ol',
  'li',
  'h2',
  'h3',
  'pre',
  'code',
  'hr',
  'a',
  'img',
  'table',
  'thead',
  'tbody',
  'tfoot',
  'tr',
  'td',
  'th',
  'colgroup',
  'col',
]

export const RICH_ATTRIBUTE_NAMES = [
  'href',
  'start',
  'type',
  'src',
  'alt',
  'width',
  'style',
  'dir',
  'colspan',
  'rowspan',
  'colwidth',
  'span',
]

/** Elements that get a `dir` attribute. Without it, mail programs show their text from left to right. */
export const DIRECTIONAL_TAGS = ['p', 'h2', 'h3', 'ul', 'ol']

const MAX_STYLE_LENGTH = 2048
const MAX_COLUMNS = 20
const TABLE_TAGS = ['table', 'col', 'td', 'th']
const PADDING = /^(0|([1-9]|[12]\d|3[0-2])px)( (0|([1-9]|[12]\d|3[0-2])px)){0,3}$/

/** Returns the normalized value of a CSS property, or undefined to remove the property. */
type StyleRule = (value: string) => string | undefined

const TEXT_STYLES: Record<string, StyleRule> = {
  color: richColor,
  'background-color': richColor,
  'font-size': matching(/^([1-3]\d|4[0-8])px$/),
  'text-align': matching(/^(left|center|right|justify)$/),
  'font-family': (value) => matching(/^(arial|georgia|monospace|sans-serif|serif)$/)(value.replace(/["']/g, '')),
}

const TABLE_STYLES: Record<string, StyleRule> = {
  width: tableWidth,
  'min-width': tableWidth,
  'border-collapse': matching(/^collapse$/),
  border: (value) => {
    const color = value.startsWith('1px solid ') && richColor(value.slice(10))
    return color ? `1px solid ${color}` : undefined
  },
  padding: matching(PADDING),
  'vertical-align': matching(/^(top|middle|bottom)$/),
}

/** The editor puts the text of items and cells into paragraphs, which other mail programs would show far apart. */
const PARAGRAPH_STYLES: Record<string, StyleRule> = { margin: matching(/^0$/) }

/** Normalizes a color to the form "#rrggbb". Returns undefined for color names and transparent colors. */
export function richColor(value: unknown): string | undefined {
  const color = String(value).trim().toLowerCase()
  if (/^#[0-9a-f]{6}$/.test(color)) return color
  if (/^#[0-9a-f]{3}$/.test(color)) return color.replace(/[0-9a-f]/g, '$&$&')
  const parts = /^rgb\(\s*(\d{1,3})\s*,\s*(\d{1,3})\s*,\s*(\d{1,3})\s*\)$/.exec(color)?.slice(1).map(Number)
  if (!parts?.every((part) => part <= 255)) return undefined
  return `#${parts.map((part) => part.toString(16).padStart(2, '0')).join('')}`
}

/** Removes everything from a `style` attribute that isn't allowed in messages. */
export function richStyle(style: unknown, tag = 'span'): string {
  if (typeof style !== 'string' || style.length > MAX_STYLE_LENGTH) return ''
  const declarations = new Map<string, string>()
  for (const declaration of style.split(';')) {
    const colon = declaration.indexOf(':')
    if (colon < 0) continue
    const name = declaration.slice(0, colon).trim().toLowerCase()
    const value = styleRule(
      name,
      tag,
    )?.(
      declaration
        .slice(colon + 1)
        .trim()
        .toLowerCase()
        // Browsers write "0" as "0px".
        .replace(/\b0px\b/g, '0'),
    )
    if (value) declarations.set(name, value)
  }
  return Array.from(declarations, ([name, value]) => `${name}: ${value}`).join('; ')
}

/** Removes all attributes that aren't allowed in messages. The caller has to check the URLs of links and images. */
export function richAttributes(tag: string, attributes: Record<string, unknown>): Record<string, string> {
  const allowed: Record<string, string> = {}
  const keep = (name: string, value: unknown) => {
    if (typeof value === 'string') allowed[name] = value
  }
  if (tag === 'a') keep('href', attributes.href)
  if (tag === 'img') for (const name of ['src', 'alt', 'width']) keep(name, attributes[name])
  if (tag === 'ol') {
    keep('start', attributes.start)
    keep('type', matching(/^[aAiI]$/)(String(attributes.type)))
  }
  if ([...DIRECTIONAL_TAGS, 'table', 'span'].includes(tag))
    keep('dir', matching(/^(ltr|rtl)$/)(String(attributes.dir).toLowerCase()))
  if (tag !== 'img') keep('style', richStyle(attributes.style, tag) || undefined)
  if (tag === 'td' || tag === 'th') {
    keep('colspan', numberBetween(attributes.colspan, 1, MAX_COLUMNS))
    keep('rowspan', numberBetween(attributes.rowspan, 1, MAX_COLUMNS))
    keep('colwidth', columnWidths(attributes.colwidth, Number(allowed.colspan ?? 1)))
  }
  if (tag === 'col') keep('span', numberBetween(attributes.span, 1, MAX_COLUMNS))
  return allowed
}

function styleRule(name: string, tag: string): StyleRule | undefined {
  if (Object.hasOwn(TEXT_STYLES, name)) return TEXT_STYLES[name]
  if (tag === 'p' && Object.hasOwn(PARAGRAPH_STYLES, name)) return PARAGRAPH_STYLES[name]
  return TABLE_TAGS.includes(tag) && Object.hasOwn(TABLE_STYLES, name) ? TABLE_STYLES[name] : undefined
}

function matching(pattern: RegExp): StyleRule {
  return (value) => (pattern.test(value) ? value : undefined)
}

function tableWidth(value: string): string | undefined {
  const pixels = value.endsWith('px') && numberBetween(value.slice(0, -2), 25, 2400)
  return pixels || /^([1-9]\d?|100)%$/.test(value) ? value : undefined
}

function columnWidths(value: unknown, columns: number): string | undefined {
  const widths = String(value)
    .split(',')
    .map((width) => numberBetween(width, 25, 1200))
  return widths.length === columns && widths.every(Boolean) ? widths.join(',') : undefined
}

function numberBetween(value: unknown, min: number, max: number): string | undefined {
  if (typeof value !== 'string' || !/^\d{1,4}$/.test(value)) return undefined
  const number = Number(value)
  return number >= min && number <= max ? String(number) : undefined
}
