/**
 * The result of fitting a message into the pane. Newsletters use tables for their layout, which is reflowed in a narrow
 * pane. Data tables keep their columns and are scaled down as a whole.
 */
export interface Measurement {
  /** Whether some content is wider than the pane. */
  wide: boolean
  width: number
  height: number
}

interface MessageTables {
  /** The tables that affect the size of the message. */
  tables: HTMLTableElement[]
  /** Restores the original message first, so that repeated calls give the same result. */
  measure(width: number, fit: boolean): Measurement
}

interface TopTable {
  table: HTMLTableElement
  layout: boolean
  depth: number
  wrapper: HTMLElement
  style: string | null
}

const PARAGRAPHS = 'p'
const HEADINGS = 'h1, h2, h3, h4, h5, h6'
const BLOCKS = 'div, p, h1, h2, h3, h4, h5, h6, li, td, th, blockquote, dd, dt, pre'

const MIN_CELL_WIDTH = 160
/** Lines with more characters are long enough to read, even if each has only a part of a long link. */
const MAX_NARROW_LINE = 20
/** Wide data tables wrap their text before they are scaled down further than this. */
const MIN_SCALE = 0.5

export function isLayoutTable(table: HTMLTableElement): boolean {
  const role = table.getAttribute('role')
  if (role === 'presentation') return true
  if (role === 'table' || ownElements(table, 'caption, thead, th').length) return false
  const rows = [...table.rows]
  if (!rows.length) return false
  if (rows.every((row) => row.cells.length === 1) && table.querySelector(`${PARAGRAPHS}, ${HEADINGS}, table`))
    return true
  const cells = [...rows[0]!.cells]
  if (rows.length > 1 || cells.length < 2) return false
  const empty = (cell: Element) => !textOf(cell) && !cell.querySelector('img, table')
  if (cells.some(empty) && cells.some((cell) => textOf(cell).length >= 12)) return true
  return cells.every(
    (cell) =>
      ownElements(cell, HEADINGS).length &&
      ownElements(cell, PARAGRAPHS).some((paragraph) => textOf(paragraph).length > 40),
  )
}

export function prepareMessageTables(body: HTMLElement): MessageTables {
  const topTables = findTopTables(body)
  const depths = Math.max(-1, ...topTables.map((top) => top.depth)) + 1
  const levels = Array.from({ length: depths }, (_, depth) => topTables.filter((top) => top.depth === depth))
  const overrides = createStyleOverrides()

  function* fitTable({ table, layout, wrapper }: TopTable, fit: boolean): Steps<boolean> {
    const availableWidth = contentWidth(containerOf(table))
    const { maxWidth } = getComputedStyle(table)
    yield
    // A limit would hide the width that a layout table needs.
    if (layout) overrides.set(table, { 'max-width': 'none' })
    yield
    const isTooWide = table.offsetWidth > availableWidth + 1 || table.scrollWidth > availableWidth + 1
    if (layout && fit) {
      const needsReflow = isTooWide || layoutTables(table).some(isCrampedTable)
      yield
      if (needsReflow) yield* reflow(table, availableWidth, overrides)
      else overrides.set(table, { 'max-width': maxWidth })
      return isTooWide
    }
    if (!isTooWide) return false

    yield
    overrides.set(wrapper, { width: '100%', height: 'auto' })
    table.before(wrapper)
    wrapper.append(table)
    if (!layout) overrides.set(table, { width: 'max-content', 'max-width': `${availableWidth / MIN_SCALE}px` })
    yield
    const width = Math.ceil(Math.max(availableWidth, table.getBoundingClientRect().width, table.scrollWidth))
    yield
    overrides.set(table, { width: `${width}px`, 'max-width': 'none' })
    yield
    const scale = fit ? availableWidth / width : 1
    const height = Math.ceil(table.offsetHeight * scale)
    yield
    overrides.set(wrapper, { width: fit ? '100%' : `${width}px`, height: `${height}px` })
    overrides.set(table, {
      position: 'absolute',
      top: '0',
      left: '0',
      margin: '0',
      'transform-origin': '0 0',
      transform: `scale(${scale})`,
    })
    return true
  }

  return {
    tables: topTables.map((top) => top.table),
    measure(width, fit) {
      overrides.restore()
      for (const { table, wrapper, style } of topTables) {
        if (wrapper.parentNode) wrapper.replaceWith(table)
        setStyle(table, style)
      }
      overrides.set(body, { width: `${width}px` })
      let wide = false
      for (const level of levels) {
        const outcomes = runInLockstep(level.map((top) => fitTable(top, fit)))
        wide ||= outcomes.includes(true)
      }
      // The heights of inner tables have changed since the outer ones were measured.
      for (const { table, wrapper } of levels.slice(0, -1).reverse().flat()) {
        if (!wrapper.parentNode) continue
        overrides.set(wrapper, { height: `${Math.ceil(table.getBoundingClientRect().height)}px` })
      }
      const height = Math.max(1, Math.ceil(body.getBoundingClientRect().height))
      return { wide, width: Math.max(width, body.scrollWidth), height }
    },
  }
}

