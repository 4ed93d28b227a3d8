/*
 * Renders the writing settings in a test workspace and checks what the user's choices and
 * signatures lead to. One test follows a chosen undo time into storage, the other reads the
 * summary of a sender.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { WritingOptions } from '../../../shared/mail/mail.ts'
import type { LiveSource } from '../../api/source.ts'
import { testWorkspace } from '../../workspace/test-workspace.ts'
import { WorkspaceContext } from '../../workspace/use-workspace.ts'
import { readUndoSendSeconds } from '../undo-send.ts'
import { useUndoSend } from './use-undo-send.ts'
import { WritingSettings } from './WritingSettings.tsx'

/**
 * The hook has to run inside a component and below the workspace context, so this wrapper calls it
 * and passes the result on.
 */
const Settings = () => <WritingSettings undoSend={useUndoSend()} onOpen={vi.fn()} onSwitch={vi.fn()} />

test('in a shared mailbox, the settings apply to the own account, which replies leave from', async () => {
  const ownAccount = { draftScope: 'own' } as LiveSource
  // Disabled drafts make the writing scope fall back to `ownAccount`, so the choice must be stored
  // under 'own'.
  const workspace = testWorkspace({ ownAccount }, { draftsEnabled: false } as WritingOptions)
  const { getByLabelText } = await render(
    <WorkspaceContext value={workspace}>
      <Settings />
    </WorkspaceContext>,
  )
  await getByLabelText('Undo send').selectOptions('10 seconds')
  expect(readUndoSendSeconds('own')).toBe(10)
})

test('shows the beginning of a signature that is only formatted', async () => {
  // The blank plain text forces the preview to use the HTML, where the line break leaves only
  // "Ada" on the first line.
  const signature = { textSignature: '', htmlSignature: '<p><b>Ada</b><br>Architect</p>' }
  const sender = { id: 'a', name: 'Ada', email: 'ada@tavro.test', replyTo: [], bcc: [], ...signature }
  const options = { identityEditingEnabled: true, identities: [sender] as object[] } as WritingOptions
  const { getByText } = await render(
    <WorkspaceContext value={testWorkspace({}, options)}>
      <Settings />
    </WorkspaceContext>,
  )
  await expect.element(getByText('Signature: “Ada” · no Reply-To')).toBeVisible()
})
