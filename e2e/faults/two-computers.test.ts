import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { ann, ben } from '../../mailserver/test-people.ts'
import { Client } from '../tavro.ts'
import { Writer } from '../writer.ts'
import { FaultyRoad } from './faulty-road.ts'

test('two computers that send a draft at the same time send it once', async () => {
  const road = await FaultyRoad.open()
  onTestFinished(() => road.close())
  const { mail, tavro, writer } = road
  await road.signIn()
  const other = new Writer(new Client(tavro.url, { keepAlive: true }), writer.accountId)
  await other.client.signIn(ann.login, ann.password)
  for (let delay = 0; delay < 20; delay++) {
    const before = mail.sent().length
    const draft = await writer.save({ draftId: randomUUID(), subject: 'Twice', body: 'Once', to: ben.login })
    const later = sleep(delay).then(() => other.send(draft))
    expect(await Promise.all([writer.send(draft), later])).toEqual(['accepted', 'accepted'])
    expect(mail.sent().length - before).toBe(1)
  }
})
