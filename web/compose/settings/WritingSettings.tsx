import { useState } from 'react'
import { Alert } from '../../ui/Alert.tsx'
import { SettingsBlock } from '../../ui/SettingsBlock.tsx'
import { SettingsSelectRow } from '../../ui/SettingsRow.tsx'
import { workspaceScope } from '../../workspace/account.ts'
import { useSource, useWritingOptions } from '../../workspace/use-workspace.ts'
import { UNDO_SEND_CHOICES } from '../undo-send.ts'
import { SenderList } from './SenderList.tsx'
import { SignatureUseSettings } from './SignatureUseSettings.tsx'
import type { UndoSend } from './use-undo-send.ts'

const UNDO_OPTIONS = UNDO_SEND_CHOICES.map((value) => ({ value, label: value ? `${value} seconds` : 'Off' }))

interface WritingSettingsProps {
  undoSend: UndoSend
  onOpen(dialog: 'sender' | 'add-sender', senderId?: string): void
}

export function WritingSettings({ undoSend, onOpen }: WritingSettingsProps) {
  const editable = useWritingOptions()?.identityEditingEnabled === true
  const scope = workspaceScope(useSource())
  const [refused, setRefused] = useState(false)
  return (
    <>
      {editable && <SenderList onOpen={onOpen} />}
      <SignatureUseSettings key={scope} scope={scope} />
      <SettingsBlock title="Sending" scope="device">
        <SettingsSelectRow
          label="Undo send"
          note="Time to take a message back after Send"
          value={undoSend.seconds}
          options={UNDO_OPTIONS}
          onChange={(value) => setRefused(!undoSend.choose(Number(value)))}
        />
      </SettingsBlock>
      {refused && <Alert className="settings-error">This browser could not save the undo send setting.</Alert>}
    </>
  )
}
