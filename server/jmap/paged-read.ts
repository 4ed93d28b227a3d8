import { isWholeNumber } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'

const MAX_ATTEMPTS = 10
/** How many of its last ids a page cursor contains, in case some of them are removed from the list. */
const MAX_ANCHORS = 3

interface Continuation {
  position: number
  /** The state of the list when its first page was read. */
  state?: string | null
}

/** Throws a failure with the message if the list has changed since its first page was read. */
export function checkListState({ position, state }: Continuation, currentState: unknown, message: string): void {
  const hasState = position !== 0 && typeof state === 'string'
  if (hasState && state !== currentState) throw refreshRequired(message)
}

export function refreshRequired(message: string): Failure {
  return new Failure(409, 'REFRESH_REQUIRED', message)
}

export interface ListPage {
  ids: string[]
  state: unknown
  total: unknown
}

interface WholeListOptions {
  maxLength: number
  changed: () => Failure
  tooLong: () => Failure
}

/** Reads all pages of a list. Starts again if the list changes meanwhile. */
export async function readWholeList<Page extends ListPage>(
  readPage: (position: number) => Promise<Page>,
  { maxLength, changed, tooLong }: WholeListOptions,
): Promise<Page[]> {
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const pages = await readUnchangedList(readPage, { maxLength, tooLong })
    if (pages) return pages
  }
  throw changed()
}

/** Returns undefined if the list changes meanwhile. */
async function readUnchangedList<Page extends ListPage>(
  readPage: (position: number) => Promise<Page>,
  { maxLength, tooLong }: Omit<WholeListOptions, 'changed'>,
): Promise<Page[] | undefined> {
  const pages: Page[] = []
  let state: string | undefined
  let previousPosition = 0
  for (let position = 0; position < maxLength; ) {
    const page = await readPage(position)
    // In Cyrus each page has its own state. So if two pages differ, the previous one is read again to see if it has
    // changed.
    if (state !== undefined && page.state !== state && (await readPage(previousPosition)).state !== state)
      return undefined
    if (page.ids.length === 0) return pages
    pages.push(page)
    previousPosition = position
    position += page.ids.length
    if (isWholeNumber(page.total) && position >= page.total) return pages
    state = typeof page.state === 'string' ? page.state : undefined
  }
  throw tooLong()
}

/** The arguments of a query that say where a page starts (RFC 8620, section 5.5). */
export type PageStart = { position: number } | { anchor: string; anchorOffset: number }

/** Identifies the end of a page, so that `readFromCursor` can read the next one. */
export function pageCursor(ids: readonly string[], position: number): string {
  return [position + ids.length, ...ids.slice(-MAX_ANCHORS).reverse()].join(' ')
}

/**
 * Reads a page that follows another one. It starts after an object of that page, since a plain position would be wrong
 * once something was added or removed before it.
 */
export async function readFromCursor<Page>(
  position: number,
  cursor: string,
  read: (start: PageStart) => Promise<Page>,
  changed: () => Failure,
): Promise<Page> {
  const [end, ...anchors] = cursor.split(' ')
  const anchorOffset = 1 + position - Number(end)
  if (!Number.isSafeInteger(anchorOffset)) throw changed()
  for (const anchor of anchors)
    try {
      return await read({ anchor, anchorOffset })
    } catch (error) {
      if (!(error instanceof Failure && error.status === 409)) throw error
    }
  throw changed()
}

/** Where the next page starts, or null after the last one. */
export function nextPosition(position: number, count: number, total: number | null): number | null {
  const next = position + count
  return count > 0 && (total === null || next < total) ? next : null
}
