/*
 * Renders a settings block with an explanation and a button that calls `onSwitch`.
 */
import { SettingsBlock } from './SettingsBlock.tsx'
import { SettingsRow } from './SettingsRow.tsx'

interface ChooseMailboxProps {
  /**
   * Must be a complete sentence that mentions the mailbox, because "Switch to it to change them."
   * is appended.
   */
  note: string
  onSwitch(): void
}

/** Shown instead of settings that the combined inbox doesn't have. */
export function ChooseMailbox({ note, onSwitch }: ChooseMailboxProps) {
  return (
    <SettingsBlock title="All inboxes" scope="server">
      <SettingsRow label="Choose a mailbox first" note={`${note} Switch to it to change them.`}>
        <button type="button" onClick={onSwitch}>
          Show mailboxes
        </button>
      </SettingsRow>
    </SettingsBlock>
  )
}
