/*
 * Schedules a letter, cancels it, changes its text and sends it at once, under every fault.
 */
import { test } from 'vitest'
import { surviveEveryFault } from './every-fault.ts'

test(
  'whatever goes wrong, a letter for later that is taken back and changed is sent once, and the user knows',
  () =>
    surviveEveryFault(async (road, text, last) => {
      // The runner later advances this clock by two hours, so a schedule that survived would come
      // due.
      const sendAt = new Date(road.mail.clock.now() + 3_600_000).toISOString()
      const { id, draftId } = await road.writer.save({ ...text, sentAt: sendAt })
      const told = await road.writer.send({ id, draftId, sendAt })
      if (told !== 'scheduled') return told
      await road.writer.cancel((await road.writer.scheduled(id))!)
      return road.sendLast({ ...text, id, body: last })
    }),
  300_000,
)
