/*
 * Runs the live source against a mocked `fetch` and checks what it sends, which members it offers
 * and how it treats bad responses. `serve` answers by route name and returns the list of queries,
 * which grows as requests are made. The mock stays in place until it is restored, so a test that
 * needs a second set of responses restores it in between.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { PublicSession } from '../../shared/accounts/session.ts'
import type { DraftSaveInput } from '../../shared/mail/drafts.ts'
import { createLiveSource } from './live-source.ts'

/**
 * Optional members depend on these fields. Here the quota capability and the tag catalog are on,
 * while tags, image trust and mailbox sharing are off. The cast allows the remaining fields to be
 * left out.
 */
const session = {
  connectionId: 'c1',
  connectionVersion: 'v1',
  csrf: 'token',
  serverId: 'mail',
  username: 'nora',
  accounts: [{ id: 'a', name: 'Home', readOnly: false, capabilities: ['urn:ietf:params:jmap:quota'] }],
  tagsAvailable: false,
  mailActionsAvailable: true,
  contactAccounts: [],
  tagCatalogAccounts: ['a'],
  imageTrustAccounts: [],
} as unknown as PublicSession

afterEach(() => vi.restoreAllMocks())

/** Responds by route and records the queries. */
function serve(responses: Record<string, Response | object>) {
  const queries: string[] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (address) => {
    const { pathname, searchParams } = new URL(String(address))
    // The connection's own parameters are removed, so that the expected queries show just what the
    // caller passed.
    searchParams.delete('connectionId')
    searchParams.delete('connectionVersion')
    queries.push(decodeURIComponent(searchParams.toString()))
    // A route that isn't listed gets an empty object, so a test needs to list only the responses
    // whose content matters.
    const response = responses[pathname.split('/api/')[1] ?? ''] ?? {}
    return response instanceof Response ? response : Response.json(response)
  })
  return queries
}

test('has only the features that the session and the account support', () => {
  const source = createLiveSource(session, 'a')
  const has = [source.tag, source.quota, source.imageTrust, source.mailboxSharing].map((member) => member !== undefined)
  expect(has).toEqual([false, true, false, false])
  expect(source.tagCatalogSync?.writable).toBe(true)
  expect(source).toMatchObject({ draftScope: '["mail","nora","a"]', accountName: 'Home' })
})

test('excludes messages in the trash from folders, but not from searches', async () => {
  const page = { items: [], queryState: 's', total: 0, nextPosition: null }
  const queries = serve({ mailboxes: { items: [{ id: 't', name: 'Trash', role: 'trash' }] }, messages: page })
  const source = createLiveSource(session, 'a')
  const query = { mailboxId: 'i', query: '', search: {}, filter: 'all', reverse: false } as const
  // Has to run first: the source learns from this response which folder is the trash. Its own
  // request is the one that `slice(1)` skips below.
  await source.mailboxes()
  await source.page(query)
  await source.page({ ...query, mailboxId: 't' })
  // No text is entered, but a single criterion is enough to make this a search, so
  // `excludeMailboxId` is missing from the third query.
  await source.page({ ...query, search: { unread: true } })
  expect(queries.slice(1)).toEqual([
    'accountId=a&excludeMailboxId=t&mailboxId=i&query=&filter=all&reverse=false',
    'accountId=a&mailboxId=t&query=&filter=all&reverse=false',
    'accountId=a&search={"unread":true}&mailboxId=i&query=&filter=all&reverse=false',
  ])
})

test('rejects an invalid response when preparing a download', async () => {
  // A revision of 64 lowercase hexadecimal digits is accepted. The same digits in uppercase are
  // rejected below.
  const revision = 'ab'.repeat(32)
  serve({ 'mail-download-check': { name: 'a.pdf', size: 3, revision } })
  const source = createLiveSource(session, 'a')
  const link = await source.attachmentDownload?.('m', '2')
  expect(link?.url).toContain(`api/mail-download?accountId=a&id=m&partId=2&revision=${revision}&connectionId=c1`)
  vi.restoreAllMocks()
  serve({ 'mail-download-check': { name: 'a.pdf', size: 3, revision: revision.toUpperCase() } })
  await expect(source.originalMessage?.('m')).rejects.toThrow('The download could not be prepared. Try again.')
})

test('gives up sooner on a small message than on one with large attachments', async () => {
  // The timeouts are observed through the delays given to `setTimeout`. As a set, they also show
  // that saving and sending the same draft use the same delay.
  const timeout = vi.spyOn(window, 'setTimeout')
  serve({})
  const source = createLiveSource(session, 'a')
  for (const size of [0, 20_000_000]) {
    const attachments = [{ blobId: 'b', size, name: 'plan.pdf', type: 'application/pdf' }]
    await source.saveDraft?.({ draftId: `d${size}`, attachments } as DraftSaveInput)
    await source.sendDraft?.({ id: 'm', draftId: `d${size}` })
  }
  // The draft with an attachment of 0 bytes gets the minimum of 60,000 ms. For the other one,
  // twice 20,000,000 bytes add 610,352 ms to that.
  expect(new Set(timeout.mock.calls.map(([, milliseconds]) => milliseconds))).toEqual(new Set([60_000, 670_352]))
})

test('keeps the name of an attachment, and rejects media types that a browser could open', async () => {
  // Both forms of the name are present, and the encoded one has to win: `%C3%A9` is é in UTF-8.
  const headers = { 'content-disposition': 'attachment; filename="x"; filename*=UTF-8\'\'caf%C3%A9.pdf' }
  const bytes = (type: string) => new Response('abc', { headers: { ...headers, 'content-type': type } })
  const source = createLiveSource(session, 'a')
  serve({ attachment: bytes('application/octet-stream') })
  expect(await source.attachment?.('m', '2')).toMatchObject({ name: 'café.pdf', blob: { size: 3 } })
  vi.restoreAllMocks()
  serve({ attachment: bytes('application/pdf') })
  await expect(source.attachment?.('m', '2')).rejects.toThrow('The attachment could not be downloaded.')
})

test('reports an interrupted attachment as a connection failure, so that its preview is loaded again', async () => {
  // The headers arrive normally and the failure comes while the body is read, so a check of the
  // status alone wouldn't notice it.
  const broken = new ReadableStream({ pull: (controller) => controller.error(new TypeError('network error')) })
  serve({ attachment: new Response(broken, { headers: { 'content-type': 'application/octet-stream' } }) })
  const failed = createLiveSource(session, 'a').attachment?.('m', '2')
  await expect(failed).rejects.toMatchObject({ code: 'CONNECTION_FAILED' })
})
