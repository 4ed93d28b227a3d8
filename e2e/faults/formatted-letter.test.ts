/*
 * Saves a formatted draft with an inline image and a text file, changes its text and sends it,
 * under each fault that `surviveEveryFault` puts at each request.
 */
import { test } from 'vitest'
import { surviveEveryFault } from './every-fault.ts'

const PNG = Uint8Array.from(Buffer.from('89504e470d0a1a0a0000', 'hex'))

test(
  'whatever goes wrong, a formatted letter with files is sent once or not at all, and the user knows',
  () =>
    surviveEveryFault(async (road, text, last) => {
      const html = (body: string) => `<p>${body}<img src="cid:pond@tavro" alt="" /></p>`
      const deliveryOptions = { notifications: 'failure', requireTls: true, readReceipt: true } as const
      const save = async () => {
        // The cid has to equal the one in the img tag of `html`, which refers to the image by it.
        const image = { ...(await road.writer.upload('pond.png', 'image/png', PNG)), cid: 'pond@tavro' }
        const file = await road.writer.upload('list.txt', 'text/plain', Uint8Array.from(Buffer.from('Frogs')))
        return road.writer.save({ ...text, html: html(text.body), attachments: [image, file], deliveryOptions })
      }
      // A new sign-in knows nothing of files that no draft holds yet: they are attached again.
      const { id, attachments } = await save().catch(save)
      // The attachments come from the saved draft, so nothing is uploaded here.
      return road.sendLast({ ...text, id, attachments, deliveryOptions, body: last, html: html(last) })
    }),
  300_000,
)
