/*
 * Sends messages from Tavro to Dovecot and an SMTP listener through proxies that break the
 * connection at a chosen command, and compares the reported result with what arrived. An
 * undisturbed send counts the commands on each proxy, and `allFaults` turns these counts into the
 * faults to try. `startUser` gives each user an account, proxies and a Tavro of their own, while
 * the provider and its listener are shared within a test.
 */
import { randomUUID } from 'node:crypto'
import { expect, onTestFinished, test } from 'vitest'
import { startDovecot, testsDovecot } from '../dovecot.ts'
import { ImapClient } from '../imap.ts'
import { startSmtpListener } from '../smtp.ts'
import { Client, startTavro, testProvider } from '../tavro.ts'
import { Writer } from '../writer.ts'
import { type ConnectionFault, UnreliableProxy } from './unreliable-proxy.ts'

/** Many users write at the same time, because each wait for a silent server takes a long time. */
const USER_COUNT = 24

type Proxies = Record<'imap' | 'smtp', UnreliableProxy>
type Provider = Awaited<ReturnType<typeof startDovecot>> & { listener: Awaited<ReturnType<typeof startSmtpListener>> }

interface Fault {
  proxy: keyof Proxies
  /**
   * Index into the proxy's `commands`, from 0.
   */
  at: number
  how: ConnectionFault
}

test.runIf(testsDovecot)(
  'sends a message at most once wherever the connection breaks, and reports it as sent only if it was',
  { timeout: 600_000 },
  async () => {
    const { sendMessage, other } = await startUser(await startProvider())
    // Another client has flagged this message as deleted but not removed it. It has to be there at
    // the end too, so sending must not expunge what isn't its own.
    const marked = { source: Buffer.from('Subject: Thrown away elsewhere\r\n\r\n'), flags: ['\\Deleted'] }
    for (const folder of ['Drafts', 'Sent Items']) await other.append(folder, [marked])

    const undisturbed = await sendMessage()
    expect(undisturbed).toMatchObject({ result: 'accepted', arrived: 1, kept: 1, drafts: 0 })
    const results = []
    for (const fault of allFaults(undisturbed, ['before', 'after']))
      results.push({ ...fault, ...(await sendMessage(fault)) })
    // An accepted message has to be there exactly once on both sides. Any other result is allowed
    // only if the text was transmitted, and even then at most one copy may arrive.
    const wrong = results.filter(({ result, arrived, kept, isTransmitted }) =>
      result === 'accepted' ? arrived !== 1 || kept !== 1 : !isTransmitted || arrived > 1,
    )
    expect(wrong).toEqual([])
    for (const folder of ['Drafts', 'Sent Items'])
      expect((await other.fetch(folder)).some(({ flags }) => flags.includes('\\Deleted'))).toBe(true)
  },
)

test.runIf(testsDovecot)(
  'sends a message once within a minute wherever the server stops responding',
  { timeout: 600_000 },
  async () => {
    const provider = await startProvider()
    const users = await Promise.all(Array.from({ length: USER_COUNT }, () => startUser(provider)))
    // All users loop over this one iterator, so each fault goes to the next user who is free and
    // none is tried twice.
    const remaining = allFaults(await users[0]!.sendMessage(), ['silent']).values()
    const results: object[] = []
    await Promise.all(
      users.map(async ({ sendMessage }) => {
        for (const fault of remaining) {
          const start = performance.now()
          const { result, arrived, kept, drafts, isTransmitted, command } = await sendMessage(fault)
          // The minute covers all of `sendMessage`: both saves, a possible second send and the
          // counting in the folders.
          const isQuick = performance.now() - start < 60_000
          // The outcome may be unknown only if the whole message was transmitted.
          const isCorrect =
            result === 'accepted' ? arrived === 1 && kept === 1 && drafts === 0 : isTransmitted && arrived === 0
          if (!isCorrect || !isQuick) results.push({ ...fault, result, arrived, kept, drafts, isQuick, command })
        }
      }),
    )
    expect(results).toEqual([])
  },
)

async function startProvider(): Promise<Provider> {
  const provider = await startDovecot()
  onTestFinished(() => provider.close())
  const listener = await startSmtpListener()
  onTestFinished(() => listener.close())
  return { ...provider, listener }
}

/** Returns a fault for every command that sending a message needs. */
function allFaults(commandCounts: Record<keyof Proxies, number>, kinds: ConnectionFault[]): Fault[] {
  // With 2 imap commands, 1 smtp command and the kinds before and after, this gives (2 + 1) * 2 =
  // 6 faults, those of imap first.
  return (['imap', 'smtp'] as const).flatMap((proxy) =>
    Array.from({ length: commandCounts[proxy] }, (_, at) => kinds.map((how) => ({ proxy, at, how }))).flat(),
  )
}

/** Starts a Tavro for a new user, with proxies to the provider that fail on demand. */
async function startUser({ imapPort, addAccount, listener }: Provider) {
  const login = `${randomUUID()}@tavro.test`
  await addAccount({ login, password: 'any', displayName: 'Anna' })
  const proxies: Proxies = { imap: await UnreliableProxy.to(imapPort), smtp: await UnreliableProxy.to(listener.port) }
  const tavro = await startTavro([testProvider(proxies.imap.port, proxies.smtp.port)])
  // Connects to the server directly, so its commands neither meet a fault nor shift the count on
  // the proxy.
  const other = await ImapClient.connect(imapPort, login, 'any')
  onTestFinished(async () => {
    await other.close()
    await tavro.close()
    for (const proxy of Object.values(proxies)) proxy.close()
  })
  const client = new Client(tavro.url, { keepAlive: true })
  const writer = new Writer(client, (await client.signIn(login, 'any')).primaryAccountId!)
  return { sendMessage, other }

  /** Writes and sends a message, and presses "Send" again after a refusal. */
  async function sendMessage(fault?: Fault) {
    // The listener and the folders still hold messages of earlier calls, so a new marker tells
    // this one apart.
    const marker = randomUUID()
    const text = { draftId: randomUUID(), subject: 'Pond', to: 'ben@pond.example' }
    // At most one proxy gets the fault; the other gets undefined, even if an earlier call gave it
    // one.
    for (const [name, proxy] of Object.entries(proxies)) proxy.breakAt(fault?.proxy === name ? fault : undefined)
    const { id } = await writer.save({ ...text, body: 'First' })
    // Only this save carries the marker, so a copy with the first text isn't counted.
    const draft = await writer.save({ ...text, id, body: marker })
    let result = await writer.send(draft)
    // An unknown result isn't tried again, because the message may have gone out and a second send
    // could double it.
    if (result === 'refused' || result === 'not-started') result = await writer.send(draft)
    const has = ({ source }: { source: string | Buffer }) => source.includes(marker)
    const texts = proxies.smtp.commands.filter((sent) => sent.includes(marker))
    return {
      result,
      arrived: listener.received.filter(has).length,
      kept: (await other.fetch('Sent Items')).filter(has).length,
      drafts: (await other.fetch('Drafts')).filter(has).length,
      isTransmitted: texts.length > 0,
      imap: proxies.imap.commands.length,
      smtp: proxies.smtp.commands.length,
      ...(fault && { command: String(proxies[fault.proxy].commands[fault.at]).slice(0, 100) }),
    }
  }
}
