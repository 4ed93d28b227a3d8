import { asObject, isObject } from '../../../shared/lib/json.ts'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import { readStored, writeStored } from '../../lib/browser-storage.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { Store } from '../../lib/store.ts'

export interface FileLibraryRecord {
  view: 'list' | 'grid'
  /** Ids, in the order in which they were added. */
  favorites: string[]
  /** The newest first. */
  recent: { id: string; opened: number }[]
}

interface LibraryState {
  value: FileLibraryRecord
  error: string
}

const KEY = 'tavro.file-library.v1:'
const LONGEST_RECORD = 700_000
const MOST_FAVORITES = 200
const MOST_RECENT = 100
const NOT_KEPT = 'File shortcuts could not be saved on this device. Changes will last only in this tab.'

/** What this device keeps of one file account: favorites, what was opened, and how files are shown. */
export class FileLibrary extends Store<LibraryState> {
  #key = ''

  constructor(scope: string) {
    super({ value: parseFileLibrary(null), error: '' })
    this.open(scope)
    this.effect(
      () => [],
      () => {
        const changed = ({ key }: StorageEvent) => {
          if (key === null || key === this.#key) this.set({ value: readFileLibrary(this.#key) })
        }
        window.addEventListener('storage', changed)
        return () => window.removeEventListener('storage', changed)
      },
    )
  }

  /** Shows that of another account. */
  open(scope: string): void {
    this.#key = KEY + scope
    this.set({ value: readFileLibrary(this.#key), error: '' })
  }

  update(change: (record: FileLibraryRecord) => FileLibraryRecord): void {
    // Other tabs may have changed it, unless this one could not write.
    const before = this.state.error ? this.state.value : readFileLibrary(this.#key)
    try {
      const value = change(before)
      this.set({ value, error: writeStored(this.#key, JSON.stringify(value)) ? '' : NOT_KEPT })
    } catch (error) {
      this.set({ error: errorMessage(error, 'File shortcuts could not be updated.') })
    }
  }

  isFavorite(id: string): boolean {
    return this.state.value.favorites.includes(id)
  }

  /** Adds it, or takes it away. */
  favorite(id: string): void {
    this.update((record) => {
      const others = record.favorites.filter((other) => other !== id)
      if (others.length < record.favorites.length) return { ...record, favorites: others }
      if (others.length >= MOST_FAVORITES) throw new Error('You have 200 favorites. Remove one before adding another.')
      return { ...record, favorites: [...others, id] }
    })
  }

  opened(id: string): void {
    this.update((record) => {
      const others = record.recent.filter((other) => other.id !== id)
      return { ...record, recent: [{ id, opened: Date.now() }, ...others].slice(0, MOST_RECENT) }
    })
  }

  /** Forgets what is gone. */
  prune(ids: string[]): void {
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

/** Whatever is wrong in a stored record is left out of it. */
export function parseFileLibrary(stored: string | null): FileLibraryRecord {
  const { view, favorites, recent } = parsed(stored)
  const opened = list(recent)
    .filter(isOpened)
    .map(({ id, opened }) => ({ id, opened }))
    .sort((one, other) => other.opened - one.opened)
  const newest = new Map(opened.toReversed().map((entry) => [entry.id, entry]))
  return {
    view: view === 'grid' ? 'grid' : 'list',
    favorites: [...new Set(list(favorites).filter(isValidFileId))].slice(0, MOST_FAVORITES),
    recent: opened.filter((entry) => newest.get(entry.id) === entry).slice(0, MOST_RECENT),
  }
}

function parsed(stored: string | null): Record<string, unknown> {
  if (!stored || stored.length > LONGEST_RECORD) return {}
  try {
    const value: unknown = JSON.parse(stored)
    return asObject(value)
  } catch {
    return {}
  }
}

function list(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

function isOpened(entry: unknown): entry is FileLibraryRecord['recent'][number] {
  if (!isObject(entry) || !isValidFileId(entry.id)) return false
  return typeof entry.opened === 'number' && Number.isFinite(entry.opened) && entry.opened > 0
}

function isValidFileId(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= 2048 && !hasControlCharacters(value)
}
