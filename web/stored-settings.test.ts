/**
 * Checks that settings stored in the browser by an earlier version can still be read. As on the server (see
 * `server/stored-data.test.ts`), records are stored under the names of their properties, so renaming a property in the
 * code would lose the users' settings.
 *
 * `stored-settings.json` contains the browser's storage as written by that version. Each record is read by its feature
 * and compared with a typed copy, whose properties are renamed together with the code. If this comparison fails, undo
 * the renaming or support the old name as well, but never change the stored records. New settings need a record with a
 * value for every property. If the format of a record changes, add the new one under another scope and keep the old
 * one.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { ProviderSettings } from '../shared/accounts/session.ts'
import { Connections } from './app/connections.ts'
import { readIdleMinutes } from './app/idle-sign-out.ts'
import { readKnownMailboxes } from './app/known-mailboxes.ts'
import { readNotificationPrefs } from './app/notifications/preferences.ts'
import type { PushDisplayPrefs } from './app/notifications/push/push-display-prefs.ts'
import { readPendingSignOuts } from './app/pending-sign-outs.ts'
import { findSavedLogin, findSavedProvider } from './app/providers/provider-settings.ts'
import { readStartupMailbox } from './app/startup-mailbox.ts'
import { ContactBirthdays } from './calendar/birthdays/contact-birthdays.ts'
import { readSignaturePreferences } from './compose/signatures/signature-preferences.ts'
import { readUndoSendSeconds } from './compose/undo-send.ts'
import { unfinishedMessage } from './compose/unfinished-sending.ts'
import { FileLibrary } from './files/library/file-library.ts'
import { conversationGrouping, listDensity, messageListTags, messageTags, readingLayout } from './mail/preferences.ts'
import { imageTrustRulesOf } from './mail/reader/image-trust-lists.ts'
import {
  readMarkReadDelay,
  readOpenNextAfterMove,
  readPreferPlainText,
  readQuickReplyEnabled,
} from './mail/reading-preferences.ts'
import { readMailboxNavigation } from './mail/sidebar/navigation-state.ts'
import { readSavedSearches } from './mail/store/saved-searches.ts'
import { readLocalTags } from './mail/tags/local-tags.ts'
import { readSampleMailboxState } from './workspace/sample-mailbox-state.ts'
import { readSampleTexts } from './workspace/sample-texts.ts'
import { testWorkspace } from './workspace/test-workspace.ts'
import { validateWeatherLocation } from './workspace/weather/weather-location.ts'

/**
 * Used both as the suffix of keys such as `tavro.tags.v1:account` and as the property that
 * `ofAccount` looks up, so it has to match the names in the stored file.
 */
const SCOPE = 'account'
/**
 * The stored file has to contain a key with exactly these 64 letters, because `PUSH_PREFS` is
 * built from them and the push message below carries the same scope.
 */
const PUSH_SCOPE = 'a'.repeat(64)
const PUSH_PREFS = `tavro-push-prefs/${PUSH_SCOPE}`

const stored: Record<string, unknown> = JSON.parse(
  readFileSync(join(import.meta.dirname, 'stored-settings.json'), 'utf8'),
)
/**
 * Answers like `getItem`: a missing key gives null and a string is returned unchanged. Objects and
 * arrays are kept as readable JSON in the file and are turned back into text here, because the
 * features parse text. A bare number or boolean would come back unconverted, unlike in a browser,
 * so plain values belong in the file as strings.
 */
const textOf = (key: string) => {
  const value = stored[key] ?? null
  return typeof value === 'object' && value !== null ? JSON.stringify(value) : value
}
// Imports are evaluated before this line, so the stub serves the reads made by the tests and not
// those made while a module loads. Only `getItem` exists, so a reader that tried to write would
// throw.
vi.stubGlobal('localStorage', { getItem: textOf })
// An event target is enough for code that adds listeners to the window, and it needs no DOM.
vi.stubGlobal('window', new EventTarget())

