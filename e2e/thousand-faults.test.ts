/*
 * Breaks each request between Tavro and its mail server in turn, and checks that a letter is never
 * lost, doubled or left unclear without reason. Tavro reaches the mail server through a fetcher
 * that counts requests in a shared variable and hands the chosen one to a fault. For each story, a
 * run without faults gives the number of requests, and every fault is then tried at each of those
 * positions. The runs share one mail server, one writer and these variables, so they have to
 * follow one another. A last test lets two signed-in clients send the same draft almost at once.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import type { Fetcher } from '../server/jmap/protocol.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'
import { type SendAnswer, type Text, Writer } from './writer.ts'

const ann = { login: 'ann@tavro.test', password: 'tavro', displayName: 'Ann' }
const ben = { login: 'ben@tavro.test', password: 'tavro', displayName: 'Ben' }
const HOUR = 3_600_000
/** Milliseconds in which a user has asked again once or twice. */
const LATE = 15
const PNG = Uint8Array.from(Buffer.from('89504e470d0a1a0a0000', 'hex'))

/** What can go wrong with one request to the mail server. */
const faults: Record<string, (send: () => Promise<Response>) => Promise<Response>> = {
  'a lost request': () => Promise.reject(new TypeError('lost')),
  'a lost answer': async (send) => {
    // Reading the whole answer makes sure that the mail server has done its work before the
    // connection seems to fail.
    await (await send()).arrayBuffer()
    throw new TypeError('lost')
  },
  'a late server': async (send) => {
    // The caller sees a failure at once, but the same request still goes out 15 ms later, perhaps
    // after a second attempt. The promise is stored so that live can wait for it before it counts
    // messages.
    late = sleep(LATE).then(send)
    throw new TypeError('lost')
  },
  'half an answer': async (send) => new Response((await (await send()).text()).slice(0, -1)),
  'an ended sign-in': async () => new Response(null, { status: 401 }),
  'a busy server': async () => new Response(null, { status: 429 }),
  'a broken server': async () => new Response(null, { status: 500 }),
  'mail that arrives': (send) => {
    // The request itself goes through unharmed. Only the mailbox has changed since the request
    // before it.
    mail.deliver(ann.login, 'From: ben@tavro.test\r\nSubject: News\r\n\r\nHello\r\n')
    return send()
  },
  'a user who does not wait': async (send) => {
    // The abort comes before the request is passed on, so the mail server still carries out what
    // the user no longer waits for.
    writer.patience.abort()
    await sleep(5)
    return send()
  },
}

/** After these nobody can tell whether the mail server took the message; after all others it has to become clear. */
const SILENT = ['a lost request', 'a lost answer', 'a late server', 'half an answer', 'a broken server']

/** Each writes, saves twice and sends, with a last text that has to arrive; gives what the user was told. */
const stories: Record<string, (text: Text, last: string) => Promise<SendAnswer>> = {
  async 'a letter'(text, last) {
    const { id } = await writer.save(text)
    return sendLast({ ...text, id, body: last })
  },
  async 'a formatted letter with files'(text, last) {
    const html = (body: string) => `<p>${body}<img src="cid:pond@tavro" alt="" /></p>`
    const deliveryOptions = { notifications: 'failure', requireTls: true, readReceipt: true } as const
    // Uploads and saving are one step, so that a repetition uploads the files anew instead of
    // naming those of the ended sign-in.
    const save = async () => {
      const image = { ...(await writer.upload('pond.png', 'image/png', PNG)), cid: 'pond@tavro' }
      const file = await writer.upload('list.txt', 'text/plain', Uint8Array.from(Buffer.from('Frogs')))
      return writer.save({ ...text, html: html(text.body), attachments: [image, file], deliveryOptions })
    }
    // A new sign-in knows nothing of files that no draft holds yet: they are attached again.
    const { id, attachments } = await save().catch(save)
    return sendLast({ ...text, id, attachments, deliveryOptions, body: last, html: html(last) })
  },
  async 'a letter for later, taken back, changed and sent'(text, last) {
    // Taken from the clock of the mail server, which the tests move forward; the real time would
    // soon lie behind it.
    const sendAt = new Date(mail.clock.now() + HOUR).toISOString()
    const { id, draftId } = await writer.save({ ...text, sentAt: sendAt })
    const told = await writer.send({ id, draftId, sendAt })
    // Only a scheduled letter can be taken back. Any other answer ends the story here, and live
    // judges whether it was a fair one.
    if (told !== 'scheduled') return told
    await writer.cancel((await writer.scheduled(id))!)
    return sendLast({ ...text, id, body: last })
  },
  async 'a letter to nobody who exists, sent again to somebody who does'(text, last) {
    const { id, draftId } = await writer.save({ ...text, to: 'nobody@tavro.test' })
    const told = await writer.send({ id, draftId })
    if (told !== 'refused') return told
    // Spreading the text again brings back Ben's address in place of the one that was refused,
    // while the id stays that of the saved message.
    return sendLast({ ...text, id, body: last })
  },
}

async function sendLast(text: Text): Promise<SendAnswer> {
  return writer.send(await writer.save(text))
}

let mail: MailServer
let tavro: Tavro
let writer: Writer
/** Requests to the mail server since the story began, and the one that goes wrong. */
let requests = 0
/**
 * Positions count from 0: with 2, the third request after the reset in live goes wrong.
 */
