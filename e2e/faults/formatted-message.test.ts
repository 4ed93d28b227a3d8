/*
 * Uploads an image and a text file, saves them in a formatted draft, then changes the text and
 * sends it, as a scenario that `testEveryFault` runs.
 */
import { test } from 'vitest'
import { testEveryFault } from './test-every-fault.ts'

const PNG = Uint8Array.from(Buffer.from('89504e470d0a1a0a0000', 'hex'))

test(
  'sends a formatted message with files once or not at all, whatever fails, and tells the user which',
  () =>
    testEveryFault(async (scenario, text, finalBody) => {
      const html = (body: string) => `<p>${body}<img src="cid:pond@tavro" alt="" /></p>`
      const deliveryOptions = { notifications: 'failure', requireTls: true, readReceipt: true } as const
      const save = async () => {
        // `html` shows the image by this cid, so the two have to stay the same.
        const image = { ...(await scenario.writer.upload('pond.png', 'image/png', PNG)), cid: 'pond@tavro' }
        const file = await scenario.writer.upload('list.txt', 'text/plain', Uint8Array.from(Buffer.from('Frogs')))
        return scenario.writer.save({ ...text, html: html(text.body), attachments: [image, file], deliveryOptions })
      }
      // Uploaded files that aren't part of a draft yet are lost with the sign-in, so they are attached again.
      const { id, attachments } = await save().catch(save)
      // Both forms of the body get the final text, while the attachments are those that the first
      // save returned, without another upload.
      return scenario.saveAndSend({ ...text, id, attachments, deliveryOptions, body: finalBody, html: html(finalBody) })
    }),
  300_000,
)
