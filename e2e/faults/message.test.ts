/*
 * Two scenarios for `testEveryFault`: a draft is changed and sent, or is refused first and then
 * sent to a real recipient.
 */
import { test } from 'vitest'
import { testEveryFault } from './test-every-fault.ts'

test(
  'sends a message once or not at all, whatever fails, and tells the user which',
  () =>
    testEveryFault(async (scenario, text, finalBody) => {
      const { id } = await scenario.writer.save(text)
      return scenario.saveAndSend({ ...text, id, body: finalBody })
    }),
  300_000,
)

test(
  'sends a message once, whatever fails, after the user has corrected an unknown recipient',
  () =>
    testEveryFault(async (scenario, text, finalBody) => {
      const { id, draftId } = await scenario.writer.save({ ...text, to: 'nobody@tavro.test' })
      const result = await scenario.writer.send({ id, draftId })
      // Spreading `text` brings back its own recipient; a result other than a refusal is returned
      // as it is.
      return result === 'refused' ? scenario.saveAndSend({ ...text, id, body: finalBody }) : result
    }),
  300_000,
)
