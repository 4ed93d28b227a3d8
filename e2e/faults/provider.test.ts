import { randomUUID } from 'node:crypto'
import { expect, onTestFinished, test } from 'vitest'
import { startDovecot, testsDovecot } from '../dovecot.ts'
import { ImapClient } from '../imap.ts'
import { startSmtpListener } from '../smtp.ts'
import { Client, startTavro, testProvider } from '../tavro.ts'
import { Writer } from '../writer.ts'
import { type Break, BreakingLine } from './breaking-line.ts'

/** People who write at the same time, since silence takes long. */
const MANY = 24

type Lines = Record<'imap' | 'smtp', BreakingLine>
type Provider = Awaited<ReturnType<typeof startDovecot>> & { listener: Awaited<ReturnType<typeof startSmtpListener>> }

interface Broken {
  line: keyof Lines
  at: number
  how: Break
}

test.runIf(testsDovecot)(
  'wherever the line breaks, a letter is sent once, and the user knows',
  { timeout: 600_000 },
  async () => {
    const { live, other } = await openWay(await startProvider())
    const marked = { source: Buffer.from('Subject: Thrown away elsewhere\r\n\r\n'), flags: ['\\Deleted'] }
    for (const folder of ['Drafts', 'Sent Items']) await other.append(folder, [marked])

    const usual = await live()
    expect(usual).toMatchObject({ told: 'accepted', arrived: 1, kept: 1, drafts: 0 })
    const results = []
    for (const broken of breaks(usual, ['before', 'after'])) results.push({ ...broken, ...(await live(broken)) })
    const wrong = results.filter(({ told, arrived, kept, isOut }) =>
      told === 'accepted' ? arrived !== 1 || kept !== 1 : !isOut || arrived > 1,
    )
    expect(wrong).toEqual([])
    for (const folder of ['Drafts', 'Sent Items'])
      expect((await other.fetch(folder)).some(({ flags }) => flags.includes('\\Deleted'))).toBe(true)
  },
)

test.runIf(testsDovecot)(
  'wherever the line falls silent, a letter is sent once within a minute',
  { timeout: 600_000 },
  async () => {
    const provider = await startProvider()
    const ways = await Promise.all(Array.from({ length: MANY }, () => openWay(provider)))
    const left = breaks(await ways[0]!.live(), ['silent']).values()
    const results: object[] = []
    await Promise.all(
      ways.map(async ({ live }) => {
        for (const broken of left) {
          const start = performance.now()
          const { told, arrived, kept, drafts, isOut, command } = await live(broken)
          const isQuick = performance.now() - start < 60_000
          // Only where the whole text has gone out, nobody can know.
          const isRight = told === 'accepted' ? arrived === 1 && kept === 1 && drafts === 0 : isOut && arrived === 0
          if (!isRight || !isQuick) results.push({ ...broken, told, arrived, kept, drafts, isQuick, command })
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

/** Gives every command of a usual letter at which a line can break. */
function breaks(usual: Record<keyof Lines, number>, ways: Break[]): Broken[] {
  return (['imap', 'smtp'] as const).flatMap((line) =>
    Array.from({ length: usual[line] }, (_, at) => ways.map((how) => ({ line, at, how }))).flat(),
  )
}

/** Somebody who writes, with lines to the provider that break when told. */
async function openWay({ imapPort, addAccount, listener }: Provider) {
  const login = `${randomUUID()}@tavro.test`
  await addAccount({ login, password: 'any', displayName: 'Anna' })
  const lines: Lines = { imap: await BreakingLine.to(imapPort), smtp: await BreakingLine.to(listener.port) }
  const tavro = await startTavro([testProvider(lines.imap.port, lines.smtp.port)])
  const other = await ImapClient.connect(imapPort, login, 'any')
  onTestFinished(async () => {
    await other.close()
    await tavro.close()
    for (const line of Object.values(lines)) line.close()
  })
  const client = new Client(tavro.url, { keepAlive: true })
  const writer = new Writer(client, (await client.signIn(login, 'any')).primaryAccountId!)
  return { live, other }

  /** Writes and sends a letter, pressing "Send" again after each refusal. */
  async function live(broken?: Broken) {
    const mark = randomUUID()
    const text = { draftId: randomUUID(), subject: 'Pond', to: 'ben@pond.example' }
    for (const [name, line] of Object.entries(lines)) line.set(broken?.line === name ? broken : undefined)
    const { id } = await writer.save({ ...text, body: 'First' })
    const draft = await writer.save({ ...text, id, body: mark })
    let told = await writer.send(draft)
    if (told === 'refused' || told === 'not-started') told = await writer.send(draft)
    const has = ({ source }: { source: string | Buffer }) => source.includes(mark)
    const texts = lines.smtp.sent.filter((sent) => sent.includes(mark))
    return {
      told,
      arrived: listener.received.filter(has).length,
      kept: (await other.fetch('Sent Items')).filter(has).length,
      drafts: (await other.fetch('Drafts')).filter(has).length,
      isOut: texts.length > 0,
      imap: lines.imap.sent.length,
      smtp: lines.smtp.sent.length,
      ...(broken && { command: String(lines[broken.line].sent[broken.at]).slice(0, 100) }),
    }
  }
}
