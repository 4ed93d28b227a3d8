/**
 * Reads what an earlier version has stored. People keep their data when they update Tavro, and records are stored under
 * the names of their properties: renaming one in the code would lose it, which neither types nor other tests notice.
 *
 * `stored-data/session-directory` was written by that version, with a value in every property. `contents.json` has the
 * same records in plain text, and what Tavro keeps on mail servers and in files that people export. Each is read by its
 * store, and compared with a typed copy, whose properties are renamed together with the code. When such a comparison
 * fails, undo the renaming or read the old name as well; never change the stored files.
 *
 * A new store needs a record here too: open a vault in `session-directory` with a short script, write the record
 * through the store, and add it to `contents.json`. When a record gets another form, add one of that form and keep the
 * old one.
 */
import { createHmac, hash } from 'node:crypto'
import { cpSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import type { ProviderSettings, PublicAccount } from '../shared/accounts/session.ts'
import type { JsonObject } from '../shared/lib/json.ts'
import { type MailBackup, parseMailBackup } from '../shared/mail/mail-backup.ts'
import type { RuleModel } from '../shared/mail/mail-rules.ts'
import { sessionStore } from './accounts/session-store.ts'
import { customDefinition, customRecord, customServer } from './bridge/providers/other-provider.ts'
import { storedProfiles } from './bridge/senders/sender-profiles.ts'
import { storedUnfiledMessages } from './bridge/sending/unfiled-messages.ts'
import { FeedStore } from './calendar/feeds/feed-store.ts'
import { validateConfig } from './config.ts'
import { type MergeItem, MergeJournal } from './contacts/merging/merge-journal.ts'
import type { MergeInput, RecoveryPlan } from './contacts/merging/recovery-plan.ts'
import type { PreparedFileWrite, UploadedFile } from './files/file-change.ts'
import { FileFolderJournal, type JournalEntry } from './files/folders/file-folder-journal.ts'
import { FileStaging, type StagedUpload } from './files/staging/file-staging.ts'
import type { JmapDiscovery } from './jmap/discovery.ts'
import { deliveryOptions } from './mail/drafts/delivery-options.ts'
import { contentFingerprint, fingerprint } from './mail/drafts/draft-file-list.ts'
import { imageTrustRules } from './mail/organizing/image-trust.ts'
import { tagCatalog } from './mail/organizing/tag-catalog.ts'
import type { ReadOnlyJmap } from './mail/reading/read-only-jmap.ts'
import { PausedRules } from './mail/rules/paused-rules.ts'
import { managedRules } from './mail/rules/rule-model.ts'
import { LongSignatures } from './mail/senders/long-signatures.ts'
import { mailTemplateStore } from './mail/templates/mail-templates.ts'
import { type ImportAttempt, ImportJournal } from './mail/transfer/import-journal.ts'
import { PushStore } from './push/push-store.ts'
import type { SignInSession } from './session-types.ts'
import type { Scope } from './vault/scope-files.ts'
import { openVault } from './vault/vault.ts'

/**
 * The records are found relative to this module, so the tests don't depend on the directory they
 * are started from.
 */
const STORED_DATA = join(import.meta.dirname, 'stored-data')
/** When the records were written: some expire. */
const NOW = Date.parse('2026-01-01T12:00:00Z')
/**
 * The stores get this fixed clock instead of the real one. With the real time, records such as the
 * push subscriptions, which last one day from `NOW`, would be dropped as expired.
 */
const now = () => NOW

/**
 * The expected records in plain text, under the name of their store. Most tests pick a record by
 * its position, so the order in the file matters.
 */
const contents: Record<string, JsonObject[]> = JSON.parse(readFileSync(join(STORED_DATA, 'contents.json'), 'utf8'))
/**
 * The stores work on a temporary copy, because opening or reading one may write to its files, and
 * the stored ones must stay as they are.
 */
const directory = mkdtempSync(join(tmpdir(), 'tavro-stored-data-'))
cpSync(join(STORED_DATA, 'session-directory'), directory, { recursive: true })
afterAll(() => rmSync(directory, { recursive: true }))

/**
 * Opened once for all tests, and after the copy is complete. Each test then opens its own store in
 * it by name.
 */
const vault = openVault(directory)
/**
 * The address of the mail server, the user name and the account id. Stored records are looked up
 * by these three values, so they must match those the records were written with.
 */
const scope: Scope = ['https://mail.test/', 'ada', 'a']
/**
 * Holds the same three values as `scope`, for stores that take a mail connection instead. Nothing
 * else is filled in, hence the cast.
 */
const mail = {
  connection: { server: { sessionUrl: 'https://mail.test/' }, session: { username: 'ada' } },
  account: { id: 'a' },
} as ReadOnlyJmap
/**
 * Pads the number to the 12 digits of the last group, so `uuid(13)` ends in 000000000013.
 */
const uuid = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`
/**
 * Has the length of a SHA-256 hash in hex if it gets a single digit; `sha256(12)` would be 128
 * characters long.
 */
const sha256 = (digit: number) => String(digit).repeat(64)

/** `typed` is the record under the names that the code uses now. */
function expectStored<Content>(stored: unknown, read: Content, typed: NoInfer<Content>): void {
  // Without this check, a misspelled name in `contents` would go unnoticed if the store found
  // nothing either, because undefined equals undefined.
  expect(stored).toBeDefined()
  expect(read, 'what the store reads').toEqual(stored)
  // `NoInfer` takes the type from what the store returns, so `typed` must follow a renamed
  // property to compile. Then it no longer equals the stored record, and this line fails.
  // `toEqual` ignores properties that are undefined, which lets the tests blank out an inherited
  // one.
  expect(typed, 'the names that the code uses now').toEqual(stored)
}

test('people stay signed in', () => {
  const oauth = {
    issuer: 'https://mail.test',
    metadataUrl: 'https://mail.test/oauth',
    clientId: 'tavro',
    scope: 'mail',
  }
  const server = { id: 'mail', sessionUrl: 'https://mail.test/', allowedOrigins: ['https://mail.test'] }
  const config = validateConfig({
    publicUrl: 'https://localhost/',
    servers: [{ ...server, password: true, oauth }],
    mailProviders: { other: { enabled: true, personal: { privateHosts: true, localBridge: true } } },
  })
  const policy = config.providerPolicy
  // The callback builds the server of such a sign-in again from its stored settings and user name,
  // under the policy of this configuration.
  const store = sessionStore(vault, config, now, (settings, username) =>
    customServer(customDefinition(settings, username, policy), policy),
  )
  // Sorted by session id, so that the positions agree with `contents` and with `typed` below,
  // whatever order the store returns.
  const sessions = Array.from(store.load()).toSorted(([a], [b]) => a.localeCompare(b))

  const account: PublicAccount = { id: 'a', name: 'ada@mail.test', readOnly: false }
  // The lists of accounts share `account` and add what is special to their kind. The one for
  // calendars adds nothing.
  const jmap: JmapDiscovery = {
    apiUrl: 'https://mail.test/jmap',
    uploadUrl: 'https://mail.test/up/{accountId}',
    downloadUrl: 'https://mail.test/down/{accountId}/{blobId}',
    eventSourceUrl: 'https://mail.test/events',
    accounts: [{ ...account, capabilities: ['urn:ietf:params:jmap:mail'] }],
    primaryAccountId: 'a',
    contactAccounts: [{ ...account, mayCreateAddressBook: true }],
    primaryContactAccountId: 'a',
    calendarAccounts: [account],
    primaryCalendarAccountId: 'a',
    fileAccounts: [{ ...account, personal: true }],
    primaryFileAccountId: 'a',
    principalAccounts: [{ ...account, currentUserPrincipalId: 'p' }],
    coreLimits: { maxSizeUpload: 50_000_000 },
    accountCapabilities: { a: { 'urn:ietf:params:jmap:mail': { maxMailboxDepth: 10 } } },
    capabilities: ['urn:ietf:params:jmap:core'],
    username: 'ada',
    state: 's1',
    batchSize: 50,
    legacyCalendarAlerts: true,
  }
  // The basis of all three expected sign-ins; the other two replace a part of it. It expires a day
  // after `NOW`, so the fixed clock still counts it as valid.
  const withPassword: SignInSession = {
    server: config.servers[0]!,
    jmap,
    auth: { kind: 'password', value: 'Basic YWRhOnNlY3JldA==' },
    csrf: 'csrf',
    expires: NOW + 86_400_000,
    remember: true,
    usedAt: NOW,
    connectionId: 'default',
    hasHostCookie: true,
  }
  // The access token lasts an hour from `NOW`, much less than the sign-in itself, which keeps the
  // day from `withPassword`.
  const token: SignInSession['auth'] = {
    kind: 'oauth',
    access: 'access token',
    refresh: 'refresh token',
    expires: NOW + 3_600_000,
    desktopOAuth: {
      issuer: 'https://mail.test',
      metadataUrl: 'https://mail.test/oauth',
      clientId: 'desktop',
      scope: 'mail offline_access',
    },
  }
  const atBridge = { ...withPassword, jmap: { ...jmap, username: 'ada@example.org' } }
  // In the order of the sorted ids: the local bridge, OAuth, then the password.
  const typed = [atBridge, { ...withPassword, auth: token }, withPassword]
  expect(sessions).toHaveLength(3)
  for (const [index, [id, session]] of sessions.entries()) {
    // The stored record names its server by id, while the store returns the complete entry. The
    // ids are compared on their own, and the entry that was read is then put on both other sides,
    // where it can't cause a difference.
    const { server } = session
    // `custom` and `way` are taken out because the session that is read has no such properties;
    // `custom` is compared after the loop.
    const { id: storedId, serverId, custom: _, way: __, ...stored } = contents['sign-ins']![index]!
    expect([id, server.id]).toEqual([storedId, serverId])
    expectStored({ ...stored, server }, session, { ...typed[index]!, server })
  }

  const { custom } = contents['sign-ins']![0]!
  // Turns the server that was built from the settings back into settings, so the comparison covers
  // both directions.
  const provider = customRecord(sessions[0]![1].server)
  // The certificate is copied from what was read. Its value is still compared with the stored one,
  // and its name is checked by the type.
  const typedProvider: ProviderSettings = {
    imap: { host: '127.0.0.1', port: 1143, security: 'starttls' },
    smtp: { host: '127.0.0.1', port: 1025, security: 'tls' },
    login: 'ada-at-bridge',
    network: 'loopback',
    certificate: provider.certificate!,
  }
  expectStored(custom, provider, typedProvider)
})

test('templates', () => {
  const store = vault.store('templates', (path, key) => mailTemplateStore(path, key, now))
  // The revision is taken from the stored record instead of being repeated here. That leaves its
  // name to be checked against the code, while `expectStored` compares the value that the store
  // reads.
  const { items } = contents.templates![0] as { items: JsonObject[] }
  expectStored(contents.templates![0], store.list(scope), {
    version: 1,
    items: [
      {
        id: uuid(1),
        revision: String(items[0]!.revision),
        title: 'Thanks',
        category: 'Work',
        subject: 'Thank you',
        body: 'Thank you!',
        html: '<p>Thank <strong>you</strong>!</p>',
        favorite: true,
        updatedAt: NOW,
        lastUsedAt: NOW,
      },
    ],
  })
})

test('formatted signatures', () => {
  const store = vault.store('signatures', (path, key) => new LongSignatures(path, key))
  const onMailServer =
    '<p>Ada </p><!--tavro-signature 689a8cdd556080ae814fb77d02be9e5bab15f466bd37220134d2f3515c1875ea-->'
  // The copy on the mail server lacks the image and has a marker after the text. The store must
  // find the full signature for it, so a record that can no longer be read shows up here as a
  // wrong result.
  expect(store.findFullSignature(mail, onMailServer)).toBe('<p>Ada <img src="data:image/png;base64,AAAA" alt=""></p>')
})

test('paused rules', () => {
  const store = vault.store('paused-rules', (path, key) => new PausedRules(path, key, now))
  // `get` receives the connection and not `scope`, but both lead to the account "a" of the same
  // user.
  expectStored(contents['paused-rules']![0], store.get(mail), { id: 'script1', since: NOW })
})

test('imported messages', () => {
  const store = vault.store('mail-imports', (path, key) => new ImportJournal(path, key, now))
  const items = contents['mail-imports']![0]!.items as JsonObject[]
  // An attempt that succeeded: it has the id of the new message and the keywords that were lost on
  // the way.
  const imported: ImportAttempt = {
    id: String(items[0]!.id),
    revision: String(items[0]!.revision),
    phase: 'imported',
    plan: {
      fingerprint: sha256(1),
      size: 1000,
      name: 'letter.eml',
      mailboxId: 'inbox',
      seen: true,
      receivedAt: '2025-12-24T18:00:00Z',
      organization: { mailboxIds: ['inbox', 'work'], keywords: ['$seen', 'project'] },
    },
    createdAt: NOW,
    updatedAt: NOW,
    sinceState: 's1',
    emailId: 'e1',
    lostKeywords: ['project'],
  }
  // Takes over the plan and the times, but has a reason in place of the results. Setting those to
  // undefined counts as leaving them out, so a stored record without them is equal.
  const rejected: ImportAttempt = {
    ...imported,
    id: String(items[1]!.id),
    revision: String(items[1]!.revision),
    phase: 'rejected',
    plan: { ...imported.plan, fingerprint: sha256(2) },
    emailId: undefined,
    lostKeywords: undefined,
    reason: 'overQuota',
  }
  expectStored(items, store.list(scope), [imported, rejected])
})

test('calendars from the web', () => {
  const store = vault.store('calendar-feeds', (path, key) => new FeedStore(path, key))
  // This store keeps two kinds of record: the list of calendars, and for each calendar what was
  // last downloaded.
  const [list, cache] = contents['calendar-feeds']!
  // Ties the two records together: the cache notes the revision of the calendar settings it was
  // made for. The same value is therefore expected in the list and passed to `store.cache`.
  const revision = String(cache!.configRevision)
  expectStored(list, store.list(scope), {
    version: 1,
    items: [
      {
        id: uuid(2),
        revision,
        name: 'Holidays',
        url: 'https://calendars.test/holidays.ics',
        color: '#336699',
        visible: true,
        refreshMinutes: 60,
      },
    ],
  })
  // `sourceUrl` is the address from the settings and `url` another one, so a mix-up of the two
  // would be noticed. The same goes for the times of the last attempt and the last success, which
  // are a second apart.
  expectStored(cache, store.cache(scope, uuid(2), revision), {
    version: 1,
    revision: String(cache!.revision),
    configRevision: revision,
    sourceUrl: 'https://calendars.test/holidays.ics',
    url: 'https://calendars.test/2026.ics',
    text: 'BEGIN:VCALENDAR',
    etag: '"1"',
    modified: 'Thu, 01 Jan 2026 00:00:00 GMT',
    attemptedAt: NOW,
    succeededAt: NOW - 1000,
    error: 'FEED_HTTP',
  })
})

test('merges of contacts', () => {
  const store = vault.store('contact-merges', (path, key) => new MergeJournal(path, key, now))
  const items = contents['contact-merges']![0]!.items as JsonObject[]
  // The store makes each plan again from its input, and refuses it if it differs.
  const planOf = (item: JsonObject) => {
    const plan = item.plan as RecoveryPlan
    // A value of type `never` can be assigned to every type, so the properties below need no cast
    // of their own.
    const stored = plan.input as unknown as Record<string, never>
    // Written out name by name, because a spread would carry stored names along unchecked. The
    // rest of the plan is spread below, so its names are not covered here.
    const input: MergeInput = {
      cards: stored.cards!,
      originals: stored.originals!,
      keeperId: stored.keeperId!,
      choices: stored.choices!,
      references: stored.references!,
      referenceBackups: stored.referenceBackups!,
      rules: stored.rules!,
    }
    return { plan: { ...plan, input }, planHash: String(item.planHash) }
  }
  // The first merge stopped halfway: two steps have results, and the third, at index 2, is pending
  // and still null. The second failed at its first step, index 0, so it has no results at all.
  expectStored<readonly MergeItem[]>(items, store.list(scope), [
    {
      id: String(items[0]!.id),
      revision: String(items[0]!.revision),
      createdAt: NOW,
      updatedAt: NOW,
      phase: 'pending',
      ...planOf(items[0]!),
      results: [{ state: 's2', observedFingerprint: sha256(4) }, { state: 's2', observedFingerprint: sha256(4) }, null],
      pending: { index: 2, state: 's3' },
      removal: { state: 's3', referenceFingerprint: sha256(3) },
    },
    {
      id: String(items[1]!.id),
      revision: String(items[1]!.revision),
      createdAt: NOW,
      updatedAt: NOW,
      phase: 'blocked',
      ...planOf(items[1]!),
      results: [null, null, null],
      pending: null,
      removal: null,
      failure: { index: 0, reason: 'forbidden' },
    },
  ])
})

/**
 * The new content of a file, used in `write` and in the first upload. Its size of 5 is the length
 * of "Plan.".
 */
const content: UploadedFile = {
  blobId: 'blob2',
  sha256: sha256(5),
  size: 5,
  mediaType: 'text/plain',
  modified: '2025-12-24T18:00:00Z',
}
/**
 * A prepared change that replaces a file. It is stored both with an upload and with the progress
 * of a folder, so two tests share it.
 */
const write: PreparedFileWrite = {
  change: { kind: 'replace', id: 'f1', revision: sha256(6), name: 'Plan.txt', parentId: 'd1', content },
  state: 's5',
  create: { name: 'Plan.txt' },
  update: { blobId: 'blob2' },
  desired: {
    kind: 'file',
    name: 'Plan.txt',
    parentId: 'd1',
    size: 5,
    mediaType: 'text/plain',
    target: null,
    executable: false,
  },
  sha256: sha256(5),
  unseen: true,
  createdId: 'f2',
  between: ['d1'],
  shift: { ben: { lost: ['mayShare'], given: ['mayRead'] } },
}
const DAY = 86_400_000
/** One that could not be saved. */
const upload: StagedUpload = {
  accountId: 'a',
  id: uuid(13),
  file: { name: 'Plan.txt', mediaType: 'text/plain', size: 5, parentId: 'd1', lastModified: NOW - 1000 },
  chunks: [hash('sha256', 'Plan.')],
  expires: NOW + DAY,
  refused: { status: 409, code: 'FILES_CHANGED', message: 'Files changed.' },
}
/**
 * Names the file to be replaced by the same id and revision as the change in `write`.
 */
const replacing: StagedUpload = {
  ...upload,
  file: { ...upload.file, replacement: { id: 'f1', revision: sha256(6) } },
}

test('uploads of files', async () => {
  const store = vault.store('file-staging', (path, key) => new FileStaging(path, key, { now }))
  // One upload for each state: being saved, saved, rejected while saving, and refused. The first
  // three inherit `refused` from `upload` and blank it out, since it belongs to the last one
  // alone.
  const uploads: StagedUpload[] = [
    {
      ...replacing,
      id: uuid(10),
      refused: undefined,
      expires: NOW + 30 * DAY,
      sent: { content, at: NOW },
      saving: { phase: 'pending', write },
    },
    {
      ...upload,
      id: uuid(11),
      refused: undefined,
      expires: NOW + 7 * DAY,
      saving: { phase: 'saved', result: { id: 'f2', unchanged: true, unavailable: true } },
    },
    {
      ...upload,
      id: uuid(12),
      refused: undefined,
      saving: { phase: 'rejected', error: { status: 409, code: 'FILES_CHANGED', message: 'Files changed.' } },
    },
    upload,
  ]
  // Each upload is looked up by its id, but its expected record by position, so this list must
  // keep the order of `contents`.
  for (const [index, typed] of uploads.entries())
    expectStored(contents['file-staging']![index], store.find(scope, typed.id), typed)
  // The record has just the hash of each chunk. Reading the upload as well shows that its bytes
  // are still found and decrypted.
  expect(`${(await Array.fromAsync(store.read(scope, uuid(13))))[0]}`).toBe('Plan.')
})

test.each([
  ['office-staging', uuid(14)],
  ['office-relative', uuid(15)],
])('documents from the editor in %s', async (name, id) => {
  // These two stores don't use the key of the vault directly, but one derived from it and the
  // name, such as "office-staging-1". With a different text here the stored files could not be
  // decrypted.
  const store = vault.store(name, (path, key) => {
    const ownKey = createHmac('sha256', key).update(`${name}-1`).digest()
    return new FileStaging(path, ownKey, { now })
  })
  // The same record as `replacing`, including `refused`; nothing but the id differs between the
  // two stores.
  expectStored(contents[name]![0], store.find(scope, id), { ...replacing, id })
  expect(`${(await Array.fromAsync(store.read(scope, id)))[0]}`).toBe('Plan.')
})

test('uploads of folders', () => {
  const store = vault.store('file-folders', (path, key) => new FileFolderJournal(path, key, now))
  // The revision is split off and then set to the value just read on all three sides, so it is not
  // compared. Everything else in the entry is.
  const { revision, ...read } = store.get(scope, uuid(20))
  const typed: JournalEntry = {
    accountId: 'a',
    id: uuid(20),
    created: NOW,
    updated: NOW,
    plan: {
      parentId: 'd1',
      entries: [
        { kind: 'folder', id: uuid(21), path: 'Plans' },
        {
          kind: 'file',
          id: uuid(22),
          path: 'Plans/Plan.txt',
          size: 5,
          mediaType: 'text/plain',
          lastModified: NOW - 1000,
        },
      ],
    },
    progress: {
      [uuid(21)]: { phase: 'pending', write },
      [uuid(22)]: { phase: 'saved', stageId: uuid(22), result: { id: 'f2', unchanged: true, unavailable: true } },
    },
    revision,
  }
  expectStored({ ...contents['file-folders']![0], revision }, { ...read, revision }, typed)
})

test('sender settings of IMAP mailboxes', () => {
  const store = vault.store('bridge-profiles', storedProfiles)
  // Found by the kind of mailbox and its address, as there is no JMAP account to name it by.
  expectStored(contents['bridge-profiles']![0], store.get(['imap', 'ada@example.org']), {
    name: 'Ada',
    textSignature: 'Ada',
    htmlSignature: '<p>Ada</p>',
    replyTo: [{ name: 'Ada', email: 'ada@example.org' }],
    bcc: [{ name: 'Ada', email: 'ada@example.org' }],
  })
})

test('sent messages that are not filed yet', () => {
  // The store returns a function first, which is then called for one mailbox.
  const store = vault.store('bridge-unfiled', storedUnfiledMessages)(['imap', 'ada@example.org'])
  // In a JMAP patch, null removes the keyword. It must come back as null, because a missing entry
  // would leave the message a draft.
  expectStored(contents['bridge-unfiled']![0], store.list(), [
    { emailId: 'e1', messageId: '1@example.org', sentAt: NOW, patch: { 'keywords/$draft': null } },
  ])
})

test('push subscriptions', () => {
  const store = vault.store('push', (path, key) => new PushStore(path, key, now))
  const { vapid, subscriptions } = contents.push![0]!
  // `PushStore` creates new keys when it can't use its file. Comparing the key pair shows that the
  // stored file was really read, and browsers stay subscribed as long as the key is the same.
  expectStored(vapid, store.vapid, {
    kty: 'EC',
    crv: 'P-256',
    x: '6rgoONfbH9_8HoTvQkGaAy-h8dUrruN8esudt32eLG0',
    y: 'T4JTG8uFm4ILjHbem8pHcxWeVuOmUZgpZpLP9nvUsWU',
    d: 'VfXw0IHV6lhzdiE61-yuFsaVgUSnA2bygNH-vDONGb4',
  })
  // `list` leaves out what has expired; both of these last until a day after `NOW`. One lacks the
  // optional `connectionVersion` and must be returned without it.
  expectStored(subscriptions, store.list(), [
    {
      endpoint: 'https://push.test/1',
      keys: { p256dh: 'BPubl', auth: 'auth' },
      token: 'token',
      owner: sha256(7),
      accounts: ['a'],
      jmapId: 'j1',
      connectionId: 'default',
      created: NOW,
      expires: NOW + DAY,
    },
    {
      endpoint: 'https://push.test/2',
      keys: { p256dh: 'BPubl', auth: 'auth' },
      token: 'token-2',
      owner: sha256(7),
      accounts: ['a'],
      jmapId: 'j2',
      connectionId: 'default',
      connectionVersion: 'version',
      created: NOW,
      expires: NOW + DAY,
    },
  ])
})

test('what the mail server keeps for Tavro', () => {
  // Unlike the other entries, this one is an object with a name for each record and not a list,
  // hence the cast.
  const kept = contents['mail-server'] as unknown as Record<string, JsonObject>
  // The model is read out of the script that the mail server stores, and compared with its copy in
  // plain text. If the script isn't recognized, the result is undefined and the comparison fails.
  expectStored<RuleModel | undefined>(kept['rule-model'], managedRules(kept['rule-script'])?.model, {
    version: 1,
    rules: [
      {
        name: 'Work',
        enabled: true,
        match: 'any',
        conditions: [{ field: 'subject', operator: 'contains', not: true, value: 'plan' }],
        actions: [{ type: 'copy', mailboxId: 'work' }, { type: 'star' }],
        stop: true,
      },
    ],
  })
  // The stored value is both the input and the expected result: reading it must not drop or change
  // anything. This also holds for the two checks that follow.
  expectStored(kept.tags, tagCatalog(kept.tags), [
    { keyword: 'work', name: 'Work', color: '#336699' },
    { keyword: 'project', name: 'Project', color: '#336699', hidden: true, parent: 'work' },
  ])
  expectStored(kept['image-trust'], imageTrustRules(kept['image-trust']), {
    senders: ['ada@example.org'],
    domains: ['example.org'],
  })
  expectStored(kept['delivery-options'], deliveryOptions(kept['delivery-options']), {
    notifications: 'failure',
    requireTls: true,
    readReceipt: true,
  })
  // Headers of drafts hold these hashes, which are made of the names as well.
  const file = kept['draft-file']
  // The hashes are written out, because hashes computed here would change together with the code
  // and still agree.
  expect(fingerprint([file])).toBe('693ccc61095a8f90e606a66c932f443b56e431f21cf8e493a39762f083161355')
  expect(contentFingerprint([file])).toBe('4f741363e3cdcc9a2b52017e482fc96156e66c0e9da951a72434c7557e8b45dc')
})

test('backups of mail', () => {
  // The parser takes the text of a backup, so the record is turned into JSON first and must come
  // back with the same content.
  expectStored<MailBackup>(contents.backup, parseMailBackup(JSON.stringify(contents.backup)), {
    format: 'tavro-mail-backup',
    version: 1,
    createdAt: '2026-01-01T12:00:00Z',
    scope: { kind: 'folder', mailboxId: 'work' },
    mailboxes: [{ id: 'work', name: 'Work', parentId: null, role: 'archive', sortOrder: 1 }],
    messages: [
      {
        entry: '1.eml',
        size: 1000,
        sha256: sha256(1),
        mailboxIds: ['work'],
        keywords: ['project'],
        receivedAt: '2025-12-24T18:00:00Z',
      },
    ],
  })
})
