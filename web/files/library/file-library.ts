/*
 * Keeps one record per account in the browser's storage and mirrors it in a store that the page
 * can watch. Each change goes through `update`, which normally starts from the stored record,
 * applies the change and writes the result back. Storage events bring in what other tabs wrote.
 * Everything read from storage passes through parseFileLibrary, so damaged or foreign data ends up
 * as a valid record.
 */
import { isObject, objectOf } from '../../../shared/lib/json.ts'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import { readStored, writeStored } from '../../lib/browser-storage.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { Store } from '../../lib/store.ts'

export interface FileLibraryRecord {
  view: 'list' | 'grid'
  /** The ids, in the order in which they were added. */
  favorites: string[]
  /** The newest one comes first. */
  recent: { id: string; opened: number }[]
}

interface LibraryState {
  value: FileLibraryRecord
  error: string
}

const KEY = 'tavro.file-library.v1:'
const MAX_RECORD_LENGTH = 700_000
const MAX_FAVORITES = 200
const MAX_RECENT = 100
const NOT_SAVED = 'File shortcuts could not be saved on this device. Changes will last only in this tab.'

/** The favorites, recent files and layout for one account, stored on this device. */
export class FileLibrary extends Store<LibraryState> {
  /**
   * The storage listener reads this key when an event arrives, so it follows a switch to another
   * account without being registered again.
   */
  #key = ''

  constructor(scope: string) {
    // The store needs a state before `this` can be used. Parsing null gives the empty record, and
    // `open` then loads the real one.
    super({ value: parseFileLibrary(null), error: '' })
    this.open(scope)
    this.effect(
      () => [],
      () => {
        const handleStorage = ({ key }: StorageEvent) => {
          // The key is null when the whole storage was cleared.
          if (key === null || key === this.#key) this.set({ value: readFileLibrary(this.#key) })
        }
        window.addEventListener('storage', handleStorage)
        return () => window.removeEventListener('storage', handleStorage)
      },
    )
  }

  /** Switches to another account. */
  open(scope: string): void {
    this.#key = KEY + scope
    this.set({ value: readFileLibrary(this.#key), error: '' })
  }

  /**
   * `change` must return a new record and may throw to refuse the change.
   */
  update(change: (record: FileLibraryRecord) => FileLibraryRecord): void {
    // Other tabs may have changed the stored record. But if this tab can't write, its own state is newer.
    const current = this.state.error ? this.state.value : readFileLibrary(this.#key)
    try {
      const value = change(current)
      // The new value is shown even if it could not be written, and then lasts only in this tab.
      this.set({ value, error: writeStored(this.#key, JSON.stringify(value)) ? '' : NOT_SAVED })
    } catch (error) {
      // A refused change, such as a 201st favorite, leaves the value and the stored record as they
      // were.
      this.set({ error: errorMessage(error, 'File shortcuts could not be updated.') })
    }
  }

  isFavorite(id: string): boolean {
    return this.state.value.favorites.includes(id)
  }

  /** Adds or removes a favorite. */
  favorite(id: string): void {
    this.update((record) => {
      const remaining = record.favorites.filter((other) => other !== id)
      // A shorter list means that the id was a favorite and is now removed. This comes before the
      // limit check, so removing still works with 200 favorites.
      if (remaining.length < record.favorites.length) return { ...record, favorites: remaining }
      if (remaining.length >= MAX_FAVORITES)
        throw new Error('You have 200 favorites. Remove one before adding another.')
      return { ...record, favorites: [...remaining, id] }
    })
  }

  /**
   * Opening a file again moves it to the front instead of listing it twice. With 100 other files
   * in the list, the last one drops out.
   */
  opened(id: string): void {
    this.update((record) => {
      const others = record.recent.filter((other) => other.id !== id)
      return { ...record, recent: [{ id, opened: Date.now() }, ...others].slice(0, MAX_RECENT) }
    })
  }

  /** Removes files that no longer exist. */
  prune(ids: string[]): void {
    // Without ids there is nothing to change, so reading and writing the record is skipped.
    if (ids.length === 0) return
    this.update((record) => ({
      ...record,
      favorites: record.favorites.filter((id) => !ids.includes(id)),
      recent: record.recent.filter(({ id }) => !ids.includes(id)),
    }))
  }
}

function readFileLibrary(key: string): FileLibraryRecord {
  return parseFileLibrary(readStored(key))
}

/** Parses a stored record, and ignores invalid values. */
export function parseFileLibrary(stored: string | null): FileLibraryRecord {
  const { view, favorites, recent } = parseRecord(stored)
  const opened = toArray(recent)
    .filter(isRecentFile)
    .map(({ id, opened }) => ({ id, opened }))
    .sort((one, other) => other.opened - one.opened)
  // A map keeps the last entry set for an id, so the list is reversed to set the newest last. For
  // "a" opened at 2 and at 1, the entry with 2 wins, and the filter below keeps just that object.
  const newest = new Map(opened.toReversed().map((entry) => [entry.id, entry]))
  return {
    view: view === 'grid' ? 'grid' : 'list',
    favorites: [...new Set(toArray(favorites).filter(isValidFileId))].slice(0, MAX_FAVORITES),
    recent: opened.filter((entry) => newest.get(entry.id) === entry).slice(0, MAX_RECENT),
  }
}

function parseRecord(stored: string | null): Record<string, unknown> {
  // The length is checked before parsing, so an oversized text is never parsed. An empty object
  // leads to the default for each property.
  if (!stored || stored.length > MAX_RECORD_LENGTH) return {}
  try {
    const value: unknown = JSON.parse(stored)
    return objectOf(value)
  } catch {
    return {}
  }
}

function toArray(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

/**
 * The times are subtracted for sorting, so they must be finite. JSON can contain 1e999, which is
 * read as Infinity, and Infinity minus Infinity is NaN.
 */
function isRecentFile(entry: unknown): entry is FileLibraryRecord['recent'][number] {
  if (!isObject(entry) || !isValidFileId(entry.id)) return false
  return typeof entry.opened === 'number' && Number.isFinite(entry.opened) && entry.opened > 0
}

function isValidFileId(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= 2048 && !hasControlCharacters(value)
}
