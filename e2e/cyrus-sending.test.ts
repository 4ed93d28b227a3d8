/*
 * Writes a draft with a large attachment and an inline image through Tavro, sends it, and compares
 * the result at each station: the loaded draft, the message that arrived by SMTP, and the copy in
 * the Sent folder. `Writer` does the uploading, saving and sending for a signed-in client, while
 * `cyrus` gives direct access to the folders and the received messages. The steps build on each
 * other, since each save returns the ids and attachments that the next one needs.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto'
import PostalMime from 'postal-mime'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { DraftRecord } from '../shared/mail/drafts.ts'
import { type Cyrus, startCyrus, testsCyrus } from './cyrus.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'
import { Writer } from './writer.ts'

const TEN_MEGABYTES = 10_000_000

describe.runIf(testsCyrus)('sending with Cyrus', () => {
  const account = { login: 'anna@tavro.test', password: 'tavro', displayName: 'Anna' }
  let cyrus: Cyrus
  let tavro: Tavro
  let writer: Writer

  beforeAll(async () => {
    cyrus = await startCyrus()
    await cyrus.addAccount(account)
    tavro = await startTavro([testServer(cyrus.jmapUrl)])
    const client = new Client(tavro.url, { keepAlive: true })
    writer = new Writer(client, (await client.signIn(account.login, account.password)).primaryAccountId)
  }, 60_000)
  afterAll(async () => {
    await tavro?.close()
    await cyrus?.close()
  })

  const folder = (name: string) => cyrus.messagesIn(account.login, name)

  test('delivers a message exactly as it was written, and moves it from the drafts to the Sent folder', async () => {
    // Random content can't be guessed or repaired on the way, so equal digests at the end mean
    // that the bytes arrived unaltered.
    const image = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), randomBytes(50_000)])
    const video = randomBytes(TEN_MEGABYTES)
    // Each line is one that mail software tends to alter: leading spaces, characters outside
    // ASCII, a lone dot, which ends a message in SMTP unless it is escaped, a line starting with
    // "From ", and a signature separator with its trailing space.
    const body = 'Liebe Jördis,\n\n  der Teich ist voll. 🐸\n.\nFrom here on:\n-- \nAnna\n'
    const html =
      '<p>Liebe Jördis,</p><p style="color: #336699"><strong>der Teich</strong> &amp; mehr 🐸<br /><img src="cid:teich@tavro" alt="Teich" width="300" /></p>\n<ul><li>Frösche</li></ul>'
    // The repeated subject has 127 characters after trimming, some of them outside ASCII. It is
    // too long for a single encoded word, so it has to be split and joined again.
    const text = { draftId: randomUUID(), subject: 'Grüße vom Teich '.repeat(8).trim(), to: 'joerdis@tavro.test' }

    const first = await writer.save({
      ...text,
      body: 'Liebe',
      attachments: [await upload('Film am Teich – März.mp4', 'video/mp4', video)],
    })
    // The `cid` has to equal the one in the `src` of the HTML, which is how the image is found in
    // the message.
    const inline = { ...(await upload('teich.png', 'image/png', image)), cid: 'teich@tavro' }
    const attachments = [inline, ...first.attachments]
    // Passing the first draft's id replaces that draft, and passing its attachments keeps the
    // video without uploading it again. The folder is later expected to hold just one draft.
    const saved = await writer.save({ ...text, id: first.id, body, html, attachments })
    expect(saved.warning).toBeUndefined()

    const query = { accountId: writer.accountId, id: saved.id }
    const loaded = (await writer.client.get<DraftRecord>('api/draft', query)).body
    expect(loaded).toEqual(saved)
    expect(loaded).toMatchObject({ ...text, body, html })
    expect(await folder('Drafts')).toHaveLength(1)
    expect(await writer.send(loaded)).toBe('accepted')
    // Cyrus doesn't keep submissions, but a repeated request still has to report that the message was sent.
    expect(await writer.send(loaded)).toBe('accepted')

    // Compares the whole list, so a second delivery caused by the repeated request would fail
    // here.
    expect(cyrus.received.map(({ from, to }) => [from, ...to])).toEqual([[account.login, 'joerdis@tavro.test']])
    const arrived = await PostalMime.parse(cyrus.received[0]!.source)
    expect(arrived.subject).toBe(text.subject)
    // Mail uses CRLF line breaks and may gain some at the end, so these two differences are
    // ignored.
    expect(arrived.text?.replaceAll('\r\n', '\n').trimEnd()).toBe(body.trimEnd())
    expect(arrived.html?.replaceAll('\r\n', '\n').trimEnd()).toBe(html)
    const files = arrived.attachments.map(({ filename, mimeType, disposition, contentId, content }) => [
      filename,
      mimeType,
      disposition,
      contentId,
      digest(content as ArrayBuffer),
    ])
    expect(files).toEqual([
      ['teich.png', 'image/png', 'inline', '<teich@tavro>', digest(image)],
      ['Film am Teich – März.mp4', 'video/mp4', 'attachment', undefined, digest(video)],
    ])

    expect(await folder('Drafts')).toEqual([])
    const [sent] = await folder('Sent Items')
    expect(sent?.flags).not.toContain('\\Draft')
    // The stored copy has to match the delivered message completely, headers included.
    expect(sent?.source.toString()).toBe(cyrus.received[0]!.source)
  }, 60_000)

  function upload(name: string, type: string, bytes: Buffer) {
    return writer.upload(name, type, new Uint8Array(bytes))
  }
})

/**
 * Accepts both kinds of input because the parser returns an `ArrayBuffer`, which `update` doesn't
 * take directly. Comparing digests also keeps failure output short for megabytes of data.
 */
function digest(bytes: Uint8Array | ArrayBuffer): string {
  return createHash('sha256').update(new Uint8Array(bytes)).digest('hex')
}
