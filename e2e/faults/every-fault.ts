import { randomUUID } from 'node:crypto'
import { expect, onTestFinished } from 'vitest'
import { ann, ben } from '../../mailserver/test-people.ts'
import type { SendResult, DraftText } from '../writer.ts'
import { FaultyRoad, faults } from './faulty-road.ts'

const HOUR = 3_600_000

/** After these nobody can tell whether the mail server took the message; after all others it has to become clear. */
const SILENT = ['a lost request', 'a lost answer', 'a late server', 'half an answer', 'a broken server']

/** Writes, saves and sends, with a last text that has to arrive; gives what the user was told. */
type Story = (road: FaultyRoad, text: DraftText, last: string) => Promise<SendResult>

/** Lives through a story with each fault at each of its requests: its message is sent once or not at all, and the user knows. */
export async function surviveEveryFault(story: Story): Promise<void> {
  const road = await FaultyRoad.open()
  onTestFinished(() => road.close())
  const usual = await live(road, story)
  expect(usual).toMatchObject({ told: 'accepted', sent: 1, lost: false })
  const results: ({ fault: string; at: number } & typeof usual)[] = []
  for (const fault of Object.keys(faults)) {
    for (let at = 0; at < usual.steps; at++) results.push({ fault, at, ...(await live(road, story, { at, fault })) })
  }
  const count = (found: (result: (typeof results)[number]) => boolean) => results.filter(found).length
  console.log(
    `${results.length} faults: ${count(({ sent }) => sent === 1)} messages sent, ${count(({ lost }) => lost)} lost,`,
    `${count(({ doubled }) => doubled)} doubled, ${count(({ told }) => told === 'unknown')} left unconfirmed`,
  )
  expect(results.filter(({ lost, doubled, unclear }) => lost || doubled || unclear)).toEqual([])
}

/** Lives through one story with one fault, and compares what the user was told with what happened. */
async function live(road: FaultyRoad, story: Story, fault?: { at: number; fault: string }) {
  const { mail, writer } = road
  await road.signIn()
  const mark = randomUUID()
  const text = { draftId: randomUUID(), subject: 'Pond', body: `The first text ${mark}`, to: ben.login }
  writer.confirmedBody = ''
  road.set(fault)
  const told = await story(road, text, `The last text ${mark}`).catch(({ message }: Error) => message)
  const steps = road.requests
  road.set()
  await road.late

  mail.clock.advance(2 * HOUR)
  const has = ({ source }: { source: Buffer }) => source.includes(writer.confirmedBody)
  const sent = mail.sent().filter(({ source }) => source.includes(mark))
  const { messages } = mail.account(ann.login)
  const kept = messages.inOrder().some(has)
  for (const message of [...messages.inOrder()]) messages.remove(message)
  return {
    told,
    steps,
    sent: sent.length,
    lost: !kept || !sent.every(has) || (told === 'accepted' && sent.length === 0),
    doubled: sent.length > 1,
    unclear: told !== 'accepted' && !(told === 'unknown' && fault && SILENT.includes(fault.fault)),
  }
}
