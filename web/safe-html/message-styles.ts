/** Properties with keywords as values, and the values that are allowed. */
const MESSAGE_STYLE_RULES: Record<string, RegExp> = {
  'text-align': /^(?:left|right|center|justify|start|end)$/,
  'vertical-align': /^(?:top|middle|bottom|baseline|sub|super)$/,
  'font-weight': /^(?:normal|bold|[1-9]00)$/,
  'font-style': /^(?:normal|italic|oblique)$/,
  'text-decoration-line': /^(?:none|(?:underline|line-through)(?: (?:underline|line-through))?)$/,
  'list-style-type': /^[a-z-]{3,30}$/,
  direction: /^(?:ltr|rtl)$/,
  clear: /^(?:left|right|both)$/,
  'border-collapse': /^(?:collapse|separate)$/,
  display: /^(?:block|inline|inline-block|inline-table|table|table-row|table-cell)$/,
}

const SIDES = ['top', 'right', 'bottom', 'left']
const MAX_WIDTH = 1_600
const MAX_SPACING = 64
const MAX_TEXT_SIZE = 64
/** In any unit. Office programs write "0in" and "0.0001pt". */
const ZERO_LENGTH = /^0(?:\.00\d*)?[a-z]*$/

const MAX_SHEET_LENGTH = 65_536
const MAX_RULES = 200
const MAX_SELECTOR_CHECKS = 200_000_000
const MAX_SELECTOR_LENGTH = 512
const SELECTOR = /^[a-z0-9_.#* >+,-]+$/i
const WIDTH_CONDITION = String.raw`\(m(?:in|ax)-width:\s*\d{2,4}px\)`
const MEDIA = new RegExp(`^(?:(?:only )?screen and )?${WIDTH_CONDITION}(?: and ${WIDTH_CONDITION})*$`)

function isAllowedLength(value: string, max: number, percentages = false, auto = false): boolean {
  if (ZERO_LENGTH.test(value) || (auto && value === 'auto')) return true
  const [, digits, unit] = /^(\d+(?:\.\d+)?)(px|em|rem|%)$/.exec(value) ?? []
  const amount = Number(digits)
  if (unit === '%') return percentages && amount <= 100
  if (unit === 'px') return amount <= max
  return amount <= Math.min(6, max / 16)
}

/** Whether a margin is in a unit of Outlook, which indents the clauses of contracts and quotations with it. */
function isIndentation(value: string): boolean {
  return /^\d+(?:\.\d+)?(?:pt|in|cm)$/.test(value) && !ZERO_LENGTH.test(value)
}

function isAllowedColor(value: string): boolean {
  return /^(?:#[0-9a-f]{3,8}|rgba?\([\d.,\s%/]+\)|hsla?\([\d.,\s%/deg]+\)|[a-z]{3,24})$/.test(
    value.trim().toLowerCase(),
  )
}

/**
 * Scales pixel lengths with the reader's text size, so that "10px" becomes "12px" at 1.15. Relative units follow by
 * themselves.
 */
function scalePixelLength(value: string, scale: number): string {
  if (scale === 1 || !/^\d+(?:\.\d+)?px$/.test(value)) return value
  return `${Math.round(Number.parseFloat(value) * scale)}px`
}

/** Returns a new declaration block with only the styles that a message may use. */
function filterCssDeclarations(
  declarations: CSSStyleDeclaration,
  keepPriority = false,
  keepColors = false,
  scale = 1,
): CSSStyleDeclaration {
  const safeStyle = document.createElement('span').style
  const copyProperty = (property: string, allowed: (value: string) => boolean, write = (value: string) => value) => {
    const value = declarations.getPropertyValue(property).trim().toLowerCase()
    if (!value || !allowed(value)) return
    safeStyle.setProperty(property, write(value), keepPriority ? declarations.getPropertyPriority(property) : '')
  }
  const scaled = (value: string) => scalePixelLength(value, scale)

  for (const [property, allowed] of Object.entries(MESSAGE_STYLE_RULES))
    copyProperty(property, (value) => allowed.test(value))
  // Long lines have to wrap. Chromium needs many seconds for a long run of spaces with "break-spaces".
  const wrapped = (value: string) => (/^(?:pre|break-spaces)$/.test(value) ? 'pre-wrap' : value)
  copyProperty('white-space', (value) => /^(?:normal|pre|pre-wrap|pre-line|break-spaces)$/.test(value), wrapped)
  copyProperty('width', (value) => isAllowedLength(value, MAX_WIDTH, true, true))
  // Nothing may be wider than its container.
  const limited = (value: string) => (value.endsWith('%') ? value : `min(100%, ${value})`)
  copyProperty('max-width', (value) => isAllowedLength(value, MAX_WIDTH, true) && !isZero(value), limited)
  // The parser has split the shorthand properties, so one invalid side doesn't affect the others.
  for (const side of SIDES) {
    // Outlook separates paragraphs from Word, and the columns of tables from Excel, by some points.
    copyProperty(`margin-${side}`, (value) => isAllowedLength(value.replace(/pt$/, 'px'), MAX_SPACING, false, true))
    copyProperty(`padding-${side}`, (value) => isAllowedLength(value.replace(/pt$/, 'px'), MAX_SPACING))
  }
  // Deep levels have to leave room for their text on phones.
  const indented = (value: string) => `min(${value}, 35vw)`
  for (const side of ['left', 'right']) copyProperty(`margin-${side}`, isIndentation, indented)
  if (keepColors) for (const property of ['color', 'background-color']) copyProperty(property, isAllowedColor)
  copyProperty('font-size', (value) => isReadableLength(value, 10, 0.65), scaled)
  copyProperty('line-height', (value) => /^(?:[12](?:\.\d+)?|3)$/.test(value) || isReadableLength(value, 16, 1), scaled)
  return safeStyle
}

function isReadableLength(value: string, minPixels: number, minEms: number): boolean {
  const min = value.endsWith('px') ? minPixels : minEms
  return isAllowedLength(value, MAX_TEXT_SIZE) && Number.parseFloat(value) >= min
}

/** Removes all style elements from the message and returns the allowed rules. */
function filterStyleSheets(fragment: DocumentFragment, keepColors: boolean, scale: number): string {
  const elements = [...fragment.querySelectorAll('style')]
  const source = elements.map((element) => element.textContent).join('\n')
  for (const element of elements) element.remove()
  if (!source.trim() || source.length > MAX_SHEET_LENGTH) return ''

  let remainingRules = MAX_RULES
  const filterRules = (rules: Iterable<CSSRule>, depth: number): string => {
    const safeRules: string[] = []
    for (const rule of rules) {
      if (remainingRules-- <= 0) break
      if (rule instanceof CSSStyleRule) safeRules.push(filterStyleRule(rule, keepColors, scale))
      else if (rule instanceof CSSMediaRule && depth < 2 && MEDIA.test(rule.media.mediaText.toLowerCase())) {
        const inner = filterRules(rule.cssRules, depth + 1)
        if (inner) safeRules.push(`@media ${rule.media.mediaText.toLowerCase()} {\n${inner}\n}`)
      }
    }
    return safeRules.filter(Boolean).join('\n')
  }
  const sheet = filterRules(parseSheet(source), 0)
  return isCostly(sheet, fragment) ? '' : sheet
}

/**
 * Whether matching the selectors could take too long. A descendant selector may have to check all ancestors of each
 * element.
 */
function isCostly(sheet: string, fragment: DocumentFragment): boolean {
  let checksLeft = MAX_SELECTOR_CHECKS / sheet.split(/[{,]/).length
  for (let element of fragment.querySelectorAll('*')) {
    for (; element.parentElement; element = element.parentElement) if (checksLeft-- <= 0) return true
  }
  return false
}

/** Returns the rules of a style sheet, or none if the browser doesn't accept it. */
export function parseSheet(source: string): CSSRule[] {
  try {
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(source)
    return [...sheet.cssRules]
  } catch {
    return []
  }
}

function filterStyleRule(rule: CSSStyleRule, keepColors: boolean, scale: number): string {
  if (rule.selectorText.length > MAX_SELECTOR_LENGTH || !SELECTOR.test(rule.selectorText)) return ''
  const { cssText } = filterCssDeclarations(rule.style, true, keepColors, scale)
  return cssText && `${rule.selectorText} { ${cssText} }`
}

function isHiddenElement(element: Element, style: CSSStyleDeclaration): boolean {
  if (isInvisible(style) || isOutlookPreview(element)) return true
  const clipped = [style.overflowX, style.overflowY].some((value) => value === 'hidden' || value === 'clip')
  if (clipped && [style.height, style.maxHeight, style.width, style.maxWidth].some(isZero)) return true
  return isZero(style.fontSize) && Boolean(element.textContent?.trim()) && !element.querySelector(RESIZED_CONTENT)
}

/**
 * Only Outlook supports `mso-hide`. Newsletters use it to replace their buttons there. Plain text with it is the
 * preview text for the message list.
 */
function isOutlookPreview(element: Element): boolean {
  if (!/(?:^|;)\s*mso-hide\s*:\s*all\b/i.test(element.getAttribute('style') ?? '')) return false
  return !element.closest('a') && !element.querySelector('a, img, table')
}

/** Content that is visible inside an element with a font size of 0. */
const RESIZED_CONTENT = 'img, table, [style*="font-size" i], [style*="font:" i], [class]'

export function isInvisible(style: CSSStyleDeclaration): boolean {
  return style.display === 'none' || style.visibility === 'hidden' || isZero(style.opacity)
}

function isZero(value: string): boolean {
  return Number.parseFloat(value) === 0
}

/**
 * Removes hidden content, and reduces all inline styles and presentational attributes to the allowed ones. Returns the
 * filtered style sheet.
 */
export function sanitizeMessageStyles(fragment: DocumentFragment, keepColors = false, scale = 1): string {
  removeHiddenElements(fragment)
  const sheet = filterStyleSheets(fragment, keepColors, scale)
  const columns = [...fragment.querySelectorAll<HTMLTableElement>(COLUMNS)].map(
    (table) => [table, table.style.float || table.align] as const,
  )
  for (const element of fragment.querySelectorAll<HTMLElement>('*')) {
    if (isZero(element.style.fontSize)) removeSpaces(element)
    rebuildStyle(element, keepColors, scale)
    filterAttribute(
      element,
      'role',
      (role) => role === 'presentation' || (role === 'table' && element.matches('table')),
    )
    filterAttribute(element, 'class', (names) => /^[a-z0-9_ -]{1,512}$/i.test(names))
    filterAttribute(element, 'id', (id) => /^[\p{L}\p{Nd}_:.~-]{1,512}$/u.test(id))
  }
  if (!fragment.querySelector(DEEPLY_NESTED)) {
    for (const [table, side] of columns) table.style.float = side
    return sheet
  }
  for (const element of fragment.querySelectorAll<HTMLElement>('[style*="display: inline-"]'))
    element.style.display = ''
  return sheet.replaceAll(/display: inline-[^;]*;/g, '')
}

const ALIGNED = 'table:is([align="left" i], [align="right" i])'
/**
 * Newsletters also make columns of tables that follow each other, unless these have a `float` of their own. Other tables
 * shouldn't have text next to them.
 */
const COLUMNS = `${ALIGNED}:has(+ ${ALIGNED}), ${ALIGNED} + ${ALIGNED}`

/**
 * Newsletters put columns next to each other in an element with a font size of 0, so that the spaces between them take
 * no room. The filtered styles don't have this font size, so the last column would move to the next line.
 */
function removeSpaces({ childNodes }: HTMLElement): void {
  for (const node of [...childNodes]) if (node instanceof Text && /^[ \t\r\n]*$/.test(node.data)) node.remove()
}

/** Chromium crashes if a few hundred inline blocks are nested. */
const DEEPLY_NESTED = `*${' > *'.repeat(200)}`

export function removeHiddenElements(fragment: DocumentFragment): void {
  const elements = [...fragment.querySelectorAll<HTMLElement>('[style]:not(img)')]
  for (const element of elements.filter((element) => isHiddenElement(element, element.style))) element.remove()
}

const ALIGNMENT = /^(?:-webkit-(?:left|center|right)|justify|start|end)$/
const PRESENTATIONAL = ['width', 'height', 'align', 'valign', 'bgcolor', 'color']

/** Pictures of products and people would shrink to nothing next to a long text, or a cell with a width of 100%. */
const MIN_IMAGE_WIDTH = 'max(64px, 20vw)'

/** Safari ignores the entire declaration if it has a color or a line style. */
const CROSSED_OUT = /(?:^|;)\s*text-decoration\s*:[^;]*\bline-through\b/i

function rebuildStyle(element: HTMLElement, keepColors: boolean, scale: number): void {
  if (!['style', ...PRESENTATIONAL].some((name) => element.hasAttribute(name))) return
  const style = filterCssDeclarations(element.style, false, keepColors, scale)
  // There would be no room for a wide table.
  if (element.matches('table') && isIndentation(element.style.marginLeft)) style.marginLeft = style.marginRight = ''
  const convertAttribute = (
    attribute: string,
    property: string,
    allowed: (value: string) => boolean,
    read = lowerCase,
  ) => {
    const value = read(element.getAttribute(attribute) ?? '')
    if (value && !style.getPropertyValue(property) && allowed(value)) style.setProperty(property, value)
  }

  if (!style.textDecorationLine && CROSSED_OUT.test(element.getAttribute('style') ?? ''))
    style.textDecorationLine = 'line-through'
  convertAttribute('width', 'width', (value) => isAllowedLength(value, MAX_WIDTH, true), widthOf)
  if (!element.matches('table')) convertAttribute('align', 'text-align', (value) => ALIGNMENT.test(value), alignmentOf)
  else if (lowerCase(element.getAttribute('align') ?? '') === 'center' && !style.marginLeft && !style.marginRight) {
    style.setProperty('margin-inline', 'auto')
  }
  convertAttribute('valign', 'vertical-align', (value) => MESSAGE_STYLE_RULES['vertical-align']!.test(value))
  if (keepColors) {
    convertAttribute('bgcolor', 'background-color', isAllowedColor, colorOf)
    convertAttribute('color', 'color', isAllowedColor, colorOf)
  }

  if (element.matches('img')) {
    limitSize(element, style)
    keepGap(element, style)
  }

  for (const name of PRESENTATIONAL) element.removeAttribute(name)
  if (style.cssText) element.setAttribute('style', style.cssText)
  else element.removeAttribute('style')
}

/** In pixels. Higher images are probably photos, which phones show below each other, as wide as the text. */
const MAX_LOGO_HEIGHT = 100

/** Keeps images in the size that the sender wants, also next to a long text. */
function limitSize(image: HTMLElement, style: CSSStyleDeclaration): void {
  // Pictures next to each other, such as the buttons of a shop, have to fit into one row.
  const columns = image.closest<HTMLTableRowElement>('tr:has(> td + td)')?.cells.length ?? 1
  const widths = [style.width, image.style.maxWidth].filter((width) => width.endsWith('px'))
  const limits = [...widths, `${80 / columns}vw`]
  const height = Number.parseFloat(style.width) ? 0 : limitHeight(image, style)
  if (height > 0 && height <= MAX_LOGO_HEIGHT) {
    // With the usual limit of 100%, a logo would shrink to nothing.
    if (columns > 1) style.setProperty('max-width', `min(${limits.join(', ')})`, 'important')
  } else if ((height || widths.length > 0) && !image.dataset.tavroNonContentImage) {
    style.minWidth = `min(${[...limits, MIN_IMAGE_WIDTH].join(', ')})`
  }
}

/**
 * Logos and emojis often have only a height. Without it, they would be as large as their file. Returns the height in
 * pixels or another unit, or 0 if there is none.
 */
function limitHeight(image: HTMLElement, style: CSSStyleDeclaration): number {
  const heights = [image.style.maxHeight, image.style.height || widthOf(image.getAttribute('height') ?? '')]
  const limits = heights.filter((height) => isAllowedLength(height, MAX_WIDTH) && !isZero(height))
  if (limits.length === 0) return 0
  style.maxHeight = `min(${limits.join(', ')})`
  style.objectFit = 'contain'
  return Math.min(...limits.map(Number.parseFloat))
}

/** In pixels. Higher images are probably pictures. */
const MAX_GAP = 30

/** Newsletters stretch a single pixel to create a gap, which would be a square with the aspect ratio of the pixel. */
function keepGap(image: HTMLElement, style: CSSStyleDeclaration): void {
  const width = Number.parseFloat(style.width)
  const height = pixelsOf(image, 'height')
  if (style.width.endsWith('%') && height <= MAX_GAP) style.height = `${height}px`
  if (style.width.endsWith('px') && width >= 10 * height) style.aspectRatio = `${width} / ${height}`
}

/**
 * Returns a rule with the colors of the page. Without a background color there is none, since the text could be
 * invisible.
 */
export function pageColors(page: HTMLElement): string {
  const { style } = page.ownerDocument.createElement('span')
  const attributes = { 'background-color': 'bgcolor', color: 'text' }
  for (const [property, attribute] of Object.entries(attributes)) {
    const value = page.style.getPropertyValue(property) || colorOf(page.getAttribute(attribute) ?? '')
    if (isAllowedColor(value)) style.setProperty(property, value)
  }
  if (!style.backgroundColor || NO_COLOR.test(style.backgroundColor)) return ''
  const link = colorOf(page.getAttribute('link') ?? '')
  return `body { ${style.cssText} }${isAllowedColor(link) ? ` :where(a) { color: ${link} }` : ''}`
}

const NO_COLOR = /^(?:transparent|inherit|initial|unset|revert|currentcolor)$|^rgba.*, 0\)$/

/** Returns the width or height of an image, or infinity if it isn't specified in pixels. */
export function pixelsOf(image: HTMLElement, side: 'width' | 'height'): number {
  const value = image.style[side] || (image.getAttribute(side) ?? '').trim()
  return /^\d+(?:\.\d+)?(?:px)?$/.test(value) ? Number.parseFloat(value) : Number.POSITIVE_INFINITY
}

function lowerCase(value: string): string {
  return value.trim().toLowerCase()
}

function widthOf(value: string): string {
  const [, digits, percent] = /^(\d+(?:\.\d+)?)(%?)$/.exec(value.trim()) ?? []
  return digits ? `${digits}${percent || 'px'}` : ''
}

/** Browsers treat the `align` attribute like these values: they also align nested tables, but not the text in them. */
function alignmentOf(value: string): string {
  return lowerCase(value).replace(/^(?:left|center|right)$/, '-webkit-$&')
}

function colorOf(value: string): string {
  return lowerCase(value).replace(/^(?:[0-9a-f]{3}|[0-9a-f]{6})$/, '#$&')
}

/** Removes the attribute unless its value is allowed. */
export function filterAttribute(element: Element, name: string, allowed: (value: string) => boolean): void {
  const value = element.getAttribute(name)
  if (value !== null && !allowed(value)) element.removeAttribute(name)
}
