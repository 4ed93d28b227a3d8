/*
 * Checks both forms of the download button against a source whose download first hangs and then
 * fails. The hanging download is canceled, and the failing one is tried with each form, because
 * they report errors in different places.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { recoverFocus } from '../../ui/page/recover-focus.ts'
import { testWorkspace } from '../../workspace/test-workspace.ts'
import { withMail } from '../test-mail.ts'
import { DownloadOriginalButton } from './DownloadOriginalButton.tsx'

recoverFocus()

test('a download can be canceled while it is being prepared, and errors are shown next to the button or as a notice', async () => {
  // Never settles, so the download stays in preparation until it is canceled.
  const downloadOriginalMessage = vi.fn((..._: [string, AbortSignal?]) => new Promise<never>(() => {}))
  const workspace = testWorkspace({ originalMessage: downloadOriginalMessage })
  const notify = vi.spyOn(workspace.notices, 'notify')
  const screen = await render(
    withMail(
      {},
      <section>
        <DownloadOriginalButton id="m1" compact />
        <DownloadOriginalButton id="m1" />
      </section>,
      workspace,
    ),
  )
  // Both buttons have the same accessible name, so they are told apart by their order in the
  // section.
  const [compact, full] = screen.getByRole('button', { name: 'Download original (.eml)' }).all()
  await full!.click()
  await screen.getByRole('button', { name: 'Cancel download' }).click()
  expect(downloadOriginalMessage.mock.lastCall![1]!.aborted).toBe(true)
  // The pressed cancel button is removed when the download ends, so the focus has to move to the
  // button that remains.
  await expect.element(full!).toHaveFocus()

  downloadOriginalMessage.mockRejectedValue(new Error('Too large.'))
  await full!.click()
  await expect.element(screen.getByRole('alert')).toHaveTextContent('Too large.')
  // Neither the canceled download nor the error shown next to the full button may cause a notice.
  expect(notify).not.toHaveBeenCalled()
  await compact!.click()
  await expect.poll(() => notify.mock.lastCall).toEqual(['Too large.', 'nav'])
})