/** `typed` is the record under the names that the code uses now. */
function expectStored<Content>(record: unknown, read: Content, typed: NoInfer<Content>): void {
  // Without this check, a missing record and a reader that returns undefined would count as equal.
  expect(record).toBeDefined()
  // Fails when the reader drops, converts or no longer recognizes part of the record.
  expect(read, 'what the feature reads').toEqual(record)
  // A reader that passes the parsed record through would still satisfy the comparison above after
  // a renaming. The typed copy catches that: if `username` is renamed in the type, the literal has
  // to follow, but the record keeps the old name. `NoInfer` makes the type come from `read` alone,
  // so that the compiler checks the literal against what the reader returns.
  expect(typed, 'the names that the code uses now').toEqual(record)
}

/** Returns the stored record of the account. Each key has one record per account. */
const ofAccount = (key: string) => (stored[key] as Record<string, unknown>)[SCOPE]

// These readers return single values without property names, so the expected values are written
// out and need no typed copy.
test('choices', () => {
  expect(new Connections().state.allInboxes).toBe(true)
  expect(readIdleMinutes()).toBe(30)
  expect(readUndoSendSeconds(SCOPE)).toBe(10)
  expect(readMarkReadDelay(SCOPE)).toBe(5)
  expect(readOpenNextAfterMove(SCOPE)).toBe(true)
  expect(readPreferPlainText(SCOPE)).toBe(true)
  expect(readQuickReplyEnabled(SCOPE)).toBe(false)
  expect(readingLayout.read()).toBe('below')
  expect(listDensity.read()).toBe('roomy')
  for (const choice of [conversationGrouping, messageListTags, messageTags]) expect(choice.read()).toBe(false)
})

test('mailboxes and their providers', () => {
  // The readers without a scope serve the whole browser, so their records are taken directly from
  // the key and not through `ofAccount`.
  expectStored(stored['tavro:startup-mailbox'], readStartupMailbox(), {
    connectionId: 'default',
    serverId: 'mail',
    username: 'ada',
    accountId: 'a',
  })
  // One entry has a `connectionVersion` and the other has none, so both forms of the record stay
  // readable.
  expectStored(stored['tavro:known-mailboxes'], readKnownMailboxes(), [
    { connectionId: 'default', serverId: 'mail', username: 'ada' },
    { connectionId: 'default', connectionVersion: 'v1', serverId: 'mail', username: 'ben' },
  ])
  expectStored(stored['tavro:pending-sign-outs'], readPendingSignOuts(), [
    { connectionId: 'default', connectionVersion: 'v1' },
  ])
  // The providers are stored as a list of pairs, each with a domain and its settings. The domain
  // for the lookup comes from the record itself, so it cannot differ from the stored one.
  const [[domain, settings]] = stored['tavro:other-providers'] as [[string, ProviderSettings]]
  expectStored(settings, findSavedProvider(domain), {
    imap: { host: 'imap.example.org', port: 143, security: 'starttls' },
    smtp: { host: 'smtp.example.org', port: 465, security: 'tls' },
    login: 'ada',
    network: 'private',
    certificate: 'certificate',
  })
  expect(findSavedLogin('ada@example.org')).toBe('ada')
})

test('notifications', () => {
  // Here the scope is part of the key, so the record is not nested under the account.
  expectStored(stored['tavro:notifications:v1:account'], readNotificationPrefs(SCOPE), {
    enabled: true,
    accounts: ['a'],
    calendars: ['c'],
    previews: true,
    whileActive: true,
    sound: false,
    soundSet: true,
    closed: true,
  })
})

