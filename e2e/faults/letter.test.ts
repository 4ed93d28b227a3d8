/*
 * Two stories for `surviveEveryFault`: a draft that is changed and sent, and one that is first
 * refused for its recipient.
 */
import { test } from 'vitest'
import { surviveEveryFault } from './every-fault.ts'

test(
  'whatever goes wrong, a letter is sent once or not at all, and the user knows',
  () =>
    surviveEveryFault(async (road, text, last) => {
      const { id } = await road.writer.save(text)
      return road.sendLast({ ...text, id, body: last })
    }),
  300_000,
)

test(
  'whatever goes wrong, a letter to nobody who exists goes out once when it is sent again to somebody who does',
  () =>
    surviveEveryFault(async (road, text, last) => {
      const { id, draftId } = await road.writer.save({ ...text, to: 'nobody@tavro.test' })
      const told = await road.writer.send({ id, draftId })
      // `text` still holds the real recipient, so this save replaces the unknown one.
      return told === 'refused' ? road.sendLast({ ...text, id, body: last }) : told
    }),
  300_000,
)
