/*
 * Checks that checking any message besides the open one blocks forwarding.
 */
import { expect, test } from 'vitest'
import { replyActions } from './actions.ts'
import type { MailController } from './store/mail-controller.ts'
import { testMessage } from './test-mail.ts'

test('forwards the open message only if no others are checked', () => {
  const message = testMessage()
  const forward = (...checked: string[]) => {
    const checkedRows = checked.map((id) => testMessage({ id }))
    // `respond` can be left out, because it is called only when an action runs.
    const mail = { message, selected: message.id, checkedRows, live: true, replyEnabled: true }
    return replyActions(mail as unknown as MailController).forward
  }
  expect(forward()).toMatchObject({ allowed: true })
  // This is the open message itself, so no other one is checked.
  expect(forward('m1')).toMatchObject({ allowed: true })
  expect(forward('m1', 'm2')).toMatchObject({ allowed: false, blocked: expect.stringContaining('selection') })
})