test('notifications while Tavro is closed', async () => {
  // The page's code has no reader to call for this record here, so the typed copy is compared with
  // it directly. The rest of the test checks that the worker can read the same record.
  const prefs: PushDisplayPrefs = { previews: true, sound: true, connectionId: 'c1', connectionVersion: 'v1' }
  expect(prefs).toEqual(stored[PUSH_PREFS])

  const showNotification = vi.fn()
  const request = vi.fn(async () => Response.json({ item: { id: 'm1', sender: 'Ben', subject: 'Plan' }, count: 1 }))
  vi.stubGlobal('location', new URL('https://tavro.test/'))
  // No window is open, so the alert has to be shown as a notification through the registration.
  vi.stubGlobal('self', { registration: { showNotification }, clients: { matchAll: async () => [] } })
  // The preferences are looked up in a cache by URL instead of in `localStorage`. Without its
  // leading slash, the path of the URL is the key in the stored file, here `PUSH_PREFS`. The URL
  // has to be absolute, or `new URL` throws.
  vi.stubGlobal('caches', {
    open: async () => ({
      match: async (url: string) => new Response(textOf(new URL(url).pathname.slice(1)) as string),
    }),
  })
  vi.stubGlobal('fetch', request)
  // Imported here and not at the top, so that the module finds the stubbed globals even if it
  // reads them while loading.
  const { showPushAlert } = await import('./app/notifications/worker/push-alert.ts')
  // The message names the scope and the account but no connection, which leaves the stored record
  // as the source of the connection.
  await showPushAlert({ json: () => ({ v: 1, kind: 'mail', scope: PUSH_SCOPE, accountId: 'a' }) })
  const [[address]] = request.mock.calls as unknown as [[URL]]
  // `c1` and `v1` occur only in the preferences, so finding them in the request proves that the
  // worker read the record under these property names.
  expect(address.search).toBe('?accountId=a&connectionId=c1&connectionVersion=v1')
  // The title and the body come from the stubbed answer, and `sound: true` in the record has to
  // become `silent: false`.
  expect(showNotification).toHaveBeenCalledWith('Ben', expect.objectContaining({ body: 'Plan', silent: false }))
})

test('mail', () => {
  expectStored(stored['tavro.signature-preferences.v1:account'], readSignaturePreferences(SCOPE), {
    newMessages: false,
    replies: false,
    forwards: false,
    placement: 'after',
  })
  expectStored(ofAccount('tavro.saved-searches.v1'), readSavedSearches(SCOPE), [
    {
      id: 's1',
      name: 'Work',
      query: 'plan',
      criteria: {
        keyword: 'project',
        from: 'ada',
        to: 'ben',
        subject: 'Plan',
        mailboxId: 'inbox',
        after: '2026-01-01',
        before: '2026-02-01',
        unread: true,
        starred: true,
        attachments: true,
      },
    },
  ])
  expectStored(ofAccount('tavro.sending.v1'), unfinishedMessage.read(SCOPE), {
    pageId: 'p1',
    id: 'm1',
    draftId: 'd1',
    submissionPending: true,
  })
  expectStored(ofAccount('tavro.mailbox-navigation.v1'), readMailboxNavigation(SCOPE), {
    foldersHidden: true,
    labelsHidden: true,
    collapsed: ['work'],
  })
  expectStored(stored['tavro.tags.v1:account'], readLocalTags(SCOPE), [
    { keyword: 'work', name: 'Work', color: '#336699' },
    { keyword: 'project', name: 'Project', color: '#336699', hidden: true, parent: 'work' },
  ])
  // Compares just the lists, in the order of their properties. The property names of the result
  // are not checked.
  expect(Object.values(imageTrustRulesOf(SCOPE))).toEqual([['ada@example.org'], ['example.org']])
})

test('files', () => {
  // The library has to load its record in the constructor, because the state is compared right
  // after it.
  expectStored(stored['tavro.file-library.v1:account'], new FileLibrary(SCOPE).state.value, {
    view: 'grid',
    favorites: ['f1'],
    recent: [{ id: 'f2', opened: 1_767_268_800_000 }],
  })
})

test('the calendar', () => {
  const { state } = new ContactBirthdays(testWorkspace(), () => {})
  expectStored(ofAccount('tavro.contact-birthdays.v1'), state, { enabled: true, chosen: 'a' })
  // This reader takes the complete storage key instead of a scope.
  const weather = 'tavro-calendar-weather-v1:account'
  expectStored(stored[weather], validateWeatherLocation(weather), { latitude: 59.91, longitude: 10.75, unit: 'F' })
})

test('the sample mailbox', () => {
  const { compose, replies } = readSampleTexts()
  // Two readers share this record, so it is put together again from their results before the
  // comparison. Neither part supplies the version here, so it is written out.
  const record = { version: 1, theme: readSampleMailboxState().theme, compose, replies }
  expectStored(stored['tavro.demo.v1'], record, {
    version: 1,
    theme: 'tavro',
    compose: { to: 'ben', subject: 'Plan', body: 'Hello' },
    replies: { m1: 'Thanks' },
  })
})
