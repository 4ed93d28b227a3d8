/*
 * Tests TagCatalogStore with the browser's localStorage and, where sync matters, a small server
 * kept in memory. The cases cover saving on the device, saving during a reload, switching sync on
 * and off, invalid responses and a scan for tags. They share one scope, so storage is cleared
 * before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { TagCatalogAction, TagDefinition } from '../../../shared/mail/organizing.ts'
import type { LiveSource } from '../../api/source.ts'
import { testMessage } from '../test-mail.ts'
import { readLocalTags, writeLocalTags } from './local-tags.ts'
import { TagCatalogStore } from './tag-catalog-store.ts'
import { emptyScanProgress, runTagDiscovery } from './tag-discovery.ts'

const SCOPE = 'ann'
const CHANGED = 'Tag definitions changed. Reload and review them before saving.'
/**
 * Repeats the digit, so revision(1) is a string of 64 ones.
 */
const revision = (digit: number) => String(digit).repeat(64)
const tag = (keyword: string, more: Partial<TagDefinition> = {}) => ({
  keyword,
  name: keyword,
  color: '#94a3b8',
  ...more,
})

beforeEach(() => localStorage.clear())

/** A mail server that stores an account's tags. */
function server(tags: TagDefinition[] | null) {
  // With null as the tags, the account has no synced definitions yet.
  const stored = { tags, revision: revision(1) }
  return {
    writable: true,
    read: vi.fn(async () => ({ ...stored })),
    save: vi.fn(async (action: TagCatalogAction) => {
      // Accepts any action without looking at its revision. A conflict in these tests is therefore
      // found by the store, not by this server.
      Object.assign(stored, { tags: action.tags, revision: revision(2) })
      return { ...stored }
    }),
  }
}

test('without a server, the device stores up to 500 tags', async () => {
  const catalog = new TagCatalogStore(SCOPE)
  const stop = catalog.subscribe(() => {})
  await catalog.saveTags([tag('a')])
  expect(catalog.read()).toMatchObject({ mode: 'local', value: [{ keyword: 'a' }] })
  // One more than the limit. The failed save must leave the single tag from before in storage.
  const many = Array.from({ length: 501 }, (_, index) => tag(`t${index}`))
  await expect(catalog.saveTags(many)).rejects.toThrow('This device could not save tag definitions.')
  expect(readLocalTags(SCOPE)).toHaveLength(1)
  stop()
})

test('saves while the list is being reloaded, but not if the edit was based on an older list', async () => {
  const source = server([tag('a')])
  const catalog = new TagCatalogStore(SCOPE, source)
  await catalog.refresh()
  // Not awaited on purpose, so that the save below overlaps with the reload. The reload must not
  // bring back the old tag a.
  const reading = catalog.refresh()
  expect(catalog.locked).toBe(false)
  await catalog.saveTags([tag('b')])
  await reading
  expect(catalog.read()).toMatchObject({ mode: 'synced', value: [{ keyword: 'b' }], revision: revision(2) })
  await expect(catalog.saveTags([tag('c')], revision(1))).rejects.toThrow(CHANGED)
  // Only the first save reached the server; the outdated one was rejected before sending anything.
  expect(source.save).toHaveBeenCalledTimes(1)
})

test('turning sync on uploads the local tags, and turning it off keeps a local copy', async () => {
  writeLocalTags(SCOPE, [tag('a')])
  const catalog = new TagCatalogStore(SCOPE, server(null))
  await catalog.refresh()
  const { value, revision: shown } = catalog.read()
  await catalog.enableSync(value, shown)
  await catalog.saveTags([tag('a'), tag('b')])
  // While sync is on, saving doesn't touch the local copy, which still has the one tag from the
  // start. Turning sync off then writes both.
  expect(readLocalTags(SCOPE)).toHaveLength(1)
  await catalog.disableSync(catalog.read().revision)
  expect(catalog.read()).toMatchObject({ mode: 'local', value: [{ keyword: 'a' }, { keyword: 'b' }] })
  expect(readLocalTags(SCOPE)).toHaveLength(2)
})

test.each([
  ['a duplicate keyword', [tag('a'), tag('a')], 'The server returned invalid tag definitions.'],
  [
    'circular parents',
    [tag('a', { parent: 'b' }), tag('b', { parent: 'a' })],
    'The server returned an invalid tag hierarchy.',
  ],
])('rejects a response with %s', async (_, tags, error) => {
  const catalog = new TagCatalogStore(SCOPE, server(tags))
  // Resolves even though the response is invalid; the error ends up in the catalog's state, and
  // the catalog is locked.
  await catalog.refresh()
  expect(catalog.read()).toMatchObject({ mode: 'unavailable', error })
  expect(catalog.locked).toBe(true)
})

test('a scan saves the tags it finds, and removes internal keywords of other programs that older versions saved', async () => {
  writeLocalTags(SCOPE, [tag('nonjunk'), tag('junkrecorded')])
  const catalog = new TagCatalogStore(SCOPE)
  // The message has nonjunk as well, so the scan must not only remove the stored tag but also
  // avoid adding it again.
  const items = [testMessage({ keywords: { garden: true, nonjunk: true } })]
  const page = { items, queryState: '', nextPosition: null, total: 1 }
  // The cast allows a source with a single method, the only one that this scan is expected to
  // call.
  const source = { tagPage: async () => page } as Partial<LiveSource> as LiveSource
  await runTagDiscovery(source, catalog, emptyScanProgress, new AbortController().signal, () => {})
  expect(readLocalTags(SCOPE).map(({ keyword }) => keyword)).toEqual(['garden'])
})
