/*
 * Offers buttons that open the automatic reply and filtering rule dialogs, which the parent shows
 * through onOpen. Each block appears only if the source has that feature, so with neither of them
 * nothing is rendered. While the workspace is busy, both buttons are disabled.
 */
import { ChooseMailbox } from '../../ui/ChooseMailbox.tsx'
import { SettingsBlock } from '../../ui/SettingsBlock.tsx'
import { SettingsRow } from '../../ui/SettingsRow.tsx'
import { useBusy, useSource } from '../../workspace/use-workspace.ts'

interface RulesSettingsProps {
  /**
   * The argument tells the parent which of the two dialogs to open.
   */
  onOpen(dialog: 'replies' | 'rules'): void
  /** Lets the user leave the combined inbox, which has no rules of its own. */
  onSwitch(): void
}

/** Opens the rules and automatic replies of the mail server. */
export function RulesSettings({ onOpen, onSwitch }: RulesSettingsProps) {
  const source = useSource()
  const busy = useBusy()
  const { automaticReplies, rules } = source
  // This check comes before the feature blocks because the combined inbox spans several mailboxes.
  // The user has to pick one first, so that a dialog edits the settings of a single mailbox.
  if (source.mode === 'live' && source.unified)
    return <ChooseMailbox note="Each mailbox has its own rules and automatic replies." onSwitch={onSwitch} />
  return (
    <>
      {automaticReplies && (
        <SettingsBlock title="Automatic reply" scope="server">
          <SettingsRow
            label="Automatic replies"
            note="Answer incoming mail while you are away, with optional start and end dates"
          >
            <button type="button" className="settings-btn solid" disabled={busy} onClick={() => onOpen('replies')}>
              Set up
            </button>
          </SettingsRow>
        </SettingsBlock>
      )}
      {rules && (
        <SettingsBlock title="Mail rules" scope="server">
          <SettingsRow label="Filtering rules" note="Sort, flag or forward mail as it arrives">
            <button type="button" disabled={busy} onClick={() => onOpen('rules')}>
              Edit rules
            </button>
          </SettingsRow>
        </SettingsBlock>
      )}
    </>
  )
}
