/*
 * Drives a Tavro server that is connected to a simulated mail server, and checks how contacts are
 * searched, edited, exported and imported through its HTTP API. Both servers start once and one
 * signed-in client per account is kept under its login, so the tests share their data and changes
 * by one test remain visible to the next. Requests mostly go through `contactsOf`, which adds the
 * account id. The import test also reads the mail server's cards directly, to compare what was
 * stored instead of what the API reports.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { sampleAccounts } from '../mailserver/samples/sample-accounts.ts'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import type { ContactExportPage, ContactImportRecord, ContactPreviewItem } from '../shared/contacts/contact-files.ts'
import type {
  AddressBookItem,
  ContactActionResult,
  ContactEditorView,
  ContactPage,
} from '../shared/contacts/contacts.ts'
import type { JsonObject } from '../shared/lib/json.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

const accounts = sampleAccounts(new Date())
const [mira, jonas] = accounts
let mail: MailServer
let tavro: Tavro
const clients: Record<string, Client> = {}

beforeAll(async () => {
  mail = await startMailServer({ accounts, rateLimits: false })
  mail.faults.switches.shuffleMembers = true
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
  // Runs after `startTavro`, since signing in needs its address. Tests look up their client by
  // login, so an account that isn't listed here has none.
  for (const { login, password } of [mira!, jonas!]) {
    const client = new Client(tavro.url)
    await client.signIn(login, password)
    clients[login] = client
  }
})
afterAll(async () => {
  // If `beforeAll` fails halfway, one or both servers are undefined, and the optional calls still
  // close whatever did start.
  await tavro?.close()
  await mail?.close()
})

/**
 * Call this only inside a test: it reads the client and its session, which don't exist until
 * `beforeAll` has finished. The account id comes before the spread, so a caller's own `accountId`
 * would win.
 */
function contactsOf({ login }: { login: string }) {
  const client = clients[login]!
  const accountId = client.session!.primaryContactAccountId!
  return {
    get: async <T>(path: string, query: Record<string, string> = {}) =>
      (await client.get<T>(path, { accountId, ...query })).body,
    // Throws on any status but 200 and includes the response, so a failed step of a longer
    // sequence is reported where it happens. `get` hands on the body without looking at the
    // status.
    post: async <T>(path: string, body: JsonObject) => {
      const { status, body: response } = await client.post<T>(path, { accountId, ...body })
      if (status !== 200) throw new Error(`${path} returned ${status} ${JSON.stringify(response)}`)
      return response
    },
  }
}

/** Returns a card without the `vCard` property, which contains information about its import. */
function withoutVCard({ vCard: _, ...card }: JsonObject): JsonObject {
  return card
}

test('finds, opens and changes a contact, and finds it again', async () => {
  const { get, post } = contactsOf(mira!)
  const find = (query: string) => get<ContactPage>('api/contacts', { subscribedOnly: 'true', query })
  const { items } = await find('lotte verhoeven')
  const view = await get<ContactEditorView>('api/contact-editor', { id: items[0]!.id })
  // The name has to follow the spread view, or the loaded name would replace the new one.
  // Everything else goes back as it was loaded.
  const action = { kind: 'save', ...view, name: 'Lotte V.' }
  expect(await post<ContactActionResult>('api/contact-action', { action })).toEqual({ id: view.id })
  // Repeating the same action has to be recognized as changing nothing, even though its view was
  // loaded before the first save.
  expect(await post<ContactActionResult>('api/contact-action', { action })).toEqual({ id: view.id, unchanged: true })
  expect((await find('lotte v.')).items[0]).toMatchObject({ id: view.id, name: 'Lotte V.' })
})

test("exports an address book, and imports it unchanged into another user's account", async () => {
  const { items: books } = await contactsOf(mira!).get<{ items: AddressBookItem[] }>('api/address-books')
  const bookId = books.find(({ name }) => name === 'Old phone')!.id
  const { text } = await contactsOf(mira!).post<ContactExportPage>('api/contact-export', {
    options: { format: 'vcard', bookId },
  })

  const { post } = contactsOf(jonas!)
  const file = { format: 'vcard', text }
  // The import takes three steps, each fed by the one before: the text becomes records, the
  // records become preview items, and each item is then created by a request of its own.
  const { records } = await post<{ records: ContactImportRecord[] }>('api/contact-import-file', file)
  const { items } = await post<{ items: ContactPreviewItem[] }>('api/contact-import-preview', { records })
  for (const item of items) {
    // Stops at the first item that can't be imported. The check also narrows the type, so that
    // `card` and `operationId` can be read below.
    if (item.error !== undefined) throw new Error(item.error)
    const { card, operationId } = item
    await post('api/contact-import-entry', { action: { bookId: 'a', mode: 'create', operationId, card } })
  }
  const cards = (login: string, uids: unknown[]) =>
    mail
      .account(login)
      .contacts.cards.all()
      .filter(({ addressBookIds, content }) => uids.includes(content.uid) && !addressBookIds.has('b'))
  const sent = mail
    .account(mira!.login)
    .contacts.cards.all()
    .filter((card) => card.addressBookIds.has(bookId))
  // Without this minimum, an empty export would leave nothing to compare, and the loop below would
  // pass without checking anything.
  expect(sent.length).toBeGreaterThan(5)
  const uids = sent.map(({ content }) => content.uid)
  const byUid = new Map(cards(jonas!.login, uids).map(({ content }) => [content.uid, content]))
  // A card that wasn't imported is missing from the map, and destructuring `undefined` then
  // throws, so missing cards fail the test as well as changed ones.
  for (const { content } of sent) expect(withoutVCard(byUid.get(content.uid)!)).toEqual(withoutVCard(content))
})

test('rejects changes without the CSRF token', async () => {
  const client = clients[mira!.login]!
  for (const [path, message] of [
    ['api/contact-action', 'Reconnect before organizing mail.'],
    ['api/address-book-share', 'Reconnect before changing address-book access.'],
    ['api/contact-import-entry', 'Reconnect before transferring contacts.'],
  ] as const)
    expect(await client.post(path, {}, { 'x-tavro-csrf': 'guessed' })).toMatchObject({
      status: 403,
      body: { code: 'INVALID_CSRF', message },
    })
  expect(await client.post('api/contacts', {})).toMatchObject({ status: 405, body: { code: 'READ_ONLY' } })
})
