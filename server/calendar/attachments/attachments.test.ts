/*
 * Runs the attachment code against a test mail server: files are added, downloaded and removed,
 * then refused requests, WebDAV listings and stored file names are checked. The first two tests
 * share one server, and the first turns on `keepsEventFiles`, which the second relies on to store
 * its own file. Tests sign in again where the support for files matters, since that answer is kept
 * for each sign-in.
 */
import { afterAll, expect, test } from 'vitest'
import { anna, ben } from '../../../mailserver/test-people.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { davEntries } from '../reading/dav-listing.ts'
import { startCalendarServers } from '../testing.ts'
import { attachmentFileName, CalendarAttachments } from './calendar-attachments.ts'

const servers = await startCalendarServers()
afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))
/**
 * One server is enough for these tests, though all of them are started and closed. The cast tells
 * TypeScript that the first entry exists.
 */
const [{ mail, connection, accountId, put }] = servers as [(typeof servers)[0]]
const fileOf = (name: string, text: string) => ({ name, type: 'text/plain', bytes: Buffer.from(text) })
/** What the server supports is cached for each sign-in. */
const signIn = (user = anna) => connectionFor(mail, user)

test('adds a file to the right event, downloads and removes it', async () => {
  expect(await new CalendarAttachments(connection, accountId).writable()).toBe(false)
  mail.faults.switches.keepsEventFiles = true
  const files = new CalendarAttachments(await signIn(), accountId)
  expect(await files.writable()).toBe(true)
  // The search of the server finds this one first, since its UID contains the other.
  const other = await put({ uid: 'a<b&c,d-2', title: 'Other', start: '2033-01-01T10:00:00' })
  // This UID has characters that must be escaped in XML, so the search for the event also covers
  // the escaping.
  const id = await put({ uid: 'a<b&c,d', title: 'Dig', start: '2033-01-01T10:00:00' })
  const { attachments } = await files.add(id, fileOf('Plän "A".txt', 'Dig here'))
  // The umlaut is split into a letter and a combining mark, which is dropped, and each quote
  // becomes an underscore. The size is the 8 bytes of "Dig here".
  expect(attachments).toMatchObject([{ name: 'Plan _A_.txt', internal: true, size: 8, url: null }])
  expect((await new CalendarsJmap(connection, accountId).event(other)).attachments).toEqual([])

  const [file] = attachments
  expect(String((await files.download(id, file!.id)).bytes)).toBe('Dig here')
  expect((await files.remove(id, file!.id)).attachments).toEqual([])
  // A repeated removal finds no such attachment and returns the event as it is, so no WebDAV
  // request may be recorded after this point.
  const before = mail.seen.length
  expect((await files.remove(id, file!.id)).attachments).toEqual([])
  expect(mail.seen.slice(before).filter(({ at }) => at === 'dav')).toEqual([])
  await expect(files.download(id, file!.id)).rejects.toMatchObject({ code: 'DOWNLOAD_UNAVAILABLE' })
})

test('reports files that cannot be stored or read, without signing the user out', async () => {
  const id = await put({ title: 'Shared', start: '2033-02-01T10:00:00' })
  const files = new CalendarAttachments(await signIn(), accountId)
  await expect(files.add(id, fileOf('a', ''))).rejects.toMatchObject({ code: 'ATTACHMENT_EMPTY' })
  const [file] = (await files.add(id, fileOf('a', 'x'))).attachments
  // Signs in anew and answers WebDAV requests of one method with the given status. Requests of
  // other methods still reach the test server, so the steps before the refused one work as usual.
  const refusing = async (status: number, method: string) => {
    const signedIn = await signIn()
    const fetcher: typeof signedIn.fetcher = (url, init) =>
      url.includes('/dav/') && (init.method ?? 'GET') === method
        ? Promise.resolve(new Response(null, { status, headers: { location: '/' } }))
        : fetch(url, init)
    return new CalendarAttachments(withChanges(signedIn, { fetcher }), accountId)
  }
  const forbidden = (await refusing(403, 'GET')).download(id, file!.id)
  await expect(forbidden).rejects.toMatchObject({ status: 404, code: 'DOWNLOAD_UNAVAILABLE' })
  // A redirect is not a success for `add()`, which must not report the file as stored.
  const redirected = (await refusing(302, 'POST')).add(id, fileOf('a', 'x'))
  await expect(redirected).rejects.toMatchObject({ code: 'ATTACHMENT_FAILED' })
  const raced = (await refusing(412, 'POST')).remove(id, file!.id)
  await expect(raced).rejects.toMatchObject({ code: 'CALENDAR_CHANGED' })

  const readOnlyConnection = withChanges(await signIn(), { settings: { mailActions: false } })
  const readOnlyFiles = new CalendarAttachments(readOnlyConnection, accountId)
  expect(await readOnlyFiles.writable()).toBe(false)
  await expect(readOnlyFiles.remove(id, file!.id)).rejects.toMatchObject({ code: 'CALENDAR_READ_ONLY' })
  // The guest has a valid sign-in, but the account belongs to the other user, so the constructor
  // itself throws.
  const guest = await signIn(ben)
  expect(() => new CalendarAttachments(guest, accountId)).toThrow('unavailable')
})

test('reads a WebDAV listing with any namespace prefix, and ignores markup in CDATA', () => {
  // The first response uses the default namespace and the second one a prefix. The CDATA section
  // contains tags that would add an entry for `/evil` if they were read as markup.
  const xml =
    '<multistatus xmlns="DAV:"><response><href> /cal/a&amp;b%20c/ </href><resourcetype><C:calendar /></resourcetype></response>' +
    '<d:response><d:href>/cal/x.ics</d:href><c:calendar-data><![CDATA[a</d:response><d:response><d:href>/evil</d:href>]]>' +
    '</c:calendar-data></d:response></multistatus>'
  // Entities are decoded and surrounding spaces removed, but `%20` stays encoded, since the path
  // is used in URLs.
  expect(davEntries(xml)).toEqual([
    { href: '/cal/a&b%20c/', isCalendar: true, calendar: '' },
    { href: '/cal/x.ics', isCalendar: false, calendar: 'a</d:response><d:response><d:href>/evil</d:href>' },
  ])
})

// In `../..` the slash becomes an underscore, and then only characters are left that are stripped
// from the start, so the fallback name is used. In the Japanese name the same step removes two
// underscores and the dot, which leaves `txt`.
test.each([
  ['Résumé.pdf', 'Resume.pdf'],
  ['a/b:c"d.txt', 'a_b_c_d.txt'],
  ['../..', 'attachment'],
  ['日本.txt', 'txt'],
  ['x'.repeat(200), 'x'.repeat(120)],
])('stores the file %s as %s', (name, expected) => {
  expect(attachmentFileName(name)).toBe(expected)
})
