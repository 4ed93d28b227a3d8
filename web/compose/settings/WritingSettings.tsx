/*
 * Puts together the settings for writing mail: senders, signature use, undo time and templates.
 * The workspace's source and writing options decide which blocks appear, and a combined inbox gets
 * a prompt to choose a mailbox in place of the signature settings. Dialogs are opened by the
 * parent through `onOpen`. The undo time also comes from the parent, while this component only
 * remembers whether storing it failed.
 */
import { useState } from 'react'
import { Alert } from '../../ui/Alert.tsx'
import { ChooseMailbox } from '../../ui/ChooseMailbox.tsx'
import { SettingsBlock } from '../../ui/SettingsBlock.tsx'
import { SettingsRow, SettingsSelectRow } from '../../ui/SettingsRow.tsx'
import { accountSource } from '../../workspace/account.ts'
import { useBusy, useSource, useWritingOptions } from '../../workspace/use-workspace.ts'
import { UNDO_SEND_CHOICES } from '../undo-send.ts'
import { SenderList } from './SenderList.tsx'
import { SignatureUseSettings } from './SignatureUseSettings.tsx'
import type { UndoSend } from './use-undo-send.ts'
import { useWritingScope } from './use-writing-scope.ts'

/**
 * The choice 0 is shown as "Off", and 10 as "10 seconds".
 */
const UNDO_OPTIONS = UNDO_SEND_CHOICES.map((value) => ({ value, label: value ? `${value} seconds` : 'Off' }))

interface WritingSettingsProps {
  undoSend: UndoSend
  onOpen(dialog: 'sender' | 'add-sender' | 'templates', senderId?: string): void
  /** Lets the user leave the combined inbox, which has no senders and templates of its own. */
  onSwitch(): void
}

export function WritingSettings({ undoSend, onOpen, onSwitch }: WritingSettingsProps) {
  const options = useWritingOptions()
  const editable = options?.identityEditingEnabled === true
  const source = useSource()
  const isCombined = source.mode === 'live' && source.unified !== undefined
  // Also serves as the `key` of the signature settings, so that another account starts with fresh
  // state instead of the previous one's.
  const scope = useWritingScope()
  // Templates need a single mailbox, enabled drafts and an account source that offers them.
  // Missing writing options count as disabled drafts.
  const hasTemplates =
    !isCombined && options?.draftsEnabled === true && accountSource(source, scope)?.templates !== undefined
  const busy = useBusy()
  // Set again at each choice, so a later one that is stored removes the alert.
  const [saveFailed, setSaveFailed] = useState(false)
  return (
    <>
      {editable && <SenderList onOpen={onOpen} />}
      {isCombined ? (
        <ChooseMailbox note="Each mailbox has its own senders, signatures and templates." onSwitch={onSwitch} />
      ) : (
        <SignatureUseSettings key={scope} scope={scope} />
      )}
      <SettingsBlock title="Sending" scope="device">
        <SettingsSelectRow
          label="Undo send"
          note="Time to take a message back after Send"
          value={undoSend.seconds}
          options={UNDO_OPTIONS}
          onChange={(value) => setSaveFailed(!undoSend.choose(Number(value)))}
        />
      </SettingsBlock>
      {hasTemplates && (
        <SettingsBlock title="Templates" scope="server">
          <SettingsRow label="Mail templates" note="Reusable messages you start from">
            <button type="button" disabled={busy} onClick={() => onOpen('templates')}>
              Manage templates
            </button>
          </SettingsRow>
        </SettingsBlock>
      )}
      {saveFailed && <Alert className="settings-error">This browser could not save the undo send setting.</Alert>}
    </>
  )
}
