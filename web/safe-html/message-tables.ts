/**
 * Makes the tables of a message fit. Newsletters place their columns with tables: those are laid out anew for a narrow
 * pane. A table of data keeps its columns and is scaled down as a whole.
 */
export interface Measurement {
  /** Something is wider than the pane by itself. */
  wide: boolean
  width: number
  height: number
}

interface MessageTables {
  /** The tables whose sizes matter to their environment. */
  tables: HTMLTableElement[]
  /** Starts from the message as it was sent every time, so nothing adds up. */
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

const NARROWEST_CELL = 160
/** Wide data wraps its text before it is scaled further down than this. */
const LEAST_SCALE = 0.5

export function isLayoutTable(table: HTMLTableElement): boolean {
  const role = table.getAttribute('role')
  if (role === 'presentation') return true
  if (role === 'table' || own(table, 'caption, thead, th').length) return false
  const rows = [...table.rows]
  if (!rows.length) return false
  if (rows.every((row) => row.cells.length === 1) && table.querySelector(`${PARAGRAPHS}, ${HEADINGS}, table`))
    return true
  const cells = [...rows[0]!.cells]
  if (rows.length > 1 || cells.length < 2) return false
  const empty = (cell: Element) => !textOf(cell) && !cell.querySelector('img, table')
  if (cells.some(empty) && cells.some((cell) => textOf(cell).length >= 12)) return true
  return cells.every((cell) => own(cell, HEADINGS).length && own(cell, PARAGRAPHS).some((p) => textOf(p).length > 40))
}

export function prepareMessageTables(body: HTMLElement): MessageTables {
  const tops = findTopTables(body)
  const depths = Math.max(-1, ...tops.map((top) => top.depth)) + 1
  const levels = Array.from({ length: depths }, (_, depth) => tops.filter((top) => top.depth === depth))
  const forced = forcedStyles()

  function* fitTable({ table, layout, wrapper }: TopTable, fit: boolean): Steps<boolean> {
    const room = contentWidth(containerOf(table))
    yield
    // A layout table says how wide it wants to be; the cap of the base styles would hide that.
    if (layout) forced.set(table, { 'max-width': 'none' })
    yield
    const wide = table.offsetWidth > room + 1 || table.scrollWidth > room + 1
    if (layout && fit) {
      const narrow = wide || layoutTables(table).some(isCrampedTable)
      yield
      if (narrow) yield* reflow(table, room, forced)
      else forced.set(table, { 'max-width': '100%' })
      return wide
    }
    if (!wide) return false

    yield
    forced.set(wrapper, { width: '100%', height: 'auto' })
    table.before(wrapper)
    wrapper.append(table)
    if (!layout) forced.set(table, { width: 'max-content', 'max-width': `${room / LEAST_SCALE}px` })
    yield
    const width = Math.ceil(Math.max(room, table.offsetWidth, table.scrollWidth))
    yield
    forced.set(table, { width: `${width}px`, 'max-width': 'none' })
    yield
    const scale = fit ? room / width : 1
    const height = Math.ceil(table.offsetHeight * scale)
    yield
    forced.set(wrapper, { width: fit ? '100%' : `${width}px`, height: `${height}px` })
    forced.set(table, {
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
    tables: tops.map((top) => top.table),
    measure(width, fit) {
      forced.restore()
      for (const { table, wrapper, style } of tops) {
        if (wrapper.parentNode) wrapper.replaceWith(table)
        setStyle(table, style)
      }
      forced.set(body, { width: `${width}px` })
      let wide = false
      for (const level of levels) {
        const outcomes = inStep(level.map((top) => fitTable(top, fit)))
        wide ||= outcomes.includes(true)
      }
      // Tables inside have changed their heights since the outer ones were measured.
      for (const { table, wrapper } of levels.slice(0, -1).reverse().flat()) {
        if (!wrapper.parentNode) continue
        forced.set(wrapper, { height: `${Math.ceil(table.getBoundingClientRect().height)}px` })
      }
      const height = Math.max(1, Math.ceil(body.getBoundingClientRect().height))
      return { wide, width: Math.max(width, body.scrollWidth), height }
    },
  }
}

/** The outermost layout tables, and the data tables that no other data table holds. */
function findTopTables(body: HTMLElement): TopTable[] {
  const all = [...body.querySelectorAll('table')]
  const layouts = new Set(all.filter(isLayoutTable))
  for (const table of all) if (!layouts.has(table)) table.dataset.tavroDataTable = ''

  const tops = new Map<Element, TopTable>()
  for (const table of all) {
    const ancestors = ancestorTables(table)
    const layout = layouts.has(table)
    if (layout ? ancestors.length : ancestors.some((ancestor) => !layouts.has(ancestor))) continue
    const depth = ancestors.filter((ancestor) => tops.has(ancestor)).length
    tops.set(table, { table, layout, depth, wrapper: makeWrapper(body), style: table.getAttribute('style') })
  }
  return [...tops.values()]
}

function ancestorTables(table: HTMLTableElement): HTMLTableElement[] {
  const outer = table.parentElement?.closest('table')
  return outer ? [outer, ...ancestorTables(outer)] : []
}

function makeWrapper(body: HTMLElement): HTMLElement {
  const wrapper = body.ownerDocument.createElement('div')
  const styles = {
    display: 'block',
    position: 'relative',
    overflow: 'hidden',
    'max-width': 'none',
    'box-sizing': 'border-box',
  }
  force(wrapper, styles)
  return wrapper
}

/** Work that yields each time it turns from measuring to changing and back. */
type Steps<Outcome> = Generator<void, Outcome, void>

/** All measure, then all change: otherwise the browser would lay out the whole message anew for each table. */
function inStep<Outcome>(works: Steps<Outcome>[]): Outcome[] {
  const outcomes: Outcome[] = []
  for (let running = works; running.length; ) {
    running = running.filter((work) => {
      const { done, value } = work.next()
      if (done) outcomes.push(value)
      return !done
    })
  }
  return outcomes
}

/** Lets the table's columns go below each other where they have become too narrow to read. */
function* reflow(table: HTMLTableElement, room: number, forced: ForcedStyles): Steps<void> {
  const taken = layoutTables(table).map((each) => ({ table: each, nodes: nodesOf(each) }))
  const padding = room <= 480 ? 16 : 24
  for (const { table } of taken) forced.set(table, { width: '100%', 'max-width': '100%' })
  yield
  const padded = taken.flatMap(({ nodes }) => nodes).map((node) => [node, widePaddings(node, padding)] as const)
  yield
  for (const [node, sides] of padded) {
    if (sides.length) forced.set(node, Object.fromEntries(sides.map((side) => [side, `${padding}px`])))
  }
  yield
  const cramped = layoutTables(table).filter(isCrampedTable)
  yield
  const stack = (nodes: HTMLElement[]) => {
    for (const node of nodes) forced.set(node, { display: 'block', width: '100%', 'max-width': '100%' })
  }
  const around = new Set(cramped.flatMap((inner) => [inner, ...ancestorTables(inner)]))
  for (const { table, nodes } of taken) if (around.has(table)) stack(nodes)
  yield
  const tooWide = table.offsetWidth > room + 1 || table.scrollWidth > table.clientWidth + 1
  yield
  if (tooWide) for (const { nodes } of taken) stack(nodes)
}

const PADDINGS = ['padding-top', 'padding-right', 'padding-bottom', 'padding-left']

function widePaddings(node: HTMLElement, widest: number): string[] {
  const style = getComputedStyle(node)
  return PADDINGS.filter((side) => Number.parseFloat(style.getPropertyValue(side)) > widest)
}

/** A table with its own row groups, rows and cells. */
function nodesOf(table: HTMLTableElement): HTMLElement[] {
  return [table, ...own(table, 'thead, tbody, tfoot, tr, td, th')]
}

/** A layout table and those inside it, but for what a table of data holds. */
function layoutTables(table: HTMLTableElement): HTMLTableElement[] {
  return [table, ...table.querySelectorAll('table')].filter((each) => !each.closest('[data-tavro-data-table]'))
}

function isCrampedTable(table: HTMLTableElement): boolean {
  return own(table, 'td, th').some(isCramped)
}

function isCramped(cell: HTMLElement): boolean {
  const text = [
    ...own(cell, PARAGRAPHS).map((p) => [p, 40] as const),
    ...own(cell, HEADINGS).map((h) => [h, 12] as const),
  ]
  const narrow = contentWidth(cell) < NARROWEST_CELL
  return (narrow && text.some(([element, least]) => textOf(element).length >= least)) || hasNarrowText(cell)
}

/** Whether some text of the cell's own runs down it, a word or less to a line. */
function hasNarrowText(cell: HTMLElement): boolean {
  return textGroups(cell).some((nodes) => {
    const text = collapse(nodes.map((node) => node.data).join(''))
    if (text.length < 12) return false
    const lines = countLines(nodes)
    return lines >= 2 && (lines >= 0.75 * text.split(' ').length || (lines >= 4 && text.length / lines < 9))
  })
}

/** The text of a cell in runs that no block and no line break divides. */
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

/** An inline parent has no width of its own. */
function containerOf(table: HTMLElement): HTMLElement {
  let parent = table.parentElement!
  while (parent.parentElement && getComputedStyle(parent).display === 'inline') parent = parent.parentElement
  return parent
}

function contentWidth(element: HTMLElement): number {
  const { paddingLeft, paddingRight } = getComputedStyle(element)
  return Math.max(1, element.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight))
}

/** The matching elements that belong to this table or cell, and not to a table inside it. */
function own<E extends Element = HTMLElement>(container: Element, selector: string): E[] {
  const table = container.closest('table')
  return [...container.querySelectorAll<E>(selector)].filter((element) => element.closest('table') === table)
}

function textOf(element: Element): string {
  return collapse(element.textContent ?? '')
}

function collapse(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

interface ForcedStyles {
  set(element: HTMLElement, styles: Record<string, string>): void
  restore(): void
}

function forcedStyles(): ForcedStyles {
  const originals = new Map<HTMLElement, string | null>()
  return {
    set(element, styles) {
      if (!originals.has(element)) originals.set(element, element.getAttribute('style'))
      force(element, styles)
    },
    restore() {
      for (const [element, style] of originals) setStyle(element, style)
      originals.clear()
    },
  }
}

function force(element: HTMLElement, styles: Record<string, string>): void {
  for (const [property, value] of Object.entries(styles)) element.style.setProperty(property, value, 'important')
}

function setStyle(element: HTMLElement, style: string | null): void {
  if (style === null) element.removeAttribute('style')
  else element.setAttribute('style', style)
}
