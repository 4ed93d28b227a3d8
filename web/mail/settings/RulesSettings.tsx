import { SettingsBlock } from '../../ui/SettingsBlock.tsx'
import { SettingsRow } from '../../ui/SettingsRow.tsx'
import { useBusy, useSource } from '../../workspace/use-workspace.ts'

interface RulesSettingsProps {
  onOpen(dialog: 'replies' | 'rules'): void
}

/** Opens the rules and automatic replies of the mail server. */
export function RulesSettings({ onOpen }: RulesSettingsProps) {
  const { automaticReplies, rules } = useSource()
  const busy = useBusy()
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
