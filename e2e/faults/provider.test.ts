import { randomUUID } from 'node:crypto'
import { expect, onTestFinished, test } from 'vitest'
import { startDovecot, testsDovecot } from '../dovecot.ts'
import { ImapClient } from '../imap.ts'
import { startSmtpListener } from '../smtp.ts'
import { Client, startTavro, testProvider } from '../tavro.ts'
import { Writer } from '../writer.ts'
import { type Break, BreakingLine } from './breaking-line.ts'

const login = 'anna@tavro.test'

test.runIf(testsDovecot)(
  'wherever the line breaks, a letter is sent once, and the user knows',
  { timeout: 600_000 },
  async () => {
    const provider = await startDovecot()
    onTestFinished(() => provider.close())
    await provider.addAccount({ login, password: 'any', displayName: 'Anna' })
    const listener = await startSmtpListener()
    onTestFinished(() => listener.close())
    const lines = { imap: await BreakingLine.to(provider.imapPort), smtp: await BreakingLine.to(listener.port) }
    const tavro = await startTavro([testProvider(lines.imap.port, lines.smtp.port)])
    onTestFinished(async () => {
      await tavro.close()
      for (const line of Object.values(lines)) line.close()
    })
    const client = new Client(tavro.url, { keepAlive: true })
    const writer = new Writer(client, (await client.signIn(login, 'any')).primaryAccountId!)
    const other = await ImapClient.connect(provider.imapPort, login, 'any')
    const marked = { source: Buffer.from('Subject: Thrown away elsewhere\r\n\r\n'), flags: ['\\Deleted'] }
    for (const folder of ['Drafts', 'Sent Items']) await other.append(folder, [marked])

    const usual = await live()
    expect(usual).toMatchObject({ told: 'accepted', arrived: 1, kept: 1, drafts: 0 })
    const results = []
    for (const line of ['imap', 'smtp'] as const) {
      for (let at = 0; at < usual[line]; at++)
        for (const how of ['before', 'after'] as const)
          results.push({ line, at, how, ...(await live({ line, at, how })) })
    }
    const wrong = results.filter(({ told, arrived, kept, isOut }) =>
      told === 'accepted' ? arrived !== 1 || kept !== 1 : !isOut || arrived > 1,
    )
    expect(wrong).toEqual([])
    for (const folder of ['Drafts', 'Sent Items'])
      expect((await other.fetch(folder)).some(({ flags }) => flags.includes('\\Deleted'))).toBe(true)
    await other.close()

    /** Writes and sends a letter, pressing "Send" again after each refusal. */
    async function live(broken?: { line: keyof typeof lines; at: number; how: Break }) {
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
  },
)