/** Returns the outermost layout tables, and the data tables that aren't inside another data table. */
function findTopTables(body: HTMLElement): TopTable[] {
  const tables = [...body.querySelectorAll('table')]
  const layouts = new Set(tables.filter(isLayoutTable))
  for (const table of tables) if (!layouts.has(table)) table.dataset.tavroDataTable = ''

  const topTables = new Map<Element, TopTable>()
  for (const table of tables) {
    const ancestors = ancestorTables(table)
    const layout = layouts.has(table)
    if (layout ? ancestors.length : ancestors.some((ancestor) => !layouts.has(ancestor))) continue
    const depth = ancestors.filter((ancestor) => topTables.has(ancestor)).length
    topTables.set(table, { table, layout, depth, wrapper: createWrapper(body), style: table.getAttribute('style') })
  }
  return [...topTables.values()]
}

function ancestorTables(table: HTMLTableElement): HTMLTableElement[] {
  const outer = table.parentElement?.closest('table')
  return outer ? [outer, ...ancestorTables(outer)] : []
}

function createWrapper(body: HTMLElement): HTMLElement {
  const wrapper = body.ownerDocument.createElement('div')
  const styles = {
    display: 'block',
    position: 'relative',
    overflow: 'hidden',
    'max-width': 'none',
    'box-sizing': 'border-box',
  }
  setImportant(wrapper, styles)
  return wrapper
}

/** A generator that yields each time it switches between measuring and changing the document. */
type Steps<Outcome> = Generator<void, Outcome, void>

/**
 * Runs the generators in parallel, so that all of them measure before any of them changes the document. Otherwise the
 * browser would lay out the whole message again for each table.
 */
function runInLockstep<Outcome>(generators: Steps<Outcome>[]): Outcome[] {
  const outcomes: Outcome[] = []
  for (let running = generators; running.length; ) {
    running = running.filter((generator) => {
      const { done, value } = generator.next()
      if (done) outcomes.push(value)
      return !done
    })
  }
  return outcomes
}

/** Stacks the columns of a table where they have become too narrow to read. */
function* reflow(table: HTMLTableElement, availableWidth: number, overrides: StyleOverrides): Steps<void> {
  const tables = layoutTables(table).map((each) => ({ table: each, nodes: nodesOf(each) }))
  const padding = availableWidth <= 480 ? 16 : 24
  for (const { table } of tables) overrides.set(table, { width: '100%', 'max-width': '100%' })
  yield
  const padded = tables.flatMap(({ nodes }) => nodes).map((node) => [node, widePaddings(node, padding)] as const)
  yield
  for (const [node, sides] of padded) {
    if (sides.length) overrides.set(node, Object.fromEntries(sides.map((side) => [side, `${padding}px`])))
  }
  yield
  const cramped = layoutTables(table).filter(isCrampedTable)
  yield
  const stack = (nodes: HTMLElement[]) => {
    for (const node of nodes) overrides.set(node, { display: 'block', width: '100%', 'max-width': '100%' })
  }
  const affectedTables = new Set(cramped.flatMap((inner) => [inner, ...ancestorTables(inner)]))
  for (const { table, nodes } of tables) if (affectedTables.has(table)) stack(nodes)
  yield
  const isTooWide = table.offsetWidth > availableWidth + 1 || table.scrollWidth > table.clientWidth + 1
  yield
  if (isTooWide) for (const { nodes } of tables) stack(nodes)
}

const PADDINGS = ['padding-top', 'padding-right', 'padding-bottom', 'padding-left']

function widePaddings(node: HTMLElement, maxPadding: number): string[] {
  const style = getComputedStyle(node)
  return PADDINGS.filter((side) => Number.parseFloat(style.getPropertyValue(side)) > maxPadding)
}

/** Returns a table with its row groups, rows and cells, but without those of nested tables. */
function nodesOf(table: HTMLTableElement): HTMLElement[] {
  return [table, ...ownElements(table, 'thead, tbody, tfoot, tr, td, th')]
}

