/** Properties that take one of a few words, and the words that a message may use. */
const MESSAGE_STYLE_RULES: Record<string, RegExp> = {
  'text-align': /^(?:left|right|center|justify|start|end)$/,
  'vertical-align': /^(?:top|middle|bottom|baseline)$/,
  'font-weight': /^(?:normal|bold|[1-9]00)$/,
  'font-style': /^(?:normal|italic|oblique)$/,
  'text-decoration': /^(?:none|(?:underline|line-through)(?: (?:underline|line-through))?)$/,
  'border-collapse': /^(?:collapse|separate)$/,
  display: /^(?:block|inline|inline-block|table|table-row|table-cell)$/,
}

const SIDES = ['top', 'right', 'bottom', 'left']
const WIDEST = 1_600
const WIDEST_SPACE = 64
const LARGEST_TEXT = 64
/** In any unit: office programs write "0in" and "0.0001pt". */
const NOTHING = /^0(?:\.00\d*)?[a-z]*$/

const LONGEST_SHEET = 65_536
const MOST_RULES = 200
const MOST_LOOKS = 200_000_000
const LONGEST_SELECTOR = 512
const SELECTOR = /^[a-z0-9_.#* >+,-]+$/i
const WIDTH_CONDITION = String.raw`\(m(?:in|ax)-width:\s*\d{2,4}px\)`
const MEDIA = new RegExp(`^(?:(?:only )?screen and )?${WIDTH_CONDITION}(?: and ${WIDTH_CONDITION})*$`)

function isAllowedLength(value: string, largest: number, percentages = false, auto = false): boolean {
  if (NOTHING.test(value) || (auto && value === 'auto')) return true
  const [, digits, unit] = /^(\d+(?:\.\d+)?)(px|em|rem|%)$/.exec(value) ?? []
  const amount = Number(digits)
  if (unit === '%') return percentages && amount <= 100
  if (unit === 'px') return amount <= largest
  return amount <= Math.min(6, largest / 16)
}

function isAllowedColor(value: string): boolean {
  return /^(?:#[0-9a-f]{3,8}|rgba?\([\d.,\s%/]+\)|hsla?\([\d.,\s%/deg]+\)|[a-z]{3,24})$/.test(
    value.trim().toLowerCase(),
  )
}

/** "10px" at 1.15 is "12px": pixels grow with the reader's text size, everything else follows by itself. */
function scalePixelLength(value: string, scale: number): string {
  if (scale === 1 || !/^\d+(?:\.\d+)?px$/.test(value)) return value
  return `${Math.round(Number.parseFloat(value) * scale)}px`
}

/** A fresh declaration block with what a message may decide about its looks. */
function filterCssDeclarations(
  declarations: CSSStyleDeclaration,
  keepPriority = false,
  keepColors = false,
  scale = 1,
): CSSStyleDeclaration {
  const kept = document.createElement('span').style
  const keep = (property: string, allowed: (value: string) => boolean, write = (value: string) => value) => {
    const value = declarations.getPropertyValue(property).trim().toLowerCase()
    if (!value || !allowed(value)) return
    const important = keepPriority && property !== 'max-width' && declarations.getPropertyPriority(property)
    kept.setProperty(property, write(value), important || '')
  }
  const scaled = (value: string) => scalePixelLength(value, scale)

  for (const [property, allowed] of Object.entries(MESSAGE_STYLE_RULES)) keep(property, (value) => allowed.test(value))
  for (const property of ['width', 'max-width']) keep(property, (value) => isAllowedLength(value, WIDEST, true, true))
  // The parser has already split the shorthands, so one bad side does not cost the other three.
  for (const side of SIDES) {
    keep(`margin-${side}`, (value) => isAllowedLength(value, WIDEST_SPACE, false, true))
    keep(`padding-${side}`, (value) => isAllowedLength(value, WIDEST_SPACE))
  }
  if (keepColors) for (const property of ['color', 'background-color']) keep(property, isAllowedColor)
  keep('font-size', (value) => isReadableLength(value, 10, 0.65), scaled)
  keep('line-height', (value) => /^(?:[12](?:\.\d+)?|3)$/.test(value) || isReadableLength(value, 16, 1), scaled)
  return kept
}

function isReadableLength(value: string, leastPixels: number, leastEms: number): boolean {
  const least = value.endsWith('px') ? leastPixels : leastEms
  return isAllowedLength(value, LARGEST_TEXT) && Number.parseFloat(value) >= least
}

/** Takes all style elements out of the message and returns what may stay of them. */
function filterStyleSheets(fragment: DocumentFragment, keepColors: boolean, scale: number): string {
  const elements = [...fragment.querySelectorAll('style')]
  const source = elements.map((element) => element.textContent).join('\n')
  for (const element of elements) element.remove()
  if (!source.trim() || source.length > LONGEST_SHEET) return ''

  let budget = MOST_RULES
  const filterRules = (rules: Iterable<CSSRule>, depth: number): string => {
    const kept: string[] = []
    for (const rule of rules) {
      if (budget-- <= 0) break
      if (rule instanceof CSSStyleRule) kept.push(filterStyleRule(rule, keepColors, scale))
      else if (rule instanceof CSSMediaRule && depth < 2 && MEDIA.test(rule.media.mediaText.toLowerCase())) {
        const inner = filterRules(rule.cssRules, depth + 1)
        if (inner) kept.push(`@media ${rule.media.mediaText.toLowerCase()} {\n${inner}\n}`)
      }
    }
    return kept.filter(Boolean).join('\n')
  }
  const sheet = filterRules(parseSheet(source), 0)
  return isCostly(sheet, fragment) ? '' : sheet
}

/** A selector may have to look at everything that an element stands in, for every element. */
function isCostly(sheet: string, fragment: DocumentFragment): boolean {
  let looks = MOST_LOOKS / sheet.split(/[{,]/).length
  for (let element of fragment.querySelectorAll('*')) {
    for (; element.parentElement; element = element.parentElement) if (looks-- <= 0) return true
  }
  return false
}

function parseSheet(source: string): CSSRule[] {
  try {
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(source)
    return [...sheet.cssRules]
  } catch {
    return []
  }
}

function filterStyleRule(rule: CSSStyleRule, keepColors: boolean, scale: number): string {
  if (rule.selectorText.length > LONGEST_SELECTOR || !SELECTOR.test(rule.selectorText)) return ''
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
 * Only Outlook obeys this mark: newsletters hide their buttons from it and give it others in their place. Mere text that
 * carries it is a preview for the list.
 */
function isOutlookPreview(element: Element): boolean {
  if (!/(?:^|;)\s*mso-hide\s*:\s*all\b/i.test(element.getAttribute('style') ?? '')) return false
  return !element.closest('a') && !element.querySelector('a, img, table')
}

/** What can be seen inside an element whose own text has no size. */
const RESIZED_CONTENT = 'img, table, [style*="font-size" i], [style*="font:" i], [class]'

export function isInvisible(style: CSSStyleDeclaration): boolean {
  return style.display === 'none' || style.visibility === 'hidden' || isZero(style.opacity)
}

function isZero(value: string): boolean {
  return Number.parseFloat(value) === 0
}

/**
 * Removes what the sender hid, and rebuilds every inline style and old presentational attribute from the allowed
 * declarations. Returns the filtered style sheet.
 */
export function sanitizeMessageStyles(fragment: DocumentFragment, keepColors = false, scale = 1): string {
  removeHiddenElements(fragment)
  const sheet = filterStyleSheets(fragment, keepColors, scale)
  for (const element of fragment.querySelectorAll<HTMLElement>('*')) {
    rebuildStyle(element, keepColors, scale)
    filterAttribute(element, 'role', (role) => role === 'presentation' || (role === 'table' && element.matches('table')))
    filterAttribute(element, 'class', (names) => /^[a-z0-9_ -]{1,512}$/i.test(names))
    filterAttribute(element, 'id', (id) => /^[\p{L}\p{Nd}_:.~-]{1,512}$/u.test(id))
  }
  if (!fragment.querySelector(DEEP)) return sheet
  for (const element of fragment.querySelectorAll<HTMLElement>('[style*="inline-block"]')) element.style.display = ''
  return sheet.replaceAll(/display: inline-block[^;]*;/g, '')
}

/** Chromium crashes over some hundred inline blocks in each other. */
const DEEP = `*${' > *'.repeat(200)}`

export function removeHiddenElements(fragment: DocumentFragment): void {
  const styled = [...fragment.querySelectorAll<HTMLElement>('[style]:not(img)')]
  for (const element of styled.filter((element) => isHiddenElement(element, element.style))) element.remove()
}

const ALIGNMENT = /^(?:-webkit-(?:left|center|right)|justify|start|end)$/
const PRESENTATIONAL = ['width', 'height', 'align', 'valign', 'bgcolor', 'color']

function rebuildStyle(element: HTMLElement, keepColors: boolean, scale: number): void {
  if (!['style', ...PRESENTATIONAL].some((name) => element.hasAttribute(name))) return
  const style = filterCssDeclarations(element.style, false, keepColors, scale)
  const fold = (attribute: string, property: string, allowed: (value: string) => boolean, read = lowerCase) => {
    const value = read(element.getAttribute(attribute) ?? '')
    if (value && !style.getPropertyValue(property) && allowed(value)) style.setProperty(property, value)
  }

  fold('width', 'width', (value) => isAllowedLength(value, WIDEST, true), widthOf)
  if (!element.matches('table')) fold('align', 'text-align', (value) => ALIGNMENT.test(value), alignmentOf)
  else if (lowerCase(element.getAttribute('align') ?? '') === 'center' && !style.marginLeft && !style.marginRight) {
    style.setProperty('margin-inline', 'auto')
  }
  fold('valign', 'vertical-align', (value) => MESSAGE_STYLE_RULES['vertical-align']!.test(value))
  if (keepColors) {
    fold('bgcolor', 'background-color', isAllowedColor, colorOf)
    fold('color', 'color', isAllowedColor, colorOf)
  }

  for (const name of PRESENTATIONAL) element.removeAttribute(name)
  if (style.cssText) element.setAttribute('style', style.cssText)
  else element.removeAttribute('style')
}

function lowerCase(value: string): string {
  return value.trim().toLowerCase()
}

function widthOf(value: string): string {
  const [, digits, percent] = /^(\d+(?:\.\d+)?)(%?)$/.exec(value.trim()) ?? []
  return digits ? `${digits}${percent || 'px'}` : ''
}

/** As browsers read the old attribute: it places the tables inside, too, but not the text in them. */
function alignmentOf(value: string): string {
  return lowerCase(value).replace(/^(?:left|center|right)$/, '-webkit-$&')
}

function colorOf(value: string): string {
  return lowerCase(value).replace(/^(?:[0-9a-f]{3}|[0-9a-f]{6})$/, '#$&')
}

/** Drops the attribute unless its value is allowed. */
export function filterAttribute(element: Element, name: string, allowed: (value: string) => boolean): void {
  const value = element.getAttribute(name)
  if (value !== null && !allowed(value)) element.removeAttribute(name)
}
