/*
 * Starts an account with a fake source and a hand-operated return event, then checks that
 * returning loads the sender options again and that stopping removes the listeners.
 */
import { expect, test, vi } from 'vitest'
import type { WritingOptions } from '../../shared/mail/mail.ts'
import { testWorkspace } from './test-workspace.ts'

test('a signature that was changed on another computer is used when the user returns', async () => {
  let textSignature = 'Mira'
  // Reads `textSignature` at each call, so a later assignment acts as the change made elsewhere.
  const writingOptions = vi.fn(async () => ({ identities: [{ textSignature }] }) as WritingOptions)
  const listeners = new Set<() => void>()
  const onReturn = (run: () => void) => {
    listeners.add(run)
    return () => listeners.delete(run)
  }
  const { account } = testWorkspace({ writingOptions }, undefined, { onReturn })
  const stop = account.start()
  const signature = () => account.state.writingOptions?.identities[0]?.textSignature
  await expect.poll(signature).toBe('Mira')
  textSignature = 'Mira K.'
  for (const run of listeners) run()
  await expect.poll(signature).toBe('Mira K.')
  stop()
  expect(listeners.size).toBe(0)
})
