import { whole } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'

const MOST_TRIES = 10
/** A page ends with several objects to go on from, as the last may leave. */
const MOST_ANCHORS = 3

/** Where a reader is in a list, and which state of the list the pages before belong to. */
interface Continuation {
  position: number
  state?: string | null
}

/** Refuses a later page when the list is no longer the one whose first page was shown. */
export function sameList({ position, state }: Continuation, now: unknown, message: string): void {
  const compared = position !== 0 && typeof state === 'string'
  if (compared && state !== now) throw refreshRequired(message)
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
  most: number
  changed: () => Failure
  tooLong: () => Failure
}

/** Reads a list to its end, page after page; anew when it changes meanwhile. */
export async function wholeList<Page extends ListPage>(
  readPage: (position: number) => Promise<Page>,
  { most, changed, tooLong }: WholeListOptions,
): Promise<Page[]> {
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const pages = await unchangedList(readPage, { most, tooLong })
    if (pages) return pages
  }
  throw changed()
}

async function unchangedList<Page extends ListPage>(
  readPage: (position: number) => Promise<Page>,
  { most, tooLong }: Omit<WholeListOptions, 'changed'>,
): Promise<Page[] | undefined> {
  const pages: Page[] = []
  let state: string | undefined
  let before = 0
  for (let position = 0; position < most; ) {
    const page = await readPage(position)
    // Cyrus gives each page a state of its own, which the page keeps until something in it changes.
    if (state !== undefined && page.state !== state && (await readPage(before)).state !== state) return undefined
    if (page.ids.length === 0) return pages
    pages.push(page)
    before = position
    position += page.ids.length
    if (whole(page.total) && position >= page.total) return pages
    state = typeof page.state === 'string' ? page.state : undefined
  }
  throw tooLong()
}

/** The part of a list that a query asks for. */
export type Place = { position: number } | { anchor: string; anchorOffset: number }

/** What a reader quotes to go on: how far a page went, and what it ended with. */
export function endOfPage(ids: readonly string[], position: number): string {
  return [position + ids.length, ...ids.slice(-MOST_ANCHORS).reverse()].join(' ')
}

/** The place in that list where a reader goes on. One counted from the top would move with everybody's changes. */
export async function readOnFrom<Page>(
  position: number,
  end: string,
  read: (place: Place) => Promise<Page>,
  changed: () => Failure,
): Promise<Page> {
  const [counted, ...anchors] = end.split(' ')
  const anchorOffset = 1 + position - Number(counted)
  if (!Number.isSafeInteger(anchorOffset)) throw changed()
  for (const anchor of anchors)
    try {
      return await read({ anchor, anchorOffset })
    } catch (error) {
      if (!(error instanceof Failure && error.status === 409)) throw error
    }
  throw changed()
}

export function nextPosition(position: number, count: number, total: number | null): number | null {
  const next = position + count
  return count > 0 && (total === null || next < total) ? next : null
}