/** Returns a layout table and all layout tables inside it, except those inside a data table. */
function layoutTables(table: HTMLTableElement): HTMLTableElement[] {
  return [table, ...table.querySelectorAll('table')].filter((each) => !each.closest('[data-tavro-data-table]'))
}

function isCrampedTable(table: HTMLTableElement): boolean {
  return ownElements(table, 'td, th').some(isCramped)
}

function isCramped(cell: HTMLElement): boolean {
  const text = [
    ...ownElements(cell, PARAGRAPHS).map((paragraph) => [paragraph, 40] as const),
    ...ownElements(cell, HEADINGS).map((heading) => [heading, 12] as const),
  ]
  const isNarrow = contentWidth(cell) < MIN_CELL_WIDTH
  return (isNarrow && text.some(([element, minLength]) => textOf(element).length >= minLength)) || hasNarrowText(cell)
}

/** Whether some text in the cell is so narrow that there is about one word per line. */
function hasNarrowText(cell: HTMLElement): boolean {
  return textGroups(cell).some((nodes) => {
    const text = collapse(nodes.map((node) => node.data).join(''))
    if (text.length < 12) return false
    const lines = countLines(nodes)
    if (lines < 2 || text.length / lines > MAX_NARROW_LINE) return false
    return lines >= 0.75 * text.split(' ').length || (lines >= 4 && text.length / lines < 9)
  })
}

/** Returns the text nodes of a cell, grouped by block and line break. */
function textGroups(cell: HTMLElement): Text[][] {
  const groups = new Map<Element, Text[][]>()
  const runsOf = (node: Node) => {
    const block = node.parentElement!.closest(BLOCKS) ?? cell
    const runs = groups.get(block) ?? [[]]
    groups.set(block, runs)
    return runs
  }
  const walker = cell.ownerDocument.createTreeWalker(cell, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT, (node) =>
    node.nodeName === 'TABLE' ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT,
  )
  while (walker.nextNode()) {
    const node = walker.currentNode
    if (node.nodeName === 'BR') runsOf(node).push([])
    else if (node.nodeType === Node.TEXT_NODE && node.nodeValue?.trim())
      runsOf(node)
        .at(-1)!
        .push(node as Text)
  }
  return [...groups.values()].flat()
}

function countLines(nodes: Text[]): number {
  const range = nodes[0]!.ownerDocument.createRange()
  const boxes = nodes.flatMap((node) => {
    range.selectNodeContents(node)
    return [...range.getClientRects()].filter((box) => box.width > 0)
  })
  let lines = 0
  let bottom = Number.NEGATIVE_INFINITY
  for (const box of boxes.sort((a, b) => a.top - b.top)) {
    if (box.top >= bottom - 1) lines++
    bottom = Math.max(bottom, box.bottom)
  }
  return lines
}

/** Returns the nearest ancestor that isn't inline, because inline elements have no width. */
function containerOf(table: HTMLElement): HTMLElement {
  let parent = table.parentElement!
  while (parent.parentElement && getComputedStyle(parent).display === 'inline') parent = parent.parentElement
  return parent
}

function contentWidth(element: HTMLElement): number {
  const { paddingLeft, paddingRight } = getComputedStyle(element)
  return Math.max(1, element.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight))
}

/** Returns the matching elements, except those in nested tables. */
function ownElements<E extends Element = HTMLElement>(container: Element, selector: string): E[] {
  const table = container.closest('table')
  return [...container.querySelectorAll<E>(selector)].filter((element) => element.closest('table') === table)
}

function textOf(element: Element): string {
  return collapse(element.textContent ?? '')
}

function collapse(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

interface StyleOverrides {
  set(element: HTMLElement, styles: Record<string, string>): void
  restore(): void
}

function createStyleOverrides(): StyleOverrides {
  const originals = new Map<HTMLElement, string | null>()
  return {
    set(element, styles) {
      if (!originals.has(element)) originals.set(element, element.getAttribute('style'))
      setImportant(element, styles)
    },
    restore() {
      for (const [element, style] of originals) setStyle(element, style)
      originals.clear()
    },
  }
}

function setImportant(element: HTMLElement, styles: Record<string, string>): void {
  for (const [property, value] of Object.entries(styles)) element.style.setProperty(property, value, 'important')
}

function setStyle(element: HTMLElement, style: string | null): void {
  if (style === null) element.removeAttribute('style')
  else element.setAttribute('style', style)
}
