import { CLASS } from './class-names.ts'
import { focusableIn } from './focusable.ts'

/** The rows of the lists in the current section. */
const ROW = '[data-scroll-id]:not([hidden] *)'
const CHECKED_ROW = `${ROW}:is(:has(:checked), :checked + *)`
const OPEN_ROW = `${ROW}:is([aria-current="true"], [aria-pressed="true"])`
const GROUP = 'article, aside, fieldset, footer, header, section'
/** What can't be used, even if it still has the focus. The reader has it so that the keyboard scrolls the message. */
const UNUSABLE = `:disabled, [aria-disabled="true"], .${CLASS.readerScroll}:has(> .${CLASS.readerEmpty})`

export function isUsable(element: Element): boolean {
  return element.isConnected && !element.matches(UNUSABLE)
}

/**
 * Returns a function that finds the element to focus later: the element itself or, if it was removed, the nearest one.
 * Many buttons, such as "Delete", act on the checked or open row of a list. When that is closed or removed, the focus
 * goes to this row or to the one that has taken its place.
 */
export function focusReturnTarget(element: Element | null): () => HTMLElement | null {
  if (!(element instanceof HTMLElement) || element === document.body) return () => null
  const place = placeOf(element)
  const group = element.closest(GROUP)
  const row = rowFor(element)
  const rowPlace = row && placeOf(row)
  const isForOpenRow = row?.matches(OPEN_ROW) && !row.contains(element)
  const endOfRows = endOfRowsAbove(element)
  return () => {
    // While another row is being opened, the control is only disabled.
    if (element.isConnected && (isUsable(element) || !row || rowFor(element))) return element
    const isRowRemoved = row?.isConnected === false
    if (isInLoadingList(isRowRemoved ? rowPlace! : place)) return null
    if (endOfRows) return rowAt(endOfRows)
    if (!isRowRemoved) return nearestControl(place, row && !isInUse(row) ? null : group, row)
    // The next row may be open now, or the same one with another id, such as a draft that was saved.
    const openRow = isForOpenRow ? rowFor(areaOf(place)) : null
    return openRow ?? rowAt(rowPlace!) ?? nearestControl(place, group)
  }
}

function isInUse(row: Element): boolean {
  return row.matches(`${CHECKED_ROW}, ${OPEN_ROW}`)
}

/** Returns the row that contains the control, or the one that it acts on. */
function rowFor(element: Element): HTMLElement | null {
  const ownRow = element.closest<HTMLElement>(ROW)
  if (ownRow) return ownRow
  // Those behind a dialog can't have the focus, and change while somebody writes: a draft gets a new row when it is saved.
  const layer = element.closest('dialog') ?? document
  const rows = [CHECKED_ROW, OPEN_ROW].flatMap((selector) => [...layer.querySelectorAll<HTMLElement>(selector)])
  for (let area: Element | null = element; area && rows.length > 0; area = area.parentElement) {
    const row = rows.find((each) => area!.contains(each))
    if (row) return row
  }
  return null
}

/** Returns the place where more rows are added, if the control is below the rows of its list, such as "Load more". */
function endOfRowsAbove(element: Element): Range | null {
  if (element.closest(ROW)) return null
  const lastRow = [...(element.closest('.scroller')?.querySelectorAll(ROW) ?? [])].at(-1)
  if (!lastRow || placeOf(element).comparePoint(lastRow, 0) > 0) return null
  const place = placeOf(lastRow)
  place.collapse()
  return place
}

/** Browsers update a range: after the element was removed, it is where that was. */
function placeOf(element: Element): Range {
  const place = document.createRange()
  place.selectNode(element)
  return place
}

function areaOf({ startContainer: container }: Range): Element {
  return container instanceof Element ? container : document.body
}

/** Whether one of the new rows will get the focus. */
function isInLoadingList(place: Range): boolean {
  return areaOf(place).closest('.scroller')?.ariaBusy === 'true'
}

/** Returns the row after the place in its list, otherwise the last one. */
function rowAt(place: Range): HTMLElement | null {
  const rows = [...(areaOf(place).closest('.scroller')?.querySelectorAll(ROW) ?? [])]
  const row = rows.at(rows.findIndex((each) => place.comparePoint(each, 0) > 0))
  return row ? focusableIn(row) : null
}

/** Returns the nearest control of the dialog or the group, otherwise the row or, without one, the first of a list. */
function nearestControl(place: Range, group: Element | null, row?: HTMLElement | null): HTMLElement | null {
  const area = areaOf(place)
  const nodes = [...nodesAround(place)]
  const groupNodes = nodes.filter((node) => (area.closest('dialog') ?? group)?.contains(node))
  const target = firstControl(groupNodes) ?? (row && focusableIn(row)) ?? firstRow(area)
  // Another mailbox replaces the whole page. Then a row gets the focus as soon as the list has loaded.
  return target ?? (area.closest(`${GROUP}, dialog`) ? firstControl(nodes) : null)
}

function firstControl(nodes: Node[]): HTMLElement | null {
  for (const node of nodes) {
    const control = node instanceof Element ? focusableIn(node) : null
    if (control) return control
    // All its controls may be disabled at the moment.
    if (node instanceof HTMLDialogElement) return node
  }
  return null
}

function firstRow(element: Element): HTMLElement | null {
  for (let area: Element | null = element; area && area !== document.body; area = area.parentElement) {
    const row = [...area.querySelectorAll(ROW)].find((each) => each.checkVisibility())
    if (row) return focusableIn(row)
  }
  return null
}

/** The body has dialogs, menus and the page itself. When one of them is removed, none of the others is near. */
function* nodesAround({ startContainer, startOffset }: Range): Generator<Node> {
  if (startContainer === document.body) return
  const { childNodes } = startContainer
  if (childNodes[startOffset]) yield childNodes[startOffset]
  yield* withPrecedingSiblings(childNodes[startOffset - 1] ?? null)
  for (let ancestor: Node | null = startContainer; ancestor !== document.body; ancestor = ancestor!.parentNode)
    yield* withPrecedingSiblings(ancestor)
}

function* withPrecedingSiblings(node: Node | null): Generator<Node> {
  for (let each = node; each; each = each.previousSibling) yield each
}
