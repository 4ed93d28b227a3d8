/*
 * Checks how stored library records are cleaned up when read, and how two libraries with the same
 * scope share one record in the browser's storage.
 */
import { beforeEach, expect, test } from 'vitest'
import { FileLibrary, parseFileLibrary } from './file-library.ts'

beforeEach(() => localStorage.clear())

test('ignores invalid values in a stored record', () => {
  // Of the two entries for "a" the newer one stays, without its extra property. The times 0 and
  // "x" are invalid.
  const recent = [
    { id: 'a', opened: 1 },
    { id: 'b', opened: 3 },
    { id: 'a', opened: 2, more: true },
    { id: 'c', opened: 0 },
    { id: 'd', opened: 'x' },
    null,
  ]
  const stored = JSON.stringify({ view: 'tiles', favorites: ['x', 'y', 'x', '', 'a\nb', 7], recent })
  const opened = [
    { id: 'b', opened: 3 },
    { id: 'a', opened: 2 },
  ]
  expect(parseFileLibrary(stored)).toEqual({ view: 'list', favorites: ['x', 'y'], recent: opened })
  for (const invalid of [null, '{', '[]', ' '.repeat(700_001)])
    expect(parseFileLibrary(invalid)).toEqual({ view: 'list', favorites: [], recent: [] })
})

test('combines the favorites of two tabs, up to 200', () => {
  const [one, other] = [new FileLibrary('s'), new FileLibrary('s')]
  const stop = other.start()
  one.favorite('a')
  // A window gets no storage event for its own writes. "a" appears here because `favorite` reads
  // the stored record again before it adds "b".
  other.favorite('b')
  expect(other.state.value.favorites).toEqual(['a', 'b'])
  // After "a" and "b", n0 to n197 fill the list to 200, and n198 is refused.
  for (let number = 0; number < 199; number++) other.favorite(`n${number}`)
  expect(other.state.value.favorites).toHaveLength(200)
  expect(other.state.error).toBe('You have 200 favorites. Remove one before adding another.')
  stop()
})
