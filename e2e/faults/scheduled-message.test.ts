/*
 * Schedules a message, cancels that, then saves the final text and sends it without a time, as a
 * scenario for `testEveryFault`.
 */
import { test } from 'vitest'
import { testEveryFault } from './test-every-fault.ts'

test(
  'sends a message once and tells the user, whatever fails while it is unscheduled and changed',
  () =>
    testEveryFault(async (scenario, text, finalBody) => {
      const sendAt = new Date(scenario.mail.clock.now() + 3_600_000).toISOString()
      const { id, draftId } = await scenario.writer.save({ ...text, sentAt: sendAt })
      const result = await scenario.writer.send({ id, draftId, sendAt })
      // Without a schedule there is nothing to cancel, so the result is returned as it is.
      if (result !== 'scheduled') return result
      await scenario.writer.cancel((await scenario.writer.scheduled(id))!)
      return scenario.saveAndSend({ ...text, id, body: finalBody })
    }),
  300_000,
)