let broken: { at: number; fault: string } | undefined
/** The request that the mail server carries out after everybody has given it up. */
let late: Promise<Response> | undefined

beforeAll(async () => {
  mail = await startMailServer({ accounts: [ann, ben], rateLimits: false })
  const fetcher: Fetcher = (url, init) => {
    const send = () => fetch(url, init)
    // The counter goes up for every request, also without a fault, because live reads the length
    // of a story from it. Without a fault the position is undefined, which equals no number.
    return requests++ === broken?.at ? faults[broken.fault]!(send) : send()
  }
  // Tavro reads the time from the mail server's clock, so advancing that one clock moves both.
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { fetcher, now: () => mail.clock.now() })
  writer = new Writer(new Client(tavro.url, { keepAlive: true }), mail.account(ann.login).id, signIn)
})
afterAll(async () => {
  // Either may be undefined if the start failed. Tavro closes first because it depends on the mail
  // server.
  await tavro?.close()
  await mail?.close()
})

function signIn() {
  // So often in a minute nobody may sign in.
  mail.clock.advance(61_000)
  return writer.client.signIn(ann.login, ann.password)
}

/** Lives through one story with one fault, and compares what the user was told with what happened. */
async function live(story: string, fault?: { at: number; fault: string }) {
  await signIn()
  const mark = randomUUID()
  const text = { draftId: randomUUID(), subject: 'Pond', body: `The first text ${mark}`, to: ben.login }
  writer.confirmed = ''
  // Reset after the sign-in above, so that faults hit only requests of the story. A sign-in that
  // the writer repeats during the story does count.
  requests = 0
  broken = fault
  // A story that throws gives its error message as the answer. As that is neither "accepted" nor
  // "unknown", the run counts as unclear.
  const told = await stories[story]!(text, `The last text ${mark}`).catch(({ message }: Error) => message)
  // From here on nothing may go wrong, or the fault could hit a request outside the story.
  broken = undefined
  const steps = requests
  // Without this, a message sent by the late request could be missing from the count, and a
  // doubled one would go unnoticed.
  await late

  // A letter for later is due after one hour. Two hours on, one that was not really taken back has
  // been sent and shows up as doubled.
  mail.clock.advance(2 * HOUR)
  const has = ({ source }: { source: Buffer }) => source.includes(writer.confirmed)
  // The list of sent messages is not emptied between runs; the random mark picks out those of this
  // one.
  const sent = mail.sent().filter(({ source }) => source.includes(mark))
  const { messages } = mail.account(ann.login)
  const kept = messages.inOrder().some(has)
  // Iterates over a copy because the loop removes from the mailbox. Emptying it keeps messages of
  // this run from counting as kept in the next.
  for (const message of [...messages.inOrder()]) messages.remove(message)
  // A message is lost if the confirmed text is missing from the mailbox or from something that was
  // sent, or if "accepted" was told and nothing went out. "Unknown" is a clear enough answer only
  // after one of the silent faults.
  return {
    told,
    steps,
    sent: sent.length,
    lost: !kept || !sent.every(has) || (told === 'accepted' && sent.length === 0),
    doubled: sent.length > 1,
    unclear: told !== 'accepted' && !(told === 'unknown' && fault && SILENT.includes(fault.fault)),
  }
}

test('whatever goes wrong on the way, a message is sent once or not at all, and the user knows', async () => {
  const results: ({ story: string; fault: string; at: number } & Awaited<ReturnType<typeof live>>)[] = []
  for (const story of Object.keys(stories)) {
    const usual = await live(story)
    expect(usual, story).toMatchObject({ told: 'accepted', sent: 1, lost: false })
    // With nine faults, a story of ten requests is lived through ninety more times.
    for (const fault of Object.keys(faults))
      for (let at = 0; at < usual.steps; at++) results.push({ story, fault, at, ...(await live(story, { at, fault })) })
  }
  const count = (found: (result: (typeof results)[number]) => boolean) => results.filter(found).length
  console.log(
    `${results.length} faults: ${count(({ sent }) => sent === 1)} messages sent, ${count(({ lost }) => lost)} lost,`,
    `${count(({ doubled }) => doubled)} doubled, ${count(({ told }) => told === 'unknown')} left unconfirmed`,
  )
  // Comparing with an empty list makes a failure print story, fault and position of each bad run,
  // which is enough to repeat it.
  expect(results.filter(({ lost, doubled, unclear }) => lost || doubled || unclear)).toEqual([])
}, 300_000)

test('two computers that send a draft at the same time send it once', async () => {
  await signIn()
  const other = new Writer(new Client(tavro.url, { keepAlive: true }), writer.accountId)
  await other.client.signIn(ann.login, ann.password)
  // The second send starts 0 to 19 ms after the first, to meet it at different stages. Both have
  // to be told "accepted", although only one message may leave.
  for (let delay = 0; delay < 20; delay++) {
    const before = mail.sent().length
    const draft = await writer.save({ draftId: randomUUID(), subject: 'Twice', body: 'Once', to: ben.login })
    const later = sleep(delay).then(() => other.send(draft))
    expect(await Promise.all([writer.send(draft), later])).toEqual(['accepted', 'accepted'])
    expect(mail.sent().length - before).toBe(1)
  }
})
