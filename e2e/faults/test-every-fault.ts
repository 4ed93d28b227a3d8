import { randomUUID } from 'node:crypto'
import { expect, onTestFinished } from 'vitest'
import { ann, ben } from '../../mailserver/test-people.ts'
import type { DraftText, SendResult } from '../writer.ts'
import { FaultScenario, faults } from './fault-scenario.ts'

const HOUR = 3_600_000

/** After these faults, it may remain unknown whether the message was sent. After all others, the user has to know. */
const UNCONFIRMED_FAULTS = [
  'a lost request',
  'a lost response',
  'a delayed request',
  'a truncated response',
  'a server error',
]

/** Writes, saves and sends a message, which finally has the text `finalBody`. Returns the result that the user sees. */
type SendSteps = (scenario: FaultScenario, text: DraftText, finalBody: string) => Promise<SendResult>

/**
 * Repeats the steps with each fault at each of their requests. The message has to be sent once or not at all, and the
 * user has to know which.
 */
export async function testEveryFault(sendSteps: SendSteps): Promise<void> {
  const scenario = await FaultScenario.open()
  onTestFinished(() => scenario.close())
  const undisturbed = await runWithFault(scenario, sendSteps)
  expect(undisturbed).toMatchObject({ result: 'accepted', sent: 1, isLost: false })
  const results: ({ fault: string; at: number } & typeof undisturbed)[] = []
  for (const fault of Object.keys(faults)) {
    for (let at = 0; at < undisturbed.steps; at++)
      results.push({ fault, at, ...(await runWithFault(scenario, sendSteps, { at, fault })) })
  }
  const count = (matches: (result: (typeof results)[number]) => boolean) => results.filter(matches).length
  console.log(
    `${results.length} faults: ${count(({ sent }) => sent === 1)} messages sent, ${count(({ isLost }) => isLost)} lost,`,
    `${count(({ isDuplicated }) => isDuplicated)} sent twice, ${count(({ result }) => result === 'unknown')} left unconfirmed`,
  )
  expect(results.filter(({ isLost, isDuplicated, isUnclear }) => isLost || isDuplicated || isUnclear)).toEqual([])
}

/** Carries out the steps with one fault, and compares the result that the user sees with what happened. */
async function runWithFault(scenario: FaultScenario, sendSteps: SendSteps, fault?: { at: number; fault: string }) {
  const { mail, writer } = scenario
  await scenario.signIn()
  const marker = randomUUID()
  const text = { draftId: randomUUID(), subject: 'Pond', body: `The first text ${marker}`, to: ben.login }
  writer.confirmedBody = ''
  scenario.setFault(fault)
  const result = await sendSteps(scenario, text, `The last text ${marker}`).catch(({ message }: Error) => message)
  const steps = scenario.requests
  scenario.setFault()
  await scenario.delayedRequest

  mail.clock.advance(2 * HOUR)
  const hasConfirmedBody = ({ source }: { source: Buffer }) => source.includes(writer.confirmedBody)
  const sent = mail.sent().filter(({ source }) => source.includes(marker))
  const { messages } = mail.account(ann.login)
  const isSaved = messages.inOrder().some(hasConfirmedBody)
  for (const message of [...messages.inOrder()]) messages.remove(message)
  return {
    result,
    steps,
    sent: sent.length,
    isLost: !isSaved || !sent.every(hasConfirmedBody) || (result === 'accepted' && sent.length === 0),
    isDuplicated: sent.length > 1,
    isUnclear: result !== 'accepted' && !(result === 'unknown' && fault && UNCONFIRMED_FAULTS.includes(fault.fault)),
  }
}
