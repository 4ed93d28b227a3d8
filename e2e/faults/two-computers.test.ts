/*
 * Lets two signed-in clients of one account send the same saved draft almost at once, and checks
 * in each round that both report success while the server has a single new message.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { ann, ben } from '../../mailserver/test-people.ts'
import { Client } from '../tavro.ts'
import { Writer } from '../writer.ts'
import { FaultScenario } from './fault-scenario.ts'

test('sends a draft once when two computers send it at the same time', async () => {
  const scenario = await FaultScenario.open()
  onTestFinished(() => scenario.close())
  const { mail, tavro, writer } = scenario
  await scenario.signIn()
  const other = new Writer(new Client(tavro.url, { keepAlive: true }), writer.accountId)
  await other.client.signIn(ann.login, ann.password)
  // The second send starts 0 to 19 ms after the first, so that it meets the first at different
  // stages.
  for (let delay = 0; delay < 20; delay++) {
    const before = mail.sent().length
    const draft = await writer.save({ draftId: randomUUID(), subject: 'Twice', body: 'Once', to: ben.login })
    const later = sleep(delay).then(() => other.send(draft))
    expect(await Promise.all([writer.send(draft), later])).toEqual(['accepted', 'accepted'])
    expect(mail.sent().length - before).toBe(1)
  }
})
